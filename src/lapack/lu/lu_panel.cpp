#include "lapack/lu/lu_panel.h"

#include <array>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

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

  /// For a panel of one strip, which is no copy. Returns INFO.
  int RunInPlace() {
    width_ = panel_.columns;
    rows_ = panel_.rows;
    return FactorStrip();
  }

  int Run() {
    int info = 0;
    for (; known_ < panel_.columns; known_ += width_) {
      width_ = std::min(kWidth, panel_.columns - known_);
      ReadStrip();
      BringUpToDate();
      const int infoOfStrip = FactorStrip();
      if (info == 0) info = infoOfStrip;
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
          const Wide<R> next = minus.AddTo(sum, LaneFactor<i>(sum));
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

  /// Element I of a vector as a factor.
  template <int I>
  static Factor<T> LaneFactor(Wide<R> x) {
    Factor<T> f{T()};
    if constexpr (kPartsApart<T> == kParts<T>) {
      Unroll<kParts<T>>([&](auto part) {
        f.parts[part] = Shuffle<R>(x, x, [](int) { return I * kParts<T> + decltype(part)::value; });
      });
    } else {
      f.parts[0] = Shuffle<R>(x, x, [](int lane) { return I * 2 + lane % 2; });
    }
    return f;
  }

  // ---- the strip itself

  /// A row of the strip.
  struct Row {
    const T* values;
    std::int64_t step;
    T operator[](int j) const { return values[j * step]; }
  };

  /// Where row i of the copy isn't one of mine.
  static constexpr int kElsewhere = -(1 << 30);

  /// The rows that change places.
  struct Pivot {
    R size;
    int diagonal, row;  ///< in the copy
    Row onDiagonal, chosen;
  };

  int FactorStrip() {
    int info = 0;
    Wide<R> largest = LargestOfColumn();
    for (int j = 0, pivots = std::min(width_, panel_.rows - known_); j < pivots; ++j) {
      Pivot pivot = IsAlone() ? ChooseAlone(j, largest) : ChooseTogether(j, largest);
      // A team doesn't take NaN for a pivot. A thread alone does, as the reference routine.
      const bool isPivot = IsAlone() ? pivot.chosen[j] != T(0) : pivot.size > 0;
      if (!isPivot && info == 0) info = known_ + j + 1;
      T copies[2][kWidth];
      T scale = 1;
      if (pivot.size >= std::numeric_limits<R>::min()) {
        scale = ReciprocalOfPivot(pivot.chosen[j], pivot.size);
      } else if (pivot.size > 0) {
        DivideColumn(j, pivot, copies);
      }
      largest = Eliminate(j, pivot, scale);
      MoveRowsOfL(j, pivot);
    }
    return info;
  }

  bool IsOwner() const { return firstRow_ == known_ && rows_ > known_; }
  /// My first row that can hold the pivot of column j.
  int FirstCandidate(int j) const { return IsOwner() ? known_ + j : known_; }

  Pivot ChooseAlone(int j, Wide<R> largest) {
    const int diagonal = known_ + j;
    const int row = Find(largest, j);
    panel_.ipiv[diagonal] = pivotRows_[j] = row + 1;
    return {largest[0], diagonal, row, {InStrip(diagonal, 0), ldx_}, {InStrip(row, 0), ldx_}};
  }

  Pivot ChooseTogether(int j, Wide<R> largest) {
    PivotCandidate<T>* const candidates = candidates_ + j % 2 * (team_.members + 1);
    const auto offer = [&](PivotCandidate<T>& slot, int row, R size) {
      slot.size = size;
      slot.row = firstRow_ + row - known_;
      for (int c = 0; c < width_; ++c) slot.values[c] = *InStrip(row, c);
    };
    PivotCandidate<T>& onDiagonal = candidates[team_.members];
    candidates[team_.rank].size = -1;
    if (FirstCandidate(j) < rows_) {
      const int row = Find(largest, j);
      offer(candidates[team_.rank], row, std::abs(*InStrip(row, j)));
    }
    if (IsOwner()) offer(onDiagonal, known_ + j, -1);
    team_.Wait();

    const PivotCandidate<T>* best = &onDiagonal;
    for (int member = 0; member < team_.members; ++member) {
      if (candidates[member].size > best->size) best = &candidates[member];
    }
    pivotRows_[j] = best->row + 1;
    if (team_.IsLeader()) panel_.ipiv[known_ + j] = best->row + 1;
    const bool isMine = firstRow_ <= best->row && best->row < mine_.end;
    return {Abs1(best->values[j]),
            IsOwner() ? known_ + j : kElsewhere,
            isMine ? known_ + best->row - static_cast<int>(firstRow_) : kElsewhere,
            {onDiagonal.values, 1},
            {best->values, 1}};
  }

  /// Divides by a pivot whose reciprocal may overflow.
  void DivideColumn(int j, Pivot& pivot, T (&copies)[2][kWidth]) const {
    for (int c = 0; c < width_; ++c) {
      copies[0][c] = pivot.onDiagonal[c];
      copies[1][c] = pivot.chosen[c];
    }
    copies[0][j] /= copies[1][j];
    for (int i = FirstCandidate(j); i < rows_; ++i) *InStrip(i, j) /= copies[1][j];
    pivot.onDiagonal = {copies[0], 1};
    pivot.chosen = {copies[1], 1};
  }

  /// In the columns before column j. The others move while multiples of the pivot's row are taken
  /// from them.
  void MoveRowsOfL(int j, const Pivot& pivot) const {
    for (int c = 0; c < j; ++c) {
      const T up = pivot.chosen[c], down = pivot.onDiagonal[c];
      if (pivot.diagonal != kElsewhere) *InStrip(pivot.diagonal, c) = up;
      if (pivot.row != kElsewhere) *InStrip(pivot.row, c) = down;
    }
  }

  static Wide<R> Sizes(Wide<R> x) {
    x = AbsoluteValues<R>(x);
    if constexpr (kIsComplex<T>) x += Swapped<R>(x);
    return x;
  }

  Wide<R> LargestOfColumn() const {
    Wide<R> sizes = Broadcast(R(-1));
    for (std::int64_t i = known_; i < rows_; i += kEach)
      sizes = Larger<R>(Sizes(LoadElements(InStrip(i, 0))), sizes);
    return LargestLane<R>(sizes);
  }
  int Find(Wide<R> size, int j) const {
    const int row = FirstCandidate(j);
    constexpr int kInWord = 64 / kLanes<R> * kEach;
    for (std::int64_t i = row / kEach * kEach; i < rows_;) {
      const std::int64_t begin = i;
      const std::int64_t end = std::min<std::int64_t>(rows_, i + kInWord);
      std::uint64_t bits = 0;
      for (int shift = 0; i < end; i += kEach, shift += kLanes<R>) {
        bits |= std::uint64_t{EqualLanes<R>(Sizes(LoadElements(InStrip(i, j))), size)} << shift;
      }
      if (begin < row) bits = bits >> (row - begin) * kParts<T> << (row - begin) * kParts<T>;
      if (bits != 0) {
        const int found = begin + __builtin_ctzll(bits) / kParts<T>;
        return found < rows_ ? found : row;
      }
    }
    return row;
  }

  /// Moves the rows in column j and those behind it, turns column j into one of L, and takes its
  /// multiples from the others. Returns the largest size in the next column.
  Wide<R> Eliminate(int j, const Pivot& pivot, T scale) const {
    static constexpr auto kEliminate = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Panel::Eliminate<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    return (this->*kEliminate[width_ - j - 1])(j, pivot, scale);
  }
  template <int Columns>
  Wide<R> Eliminate(int column, const Pivot& pivot, T scale) const {
    T* const x = InStrip(0, column);
    const std::int64_t ldx = ldx_;
    const int row = pivot.diagonal, p = pivot.row;
    const Factor<T> scaling(scale);
    T ups[Columns], downs[Columns], factors[Columns];
    Unroll<Columns>([&](auto j) {
      ups[j] = pivot.chosen[column + j];
      downs[j] = pivot.onDiagonal[column + j];
      factors[j] = -ups[j];
    });
    Wide<R> sizes = Broadcast(R(-1));
    const auto eliminate = [&](std::int64_t i, auto hasPivot, auto hasDiagonal)
        __attribute__((always_inline)) {
      const Indices<T> isP = RowNumbers<T>() == Indices<T>{} + Index<T>(p - i);
      const Indices<T> isRow = RowNumbers<T>() == Indices<T>{} + Index<T>(row - i);
      const Indices<T> isBelow = RowNumbers<T>() > Indices<T>{} + Index<T>(row - i);
      const auto read = [&](auto j) __attribute__((always_inline)) {
        Wide<R> y = LoadElements(x + i + j * ldx);
        if constexpr (hasPivot) y = isP ? AllElements(downs[j]) : y;
        if constexpr (hasDiagonal) y = isRow ? AllElements(ups[j]) : y;
        return y;
      };
      const auto write = [&](auto j, Wide<R> old, Wide<R> y) __attribute__((always_inline)) {
        if constexpr (hasDiagonal) y = isBelow ? y : old;
        StoreElements(x + i + j * ldx, y);
        if constexpr (j == 1) {
          const Wide<R> size = Sizes(y);
          sizes = Larger<R>(hasDiagonal ? (isBelow ? size : sizes) : size, sizes);
        }
      };
      const Wide<R> old = read(std::integral_constant<int, 0>());
      const Wide<R> l = Addend<T>(old).Times(scaling);
      write(std::integral_constant<int, 0>(), old, l);
      const Addend<T> addend(l);
      Unroll<Columns - 1>([&](auto k) __attribute__((always_inline)) {
        constexpr std::integral_constant<int, k + 1> j;
        const Wide<R> y = read(j);
        write(j, y, addend.AddTo(y, Factor<T>(factors[j])));
      });
    };
    constexpr std::true_type yes;
    constexpr std::false_type no;
    std::int64_t i = known_;
    if (row != kElsewhere) {
      i = row / kEach * kEach;
      eliminate(i, yes, yes);
      i += kEach;
    }
    if (p >= i) {
      for (; i + kEach <= p; i += kEach) eliminate(i, no, no);
      eliminate(i, yes, no);
      i += kEach;
    }
    for (; i < rows_; i += kEach) eliminate(i, no, no);
    return LargestLane<R>(sizes);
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

template <class T>
int FactorInPlace(const LuPanel<T>& strip) {
  return Panel<T>(strip, kAlone, {strip.a, nullptr}).RunInPlace();
}

#define QLAPACK_DEFINE(letter, T)                \
  template int FactorInPlace(const LuPanel<T>&); \
  template int FactorPanel(const LuPanel<T>&, const Team&, const PanelRoom<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
