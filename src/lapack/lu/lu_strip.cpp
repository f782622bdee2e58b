#include "lapack/lu/lu_strip.h"

#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "lapack/lu/pivot.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

template <class T>
class Strip {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;
  /// Who is alone factors so many columns first. Then the others get all these pivots at once.
  /// There are others only with vectors of 64 bytes.
  static constexpr int kPart = std::min(kWidth, 8);

 public:
  Strip(const LuPanel<T>& strip, std::int64_t firstRow, const Team& team,
        PivotCandidate<T>* candidates)
      : strip_(strip),
        firstRow_(firstRow),
        team_(team),
        candidates_(candidates),
        width_(strip.columns),
        end_(IsAlone() ? std::min(kPart, width_) : width_),
        rows_(strip.rows),
        x_(strip.a),
        ldx_(strip.lda) {}

  int Run() {
    int info = 0;
    Wide<R> largest = LargestOfColumn(0);
    const int pivots = IsAlone() ? strip_.Pivots() : width_;
    for (int j = 0; j < pivots; ++j) {
      if (j == end_) {
        BringUpToDate();
        largest = LargestOfColumn(j);
      }
      Pivot pivot = IsAlone() ? ChooseAlone(j, largest) : ChooseTogether(j, largest);
      // A team doesn't take NaN for a pivot. A thread alone does, as the reference routine.
      const bool isPivot = IsAlone() ? pivot.chosen[j] != T(0) : pivot.size > 0;
      if (!isPivot && info == 0) info = j + 1;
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
    if (end_ < width_) BringUpToDate();  // they have no pivots
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }

  /// A row of the strip.
  struct Row {
    const T* values;
    std::int64_t step;
    T operator[](int j) const { return values[j * step]; }
  };

  /// Brings the other columns up to date. The rows of U that they get lie in the first vector.
  void BringUpToDate() {
    if constexpr (kPart < kWidth) {
      const int known = std::min(kPart, strip_.Pivots());
      for (int j = kPart; j < width_; ++j) {
        for (int k = 0; k < known; ++k) std::swap(*At(k, j), *At(strip_.ipiv[k] - 1, j));
        Wide<R> top = LoadElements(At(0, j));
        Factor<T> u[kPart];
        Unroll<kPart>([&](auto k) {
          u[k] = Factor<T>::template Of<k>(top);
          const auto isBelow = RowNumbers<T>() > Index<T>(k);
          const Addend<T> l(isBelow ? LoadElements(At(0, k)) : Wide<R>{});  // U stands above
          top = isBelow ? l.SubtractFrom(top, u[k]) : top;                  // also if u is infinite
        });
        StoreElements(At(0, j), top);
        for (std::int64_t i = kEach; i < rows_; i += kEach) {
          Wide<R> sum = LoadElements(At(i, j));
          Unroll<kPart>([&](auto k) { sum = Addend<T>(At(i, k)).SubtractFrom(sum, u[k]); });
          StoreElements(At(i, j), sum);
        }
      }
    }
    end_ = width_;
  }

  /// In the place of a row that is another member's.
  static constexpr int kElsewhere = -(1 << 30);

  /// The rows that change places.
  struct Pivot {
    R size;
    int diagonal, row;  ///< among mine
    Row onDiagonal, chosen;
  };

  bool IsAlone() const { return team_.members == 1; }
  bool IsOwner() const { return firstRow_ == 0 && rows_ > 0; }
  /// My first row that can hold the pivot of column j.
  int FirstCandidate(int j) const { return IsOwner() ? j : 0; }

  Pivot ChooseAlone(int j, Wide<R> largest) {
    const int row = Find(largest, j);
    strip_.ipiv[j] = row + 1;
    return {largest[0], j, row, {At(j, 0), ldx_}, {At(row, 0), ldx_}};
  }

  Pivot ChooseTogether(int j, Wide<R> largest) {
    PivotCandidate<T>* const candidates = candidates_ + j % 2 * (team_.members + 1);
    const auto offer = [&](PivotCandidate<T>& slot, int row, R size) {
      slot.size = size;
      slot.row = firstRow_ + row;
      for (int c = 0; c < width_; ++c) slot.values[c] = *At(row, c);
    };
    PivotCandidate<T>& onDiagonal = candidates[team_.members];
    candidates[team_.rank].size = -1;
    if (FirstCandidate(j) < rows_) {
      const int row = Find(largest, j);
      offer(candidates[team_.rank], row, std::abs(*At(row, j)));
    }
    if (IsOwner()) offer(onDiagonal, j, -1);
    team_.Wait();

    const PivotCandidate<T>* best = &onDiagonal;
    for (int member = 0; member < team_.members; ++member) {
      if (candidates[member].size > best->size) best = &candidates[member];
    }
    strip_.ipiv[j] = best->row + 1;
    const bool isMine = firstRow_ <= best->row && best->row < firstRow_ + rows_;
    return {Abs1(best->values[j]),
            IsOwner() ? j : kElsewhere,
            isMine ? best->row - static_cast<int>(firstRow_) : kElsewhere,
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
    for (int i = FirstCandidate(j); i < rows_; ++i) *At(i, j) /= copies[1][j];
    pivot.onDiagonal = {copies[0], 1};
    pivot.chosen = {copies[1], 1};
  }

  /// In the columns before column j. The others move while multiples of the pivot's row are taken
  /// from them.
  void MoveRowsOfL(int j, const Pivot& pivot) const {
    for (int c = 0; c < j; ++c) {
      const T up = pivot.chosen[c], down = pivot.onDiagonal[c];
      if (pivot.diagonal != kElsewhere) *At(pivot.diagonal, c) = up;
      if (pivot.row != kElsewhere) *At(pivot.row, c) = down;
    }
  }

  static Wide<R> Sizes(Wide<R> x) {
    x = AbsoluteValues<R>(x);
    if constexpr (kIsComplex<T>) x += Swapped<R>(x);
    return x;
  }

  /// From its diagonal on.
  Wide<R> LargestOfColumn(int j) const {
    Wide<R> sizes = Broadcast(R(-1));
    for (std::int64_t i = 0; i < rows_; i += kEach) {
      const auto isCandidate = RowNumbers<T>() >= Indices<T>{} + Index<T>(j - i);
      sizes = Larger<R>(isCandidate ? Sizes(LoadElements(At(i, j))) : sizes, sizes);
    }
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
        bits |= std::uint64_t{EqualLanes<R>(Sizes(LoadElements(At(i, j))), size)} << shift;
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
      return std::array{&Strip::Eliminate<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    return (this->*kEliminate[end_ - j - 1])(j, pivot, scale);
  }
  template <int Columns>
  Wide<R> Eliminate(int column, const Pivot& pivot, T scale) const {
    T* const x = At(0, column);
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
    std::int64_t i = 0;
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

  const LuPanel<T>& strip_;
  const std::int64_t firstRow_;
  const Team& team_;
  PivotCandidate<T>* const candidates_;
  const int width_;
  int end_;  ///< of the columns that are eliminated now
  const int rows_;
  T* const x_;
  const std::int64_t ldx_;
};

}  // namespace

template <class T>
int FactorStrip(const LuPanel<T>& strip, std::int64_t firstRow, const Team& team,
                std::type_identity_t<PivotCandidate<T>>* candidates) {
  return Strip<T>(strip, firstRow, team, candidates).Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template int FactorStrip(const LuPanel<T>&, std::int64_t, const Team&, PivotCandidate<T>*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
