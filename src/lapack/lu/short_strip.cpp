#include "lapack/lu/short_strip.h"

#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "lapack/lu/pivot.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

/// Takes the multiples of a pivot's row from all columns behind it at once. The rows that change
/// places do so in the same vectors: to write single numbers and read them as a vector would take
/// longer than all the rest.
template <class T>
class ShortStrip {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kColumnUnit<T>;
  /// So many columns are factored first. Then the others get all these pivots at once. There are
  /// others only with vectors of 64 bytes.
  static constexpr int kPart = std::min(kWidth, 8);

 public:
  explicit ShortStrip(const LuPanel<T>& strip)
      : strip_(strip),
        width_(strip.columns),
        end_(std::min(kPart, width_)),
        rows_(strip.rows),
        x_(strip.a),
        ldx_(strip.lda) {}

  int Run() {
    int info = 0;
    Wide<R> largest = LargestOfColumn(0);
    for (int j = 0; j < strip_.Pivots(); ++j) {
      if (j == end_) {
        BringUpToDate();
        largest = LargestOfColumn(j);
      }
      const int row = std::isnan(Abs1(*At(j, j))) ? j : Find(largest, j);
      strip_.ipiv[j] = row + 1;
      const T pivot = *At(row, j);
      T scale = 1;
      if (!(Abs1(pivot) < std::numeric_limits<R>::min())) {
        scale = ReciprocalOfPivot(pivot, Abs1(pivot));
      } else if (pivot != T(0)) {
        DivideColumn(j, row);
      } else if (info == 0) {
        info = j + 1;
      }
      largest = Eliminate(j, row, scale);
      for (int c = 0; c < j; ++c) std::swap(*At(j, c), *At(row, c));
    }
    if (end_ < width_) BringUpToDate();  // they have no pivots
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }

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
          const auto isBelow = ElementNumbers<T>() > Index<T>(k);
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

  /// Divides a column by a pivot whose reciprocal may overflow, but for the pivot.
  void DivideColumn(int j, int row) const {
    const T pivot = *At(row, j);
    for (int i = j; i < rows_; ++i) *At(i, j) /= i == row ? T(1) : pivot;
  }

  /// From its diagonal on.
  Wide<R> LargestOfColumn(int j) const {
    Wide<R> sizes = Broadcast(R(-1));
    for (std::int64_t i = 0; i < rows_; i += kEach) {
      const auto isCandidate = ElementNumbers<T>() >= Indices<T>{} + Index<T>(j - i);
      sizes = Larger<R>(isCandidate ? SizesOf<T>(LoadElements(At(i, j))) : sizes, sizes);
    }
    return LargestLane<R>(sizes);
  }
  /// The first row from the diagonal on in which column `row` has an element of this size.
  int Find(Wide<R> size, int row) const {
    constexpr int kInWord = 64 / kLanes<R> * kEach;
    for (std::int64_t i = row / kEach * kEach; i < rows_;) {
      const std::int64_t begin = i;
      const std::int64_t end = std::min<std::int64_t>(rows_, i + kInWord);
      std::uint64_t bits = 0;
      for (int shift = 0; i < end; i += kEach, shift += kLanes<R>) {
        bits |= std::uint64_t{EqualLanes<R>(SizesOf<T>(LoadElements(At(i, row))), size)} << shift;
      }
      if (begin < row) bits = bits >> (row - begin) * kParts<T> << (row - begin) * kParts<T>;
      if (bits != 0) {
        const int found = begin + __builtin_ctzll(bits) / kParts<T>;
        return found < rows_ ? found : row;
      }
    }
    return row;
  }

  /// Moves rows j and p in column j and those behind it, turns column j into one of L, and takes
  /// its multiples from the others. Returns the largest size in the next column.
  Wide<R> Eliminate(int j, int p, T scale) const {
    static constexpr auto kEliminate = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&ShortStrip::Eliminate<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    return (this->*kEliminate[end_ - j - 1])(j, p, scale);
  }
  template <int Columns>
  Wide<R> Eliminate(int row, int p, T scale) const {
    T* const x = At(0, row);
    const std::int64_t ldx = ldx_;
    const Factor<T> scaling(scale);
    T ups[Columns], downs[Columns], factors[Columns];
    Unroll<Columns>([&](auto j) {
      ups[j] = x[p + j * ldx];
      downs[j] = x[row + j * ldx];
      factors[j] = -ups[j];
    });
    Wide<R> sizes = Broadcast(R(-1));
    const auto eliminate = [&](std::int64_t i, auto hasPivot, auto hasDiagonal)
        __attribute__((always_inline)) {
      const Indices<T> isP = ElementNumbers<T>() == Indices<T>{} + Index<T>(p - i);
      const Indices<T> isRow = ElementNumbers<T>() == Indices<T>{} + Index<T>(row - i);
      const Indices<T> isBelow = ElementNumbers<T>() > Indices<T>{} + Index<T>(row - i);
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
          const Wide<R> size = SizesOf<T>(y);
          sizes = Larger<R>(hasDiagonal ? (isBelow ? size : sizes) : size, sizes);
        }
      };
      const Wide<R> old = read(std::integral_constant<int, 0>());
      // Rows of U stand above, whose multiples might overflow.
      const Wide<R> below = hasDiagonal ? (isBelow ? old : Wide<R>{}) : old;
      const Wide<R> l = Addend<T>(below).Times(scaling);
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
    std::int64_t i = row / kEach * kEach;
    eliminate(i, yes, yes);
    i += kEach;
    if (p >= i) {
      for (; i + kEach <= p; i += kEach) eliminate(i, no, no);
      eliminate(i, yes, no);
      i += kEach;
    }
    for (; i < rows_; i += kEach) eliminate(i, no, no);
    return LargestLane<R>(sizes);
  }

  const LuPanel<T>& strip_;
  const int width_;
  int end_;  ///< of the columns that are eliminated now
  const int rows_;
  T* const x_;
  const std::int64_t ldx_;
};

}  // namespace

template <class T>
int FactorShortStrip(const LuPanel<T>& strip) {
  return ShortStrip<T>(strip).Run();
}

#define QLAPACK_DEFINE(letter, T) template int FactorShortStrip(const LuPanel<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
