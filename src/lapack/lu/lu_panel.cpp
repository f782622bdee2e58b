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
/// Each member of the team solves for columns of its own, and does the rest for rows of its own.
template <class T>
class Panel {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;

 public:
  Panel(const LuPanel<T>& panel, const Team& team, PivotCandidate<T>* candidates)
      : panel_(panel),
        lda_(panel.lda),
        mine_(TeamSliceRule(panel.rows, 64 / sizeof(T), team.members, team.rank)),
        team_(team),
        candidates_(candidates) {}

  int Run() const {
    int info = 0;
    for (int first = 0; first < panel_.columns; first += kWidth) {
      const int known = std::min(first, panel_.rows);
      const int width = std::min(kWidth, panel_.columns - first);
      team_.Wait();  // for the rows of L to the left
      if (known > 0) BringUpToDate(known, first, width);
      const int infoOfStrip = FactorStrip(known, first, width);
      if (info == 0 && infoOfStrip > 0) info = known + infoOfStrip;
    }
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return panel_.a + i + j * lda_; }

  /// The part of some columns in which this member moves rows.
  Range MyColumns(int first, int end) const {
    const Range mine = Share(end - first, team_.members, team_.rank);
    return {first + mine.begin, first + mine.end};
  }
  void InterchangeRows(Range rows, const int* partners, Range columns) const {
    ::qlapack::InterchangeRows(rows, partners, columns.Count(), At(0, columns.begin), lda_);
  }

  int FactorStrip(int known, int first, int width) const {
    int pivotRows[kWidth];
    const LuPanel<T> strip = {panel_.rows - known, width, At(known, first), panel_.lda, pivotRows};
    const Range mine = {std::max<std::int64_t>(0, mine_.begin - known), mine_.end - known};
    const int info = ::qlapack::FactorStrip(strip, mine, team_, candidates_);
    const int pivots = strip.Pivots();
    for (int j = 0; j < pivots; ++j) pivotRows[j] += known;
    InterchangeRows({known, known + pivots}, pivotRows, MyColumns(0, first));
    if (team_.IsLeader()) std::copy_n(pivotRows, pivots, panel_.ipiv + known);
    return info;
  }

  // ---- products with what is known

  void BringUpToDate(int known, int first, int width) const {
    static constexpr auto kSolve = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::SolveForU<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    static constexpr auto kSubtract = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::SubtractProduct<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    const Range columns = MyColumns(first, first + width);
    InterchangeRows({0, known}, panel_.ipiv, columns);
    if (columns.Count() > 0) (this->*kSolve[columns.Count() - 1])(known, At(0, columns.begin));
    team_.Wait();  // for the others' columns of U
    (this->*kSubtract[width - 1])(known, At(0, first));
  }

  /// x := L^-1 x for the first rows of some columns.
  template <int Columns>
  void SolveForU(int known, T* x) const {
    const std::int64_t lda = lda_;
    for (int i = 0; i < known; i += kEach) {
      const int count = std::min(kEach, known - i);
      const T* l = At(i, 0);
      Wide<R> sums[Columns];
      Unroll<Columns>([&](auto j) { sums[j] = LoadElements(x + i + j * lda, count); });
      for (int k = 0; k < i; ++k, l += lda) {
        const Addend<T> rows(LoadElements(l, count));
        Unroll<Columns>(
            [&](auto j) { sums[j] = rows.SubtractFrom(sums[j], Factor<T>(x[k + j * lda])); });
      }
      UnrollWhile<kEach - 1>([&](auto k) {
        if (k + 1 >= count) return false;
        const auto isBelow = RowNumbers<T>() > Index<T>(k);
        const Addend<T> below(isBelow ? LoadElements(l, count) : Wide<R>{});  // U stands above
        Unroll<Columns>([&](auto j) {
          const Wide<R> next = below.SubtractFrom(sums[j], Factor<T>::template Of<k>(sums[j]));
          sums[j] = isBelow ? next : sums[j];  // also if U is infinite
        });
        l += lda;
        return true;
      });
      Unroll<Columns>([&](auto j) { StoreElements(x + i + j * lda, count, sums[j]); });
    }
  }

  /// Subtracts from my rows of a strip the product of `known` columns of L and rows of U.
  template <int Columns>
  void SubtractProduct(int known, T* strip) const {
    constexpr int kVectors = std::min(16 / Columns, 4);
    std::int64_t i = std::max<std::int64_t>(known, mine_.begin);
    for (; i + kVectors * kEach <= mine_.end; i += kVectors * kEach) {
      Update<Columns, kVectors>(
          known, i, strip, [](const T* x) { return LoadElements(x); },
          [](T* x, Wide<R> y) { StoreElements(x, y); });
    }
    for (; i + kEach <= mine_.end; i += kEach) {
      Update<Columns, 1>(
          known, i, strip, [](const T* x) { return LoadElements(x); },
          [](T* x, Wide<R> y) { StoreElements(x, y); });
    }
    if (const int count = mine_.end - i; count > 0) {
      Update<Columns, 1>(
          known, i, strip, [=](const T* x) { return LoadElements(x, count); },
          [=](T* x, Wide<R> y) { StoreElements(x, count, y); });
    }
  }
  template <int Columns, int Vectors, class Load, class Store>
  [[gnu::always_inline]] void Update(int known, std::int64_t row, T* strip, Load load,
                                     Store store) const {
    const std::int64_t lda = lda_;
    T* const x = strip + row;
    const T* l = At(row, 0);
    const T* u[Columns];
    Wide<R> sums[Columns][Vectors];
    Unroll<Columns>([&](auto j) {
      u[j] = strip + j * lda;
      Unroll<Vectors>([&](auto v) { sums[j][v] = load(x + j * lda + v * kEach); });
    });
    for (int k = 0; k < known; ++k, l += lda) {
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

  const LuPanel<T>& panel_;
  const std::int64_t lda_;
  const Range mine_;
  const Team& team_;
  PivotCandidate<T>* const candidates_;
};

}  // namespace

template <class T>
int FactorLuPanel(const LuPanel<T>& panel, const Team& team, PivotCandidate<T>* candidates) {
  const bool isSmall = team.members == 1 && panel.rows <= kSmallOrder<T>;
  return isSmall ? FactorSmall(panel) : Panel<T>(panel, team, candidates).Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template int FactorLuPanel(const LuPanel<T>&, const Team&, PivotCandidate<T>*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
