/*
 * Factors a narrow range of columns, from their diagonal down to the last row, with partial
 * pivoting. A single share with few rows hands the block to FactorSmall; otherwise Panel takes one
 * strip after the other, and columns to the right of a strip stay untouched until their turn. For
 * each strip the rows of U above it are solved for first, then LuStrip finds the pivots in steps
 * over the rows. Shares pass each other pivot candidates through `shares_`, so the steps must run
 * in order.
 */
#include "lapack/lu/lu_panel.h"

#include <array>
#include <utility>

#include "lapack/lu/lu_strip.h"
#include "lapack/lu/pivot.h"
#include "lapack/lu/small_lu.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// Works from the left, strip by strip:
///
///     U(0..k-1, strip) = L^-1 A(0..k-1, strip)
///     A(k.., strip) = A(k.., strip) - L(k.., 0..k-1) U(0..k-1, strip)
///     P L U = A(k.., strip)
///
/// The first line is shared by columns, the others by rows.
template <class T>
class Panel {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;

 public:
  Panel(const LuPanel<T>& matrix, Range columns, const Steps& next, LuShare<T>* shares)
      : matrix_(matrix),
        lda_(matrix.lda),
        begin_(columns.begin),
        end_(columns.end),
        next_(next),
        shares_(shares) {}

  void Run() const {
    for (int first = begin_; first < end_; first += kWidth) {
      const int width = std::min(kWidth, end_ - first);
      const LuStrip<T> strip(matrix_, {first, first + width}, next_.Shares(), shares_);
      // U gets a step of its own, since the product that follows by rows reads it in all columns
      // of the strip. The first strip has nothing to its left.
      if (first > begin_) next_([&](int share) { FindU(first, width, share); });
      for (int j = 0; j <= width; ++j) {
        next_([&](int share) {
          const Range mine = RowsOf(share);
          // The product must come before the strip's first search, which compares elements that
          // are up to date.
          if (j == 0 && first > begin_) SubtractProduct(first, width, mine);
          strip.Do(j, share, mine);
          // By the last step nothing reads the old order of L any more, and Do has just filled in
          // this share's last partner.
          if (j == width && first > begin_) MoveRowsOfL(first, width, share);
        });
      }
    }
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return matrix_.a + i + j * lda_; }

  Range RowsOf(int share) const {
    const std::int64_t rows = matrix_.rows - begin_;
    if (next_.Shares() == 1) return {begin_, matrix_.rows};  // without divisions
    // The unit is 64 bytes of a column, for instance 8 rows of double. The division does not
    // depend on the strip, so a share keeps its rows throughout the panel.
    const Range mine = ShareInUnits(rows, 64 / sizeof(T), next_.Shares(), share);
    return {begin_ + mine.begin, begin_ + mine.end};
  }
  /// The part of some columns in which a share moves rows.
  Range ColumnsOf(int share, int first, int end) const {
    const Range mine = Share(end - first, next_.Shares(), share);
    return {first + mine.begin, first + mine.end};
  }

  /// Interchanges in the columns before a strip.
  void MoveRowsOfL(int first, int width, int share) const {
    const Range columns = ColumnsOf(share, begin_, first);
    // The share's own partners serve here rather than `ipiv`, whose last entry share 0 writes
    // during this same step.
    InterchangeRows({first, first + width}, shares_[share].partners, columns.Count(),
                    At(0, columns.begin), lda_);
  }

  // ---- products with what is known

  void FindU(int first, int width, int share) const {
    // The number of columns is a template argument, so a table holds one instance for each count
    // from 1 to kWidth, at index count - 1.
    static constexpr auto kSolve = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::SolveForU<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    const Range columns = ColumnsOf(share, first, first + width);
    // With more shares than columns some get none, and the index below would be -1.
    if (columns.Count() == 0) return;
    // Earlier strips moved rows only in their own columns and those before them, so this strip
    // catches up on all their pivots before it is solved.
    InterchangeRows({begin_, first}, matrix_.ipiv + begin_, columns.Count(), At(0, columns.begin),
                    lda_);
    (this->*kSolve[columns.Count() - 1])(first - begin_, At(begin_, columns.begin));
  }
  void SubtractProduct(int first, int width, Range mine) const {
    static constexpr auto kSubtract = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::SubtractProduct<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    (this->*kSubtract[width - 1])(first, mine);
  }

