/*
 * Copies and scales strided vectors. The versions that take pointers, as Fortran passes arguments,
 * read them and forward to the ByValue ones, which treat adjacent elements apart from strided ones
 * and do nothing for n <= 0.
 */
#include "frame/vector.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace qlapack {
namespace {

/// Where a vector's first element stands: BLAS stores it last when the increment is negative.
template <class T>
T* Start(T* x, int n, std::ptrdiff_t increment) {
  // For n = 4 and increment -2 this is x + 6, and the steps then visit 6, 4, 2 and 0.
  return increment < 0 ? x + (1 - n) * increment : x;
}

}  // namespace

template <class T>
void VectorCopyByValue(int n, const T* x, int incx, T* y, int incy) {
  if (n <= 0) return;
  if (n == 1 || (incx == 1 && incy == 1)) {
    std::copy_n(x, n, y);
    return;
  }
  const T* from = Start(x, n, incx);
  T* to = Start(y, n, incy);
  // The wide index keeps i * incx from overflowing an int.
  for (std::ptrdiff_t i = 0; i < n; ++i) to[i * incy] = from[i * incx];
}

template <class T>
void VectorCopy(const int* n, const T* x, const int* incx, T* y, const int* incy) {
  if (*n <= 0) return;
  // A single element needs no increments, so they aren't even read.
  if (*n == 1) {
    *y = *x;
    return;
  }
  VectorCopyByValue(*n, x, *incx, y, *incy);
}

template <class T>
void VectorScaleByValue(int n, T alpha, T* x, int incx) {
  if (n <= 0) return;
  if (incx == 1) {
    // Zero is stored, not multiplied in, so NaN and infinity in x are cleared too.
    if (alpha == T(0)) {
      std::fill_n(x, n, T(0));
    } else {
      for (int i = 0; i < n; ++i) x[i] *= alpha;
    }
    return;
  }
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    T& element = x[i * incx];
    element = alpha == T(0) ? T(0) : element * alpha;
  }
}

template <class T>
void VectorScale(const int* n, const T* alpha, T* x, const int* incx) {
  // Alpha is copied first, so it may point into x.
  VectorScaleByValue(*n, *alpha, x, *incx);
}

#define QLAPACK_INSTANTIATE(letter, T)                                        \
  template void VectorCopy(const int*, const T*, const int*, T*, const int*); \
  template void VectorCopyByValue(int, const T*, int, T*, int);               \
  template void VectorScale(const int*, const T*, T*, const int*);            \
  template void VectorScaleByValue(int, T, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_INSTANTIATE)

}  // namespace qlapack
