// What a member does to vectors of its own.
#pragma once

#include <algorithm>
#include <cstdint>

#include "teams/blas.h"
#include "vectors/products.h"

namespace qlapack {

/// y := alpha x + beta y; with beta = 0, y isn't read. A negative increment starts at the far end
/// of its vector, as in BLAS.
template <class T, bool IsConjugated = false>
void Axpby(const int* n, const T* alpha, const T* x, const int* incx, const T* beta, T* y,
           const int* incy) {
  const auto place = [n](std::int64_t i, int step) { return (step < 0 ? i + 1 - *n : i) * step; };
  for (int i = 0; i < *n; ++i) {
    const T from = x[place(i, *incx)];
    T& to = y[place(i, *incy)];
    to = Fma(*alpha, IsConjugated ? Conj(from) : from, *beta == T(0) ? T(0) : *beta * to);
  }
}

/// The same with conj(x).
template <class T>
void AxpbyConj(const int* n, const T* alpha, const T* x, const int* incx, const T* beta, T* y,
               const int* incy) {
  Axpby<T, true>(n, alpha, x, incx, beta, y, incy);
}

/// result := x^H y
template <class T>
void DotSub(T* result, const int* n, const T* x, const int* incx, const T* y, const int* incy) {
  *result = fortran::dot<T>(n, x, incx, y, incy);
}

/// y := y + alpha a, and returns a^H b, in one pass over a. Increments are positive. `next` is the
/// a of the next call, which is fetched meanwhile, or null.
template <class T>
T AxpyDotFused(int n, T alpha, const T* a, int inca, const T* b, int incb, T* y, int incy,
               const T* next) {
  const bool areNeighbours = inca == 1 && incb == 1 && incy == 1;
  const Factor<T> factor(alpha);
  T dot = 0;
  for (std::int64_t i = 0; i < n;) {
    const std::int64_t end = std::min<std::int64_t>(i + kElementsOfSum<T>, n);
    DotProducts<T, 1> inVectors;
    for (; areNeighbours && i + kElements<T> <= end; i += kElements<T>) {
      const Addend<T> ofA(a + i);
      const typename DotProducts<T, 1>::Partner ofB(LoadElements(b + i));
      StoreElements(y + i, ofA.AddTo(LoadElements(y + i), factor));
      inVectors.template Add<0>(ofA.Elements(), ofB);
      if (next != nullptr) __builtin_prefetch(next + i, 0, 0);
    }
    T sum = 0;
    inVectors.AddTo(&sum);
    for (; i < end; ++i) {
      const T ofA = a[i * inca];
      y[i * incy] = Fma(alpha, ofA, y[i * incy]);
      sum = Fma(Conj(ofA), b[i * incb], sum);
    }
    dot += sum;
  }
  return dot;
}

}  // namespace qlapack
