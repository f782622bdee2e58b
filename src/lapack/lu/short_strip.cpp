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

 public:
  explicit ShortStrip(const LuPanel<T>& strip)
      : strip_(strip), width_(strip.columns), rows_(strip.rows), x_(strip.a), ldx_(strip.lda) {}

  int Run() {
    int info = 0;
    R largest = LargestOfFirstColumn();
    for (int j = 0; j < strip_.Pivots(); ++j) {
      int row = FirstOfSize(At(0, j), {j, rows_}, largest);
      if (row == rows_ || std::isnan(Abs1(*At(j, j)))) row = j;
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
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }

  /// Divides a column by a pivot whose reciprocal may overflow, but for the pivot.
  void DivideColumn(int j, int row) const {
    const T pivot = *At(row, j);
    for (int i = j; i < rows_; ++i) *At(i, j) /= i == row ? T(1) : pivot;
  }

  R LargestOfFirstColumn() const {
    Wide<R> sizes = Broadcast(R(-1));
    for (std::int64_t i = 0; i < rows_; i += kEach) {
      sizes = Larger<R>(SizesOf<T>(LoadElements(At(i, 0))), sizes);
    }
    return LargestLane<R>(sizes)[0];
  }

  /// Moves rows j and p in column j and those behind it, turns column j into one of L, and takes
  /// its multiples from the others. Returns the largest size in the next column.
  R Eliminate(int j, int p, T scale) const {
    static constexpr auto kEliminate = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&ShortStrip::Eliminate<I + 1>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    return (this->*kEliminate[width_ - j - 1])(j, p, scale);
  }
  template <int Columns>
  R Eliminate(int row, int p, T scale) const {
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
    return LargestLane<R>(sizes)[0];
  }

  const LuPanel<T>& strip_;
  const int width_;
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
