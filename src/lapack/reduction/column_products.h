// Products with several columns of a Hermitian matrix at once: each element is read once for all
// that it is needed for. Lengths are whole vectors.
#pragma once

#include <cstdint>

#include "vectors/elements.h"

namespace qlapack {

/// `Count` neighbouring columns of a Hermitian matrix, each of whose elements counts for its row
/// and for its column.
template <class T, int Count>
class HermitianColumns {
 public:
  /// x holds the elements that belong to the columns.
  explicit HermitianColumns(const T* x)
      : HermitianColumns(x, std::make_integer_sequence<int, Count>()) {}

  /// y := y + A x(columns) for some rows of the columns, with the elements of x and y in these
  /// rows.
  [[gnu::always_inline]] void AddRows(std::int64_t rows, const T* a, std::int64_t lda, const T* x,
                                      T* y) {
    // Processors fetch so many columns ahead by themselves only late in each page.
    AddRows<1024>(rows, a, lda, kElements<T>, x, y);
  }

  /// The same for rows packed together: a vector of each column, then the next one of each.
  [[gnu::always_inline]] void AddPackedRows(std::int64_t rows, const T* a, const T* x, T* y) {
    AddRows<4096>(rows, a, kElements<T>, Count * kElements<T>, x, y);
  }

  /// y(columns) := y(columns) + A^H x for all rows so far.
  void AddColumnsTo(T* y) const { products_.AddTo(y); }

 private:
  /// The columns are `columnStep` apart, and their vectors `vectorStep`.
  template <int BytesAhead>
  [[gnu::always_inline]] void AddRows(std::int64_t rows, const T* a, std::int64_t columnStep,
                                      std::int64_t vectorStep, const T* x, T* y) {
    for (std::int64_t i = 0; i < rows; i += kElements<T>, a += vectorStep) {
      const typename DotProducts<T, Count>::Partner partner(LoadElements(x + i));
      SumOfMultiples<T> sum;
      Unroll<Count>([&](auto j) {
        const T* const next = a + j * columnStep;
        __builtin_prefetch(reinterpret_cast<const char*>(next) + BytesAhead);
        const Wide<Real<T>> column = LoadElements(next);
        sum.Add(column, factors_[j]);
        products_.template Add<j>(column, partner);
      });
      StoreElements(y + i, LoadElements(y + i) + sum.Total());
    }
  }

  template <int... I>
  HermitianColumns(const T* x, std::integer_sequence<int, I...>) : factors_{Factor<T>(x[I])...} {}

  const Factor<T> factors_[Count];
  DotProducts<T, Count> products_;
};

}  // namespace qlapack