  /// x := L^-1 x for the first rows of some columns.
  template <int Columns>
  void SolveForU(int known, T* x) const {
    const std::int64_t lda = lda_;
    // Forward substitution by blocks of kEach rows: first the finished rows above are subtracted,
    // then the small triangle on the diagonal is solved within the vectors. With kEach = 8, the
    // block at row 8 first uses x[0] to x[7].
    for (int i = 0; i < known; i += kEach) {
      const int count = std::min(kEach, known - i);
      const T* l = At(begin_ + i, begin_);
      Wide<R> sums[Columns];
      Unroll<Columns>([&](auto j) { sums[j] = LoadElements(x + i + j * lda, count); });
      for (int k = 0; k < i; ++k, l += lda) {
        const Addend<T> rows(LoadElements(l, count));
        Unroll<Columns>(
            [&](auto j) { sums[j] = rows.SubtractFrom(sums[j], Factor<T>(x[k + j * lda])); });
      }
      // L has ones on its diagonal, so element k is final once the elements before it are
      // subtracted, and can serve as the factor for those below. The last element has none below:
      // a block of 4 takes k = 0, 1, 2.
      UnrollWhile<kEach - 1>([&](auto k) {
        if (k + 1 >= count) return false;
        const auto isBelow = ElementNumbers<T>() > Index<T>(k);
        const Addend<T> below(isBelow ? LoadElements(l, count) : Wide<R>{});  // U stands above
        Unroll<Columns>([&](auto j) {
          const Wide<R> next = below.SubtractFrom(sums[j], Factor<T>::template Of<k>(sums[j]));
          // Zero times infinity is NaN, so the zeros put in for U are not enough to protect
          // finished elements; they keep their old value.
          sums[j] = isBelow ? next : sums[j];  // also if U is infinite
        });
        l += lda;
        return true;
      });
      Unroll<Columns>([&](auto j) { StoreElements(x + i + j * lda, count, sums[j]); });
    }
  }

  /// Subtracts from some rows of the strip the product of L and U so far.
  template <int Columns>
  void SubtractProduct(int first, Range mine) const {
    // Columns times vectors stays within 16 running sums: 8 columns take 2 vectors, 5 take 3, and
    // 4 or fewer take 4.
    constexpr int kVectors = std::min(16 / Columns, 4);
    // Rows above `first` already hold U and must not change.
    std::int64_t i = std::max<std::int64_t>(first, mine.begin);
    for (; i + kVectors * kEach <= mine.end; i += kVectors * kEach) {
      Update<Columns, kVectors>(
          first, i, [](const T* x) { return LoadElements(x); },
          [](T* x, Wide<R> y) { StoreElements(x, y); });
    }
    for (; i + kEach <= mine.end; i += kEach) {
      Update<Columns, 1>(
          first, i, [](const T* x) { return LoadElements(x); },
          [](T* x, Wide<R> y) { StoreElements(x, y); });
    }
    // The count is negative if the share ends above `first`: rows 0 to 7 with `first` = 16 give 8
    // - 16 = -8, and nothing is done.
    if (const int count = mine.end - i; count > 0) {
      Update<Columns, 1>(
          first, i, [=](const T* x) { return LoadElements(x, count); },
          [=](T* x, Wide<R> y) { StoreElements(x, count, y); });
    }
  }
  template <int Columns, int Vectors, class Load, class Store>
  [[gnu::always_inline]] void Update(int first, std::int64_t row, Load load, Store store) const {
    const std::int64_t lda = lda_;
    T* const x = At(row, first);
    const T* l = At(row, begin_);
    const T* u[Columns];
    Wide<R> sums[Columns][Vectors];
    // The sums stay in local vectors over all columns of L, so each element of the strip is loaded
    // and stored once. `u` points to the rows that FindU solved, which no share writes during this
    // step.
    Unroll<Columns>([&](auto j) {
      u[j] = At(begin_, first + j);
      Unroll<Vectors>([&](auto v) { sums[j][v] = load(x + j * lda + v * kEach); });
    });
    for (int k = 0; k < first - begin_; ++k, l += lda) {
      Addend<T> rowsOfL[Vectors];
      Unroll<Vectors>([&](auto v) { rowsOfL[v] = Addend<T>(load(l + v * kEach)); });
      Unroll<Columns>([&](auto j) {
        const Factor<T> factor(u[j][k]);
        Unroll<Vectors>([&](auto v) { sums[j][v] = rowsOfL[v].SubtractFrom(sums[j][v], factor); });
      });
    }
    Unroll<Columns>([&](auto j) {
      Unroll<Vectors>([&](auto v) { store(x + j * lda + v * kEach, sums[j][v]); });
    });
  }

  const LuPanel<T>& matrix_;
  // 64 bits wide, so that offsets do not overflow: column 50000 with a leading dimension of 50000
  // begins at 2.5e9, beyond an int.
  const std::int64_t lda_;
  const int begin_;  ///< of the columns, and of the rows that have their pivots
  const int end_;
  const Steps& next_;
  LuShare<T>* const shares_;
};

}  // namespace

template <class T>
void FactorLuPanel(const LuPanel<T>& matrix, Range columns, const Steps& next, LuShare<T>* shares) {
  const int first = columns.begin, width = columns.Count(), rows = matrix.rows - first;
  // FactorSmall knows no steps, so it serves a single share only; a team goes through Panel even
  // for few rows.
  if (next.Shares() > 1 || rows > kSmallOrder<T>) {
    return Panel<T>(matrix, columns, next, shares).Run();
  }
  int* const ipiv = matrix.ipiv + first;
  // The address of the diagonal element: `first` columns to the right and `first` rows down.
  T* const a = matrix.a + first * (matrix.lda + std::int64_t{1});
  FactorSmall(LuPanel<T>{rows, width, a, matrix.lda, ipiv});
  // FactorSmall counts from the block's first row, but callers count from the top of the matrix:
  // with `first` = 48, pivot 3 becomes 51. Panel counts from the top already.
  for (int i = 0; i < width; ++i) ipiv[i] += first;
}

#define QLAPACK_DEFINE(letter, T) \
  template void FactorLuPanel(const LuPanel<T>&, Range, const Steps&, LuShare<T>*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
