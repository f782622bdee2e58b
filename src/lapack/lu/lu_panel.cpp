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
/// The last step goes column by column. Each member of the team does all that for rows of its own.
///
/// The strip is worked on in a copy: its columns begin and end on whole vectors, which are stored
/// and loaded again at the same places. It has the k rows of -U, and below them the member's own.
template <class T>
class Panel {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;
  static constexpr int kColumnGroup = 4;

 public:
  Panel(const LuPanel<T>& panel, const Team& team, const PanelRoom<T>& room)
      : panel_(panel),
        lda_(panel.lda),
        mine_(TeamSliceRule(panel.rows, 64 / sizeof(T), team.members, team.rank)),
        team_(team),
        candidates_(room.candidates),
        x_(room.strip),
        ldx_(StripDistance<T>(IsAlone() ? panel.rows : panel.columns + mine_.Count())) {}

  int Run() {
    int info = 0;
    for (; known_ < panel_.columns; known_ += width_) {
      width_ = std::min(kWidth, panel_.columns - known_);
      ReadStrip();
      BringUpToDate();
      const int infoOfStrip = FactorStrip();
      if (info == 0 && infoOfStrip > 0) info = known_ + infoOfStrip;
      WriteStrip();
      InterchangeRows({known_, known_ + width_}, pivotRows_, MyColumns(0, known_));
    }
    return info;
  }

 private:
  bool IsAlone() const { return team_.members == 1; }
  T* At(std::int64_t i, std::int64_t j) const { return panel_.a + i + j * lda_; }
  T* InStrip(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }

  // ---- the copy

  void ReadStrip() {
    team_.Wait();  // for the rows of L to the left
    InterchangeRows({0, known_}, panel_.ipiv, MyColumns(known_, known_ + width_));
    team_.Wait();
    firstRow_ = std::max<std::int64_t>(known_, mine_.begin);
    rows_ = known_ + std::max<std::int64_t>(0, mine_.end - firstRow_);
    for (int j = 0; j < width_; ++j) {
      CopyIn(known_, At(0, known_ + j), InStrip(0, j));
      CopyIn(rows_ - known_, At(firstRow_, known_ + j), InStrip(known_, j));
    }
    // Products take whole groups of columns.
    for (int j = width_; known_ > 0 && j % kColumnGroup != 0; ++j)
      std::fill_n(InStrip(0, j), ldx_, T());
  }
  void WriteStrip() const {
    const std::int64_t end = std::min<std::int64_t>(mine_.end, known_);
    const std::int64_t begin = std::min(mine_.begin, end);
    for (int j = 0; j < width_; ++j) {
      CopyOut<true>(end - begin, InStrip(begin, j), At(begin, known_ + j));
      CopyOut<false>(rows_ - known_, InStrip(known_, j), At(firstRow_, known_ + j));
    }
  }

  /// Zeros fill the last vector.
  static void CopyIn(std::int64_t count, const T* from, T* to) {
    for (; count >= kEach; count -= kEach, from += kEach, to += kEach)
      StoreElements(to, LoadElements(from));
    if (count > 0) StoreElements(to, LoadElements(from, count));
  }
  template <bool IsNegative>
  static void CopyOut(std::int64_t count, const T* from, T* to) {
    const auto read = [](const T* x) { return IsNegative ? -LoadElements(x) : LoadElements(x); };
    for (; count >= kEach; count -= kEach, from += kEach, to += kEach)
      StoreElements(to, read(from));
    if (count > 0) StoreElements(to, count, read(from));
  }

  /// The part of the columns first, ..., end - 1 in which this member moves rows.
  Range MyColumns(int first, int end) const {
    const Range mine = Share(end - first, team_.members, team_.rank);
    return {first + mine.begin, first + mine.end};
  }
  void InterchangeRows(Range rows, const int* partners, Range columns) const {
    ::qlapack::InterchangeRows(rows, partners, columns.Count(), At(0, columns.begin), lda_);
  }

  int FactorStrip() {
    const int rows = rows_ - known_;
    const LuPanel<T> strip = {rows, width_, InStrip(known_, 0), static_cast<int>(ldx_), pivotRows_};
    const int info = ::qlapack::FactorStrip(strip, firstRow_ - known_, team_, candidates_);
    for (int j = 0; j < width_; ++j) pivotRows_[j] += known_;
    if (team_.IsLeader()) std::copy_n(pivotRows_, width_, panel_.ipiv + known_);
    return info;
  }

  // ---- products with what is known

  void BringUpToDate() const {
    if (known_ == 0) return;
    static constexpr auto kUpdates = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::BringUpToDate<(I + 1) * kColumnGroup>...};
    }
    (std::make_integer_sequence<int, kWidth / kColumnGroup>());
    (this->*kUpdates[(width_ - 1) / kColumnGroup])();
  }
  template <int Columns>
  void BringUpToDate() const {
    constexpr int kVectors = 16 / Columns;
    int i = 0;
    for (; i + kEach <= known_; i += kEach) Update<Columns, 1, true, true>(i, i, At(i, 0), kEach);
    if (i < known_) Update<Columns, 1, false, true>(i, i, At(i, 0), known_ - i);

    i = known_;
    const T* l = At(firstRow_, 0);
    for (; i + kVectors * kEach <= rows_; i += kVectors * kEach, l += kVectors * kEach) {
      Update<Columns, kVectors, true, false>(i, known_, l, 0);
    }
    for (; i + kEach <= rows_; i += kEach, l += kEach) {
      Update<Columns, 1, true, false>(i, known_, l, 0);
    }
    if (i < rows_) Update<Columns, 1, false, false>(i, known_, l, rows_ - i);
  }

  /// Subtracts from some vectors of rows the product of `depth` columns of L and rows of U. Then
  /// multiplies them by the inverse of the block of L behind these columns, if that is on the
  /// diagonal.
  template <int Columns, int Vectors, bool IsWhole, bool IsOnDiagonal>
  [[gnu::always_inline]] void Update(int row, int depth, const T* l, int rows) const {
    T* const x = InStrip(row, 0);
    const std::int64_t ldx = ldx_, lda = lda_;
    const auto read = [&](const T* l) __attribute__((always_inline)) {
      return IsWhole ? LoadElements(l) : LoadElements(l, rows);
    };
    Wide<R> sums[Columns][Vectors];
    Unroll<Columns>([&](auto j) {
      Unroll<Vectors>([&](auto v) { sums[j][v] = LoadElements(x + j * ldx + v * kEach); });
    });
    const T* u[Columns];
    Unroll<Columns>([&](auto j) { u[j] = x_ + j * ldx; });
    for (; depth > 0; --depth, l += lda) {
      Addend<T> rowsOfL[Vectors];
      Unroll<Vectors>([&](auto v) { rowsOfL[v] = Addend<T>(read(l + v * kEach)); });
      Unroll<Columns>([&](auto j) {
        const Factor<T> minus(*u[j]++);
        Unroll<Vectors>([&](auto v) { sums[j][v] = rowsOfL[v].AddTo(sums[j][v], minus); });
      });
    }
    if constexpr (IsOnDiagonal) {
      Unroll<kEach - 1>([&](auto i) {
        const auto isBelow = RowNumbers<T>() > Index<T>(i);
        const Addend<T> minus(isBelow ? -read(l + i * lda) : Wide<R>{});  // U stands above
        Unroll<Columns>([&](auto j) {
          Wide<R>& sum = sums[j][0];
          const Wide<R> next = minus.AddTo(sum, Factor<T>::template Of<i>(sum));
          sum = isBelow ? next : sum;
        });
      });
    }
    Unroll<Columns>([&](auto j) {
      Unroll<Vectors>([&](auto v) {
        StoreElements(x + j * ldx + v * kEach, IsOnDiagonal ? -sums[j][v] : sums[j][v]);
      });
    });
  }

  const LuPanel<T>& panel_;
  const std::int64_t lda_;
  const Range mine_;
  const Team& team_;
  PivotCandidate<T>* const candidates_;
  T* const x_;
  const std::int64_t ldx_;

  int pivotRows_[kWidth];  ///< of the strip, as ipiv has them
  int width_ = 0;
  int known_ = 0;
  std::int64_t firstRow_ = 0;
  int rows_ = 0;
};

}  // namespace

template <class T>
int FactorPanel(const LuPanel<T>& panel, const Team& team, const PanelRoom<T>& room) {
  const bool isSmall = team.members == 1 && panel.rows <= kSmallOrder<T>;
  return isSmall ? FactorSmall(panel) : Panel<T>(panel, team, room).Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template int FactorPanel(const LuPanel<T>&, const Team&, const PanelRoom<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
