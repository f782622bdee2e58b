/*
 * Runs serial loops over strided vectors: copy, scale, rotate and fill. The two forms of an
 * operation share one loop, which copy and rotation hold in the form by value, scale and fill in
 * the one by reference. Copy, fill and rotation walk from the element that Start gives, so a
 * negative increment ends at the pointer passed in; scaling walks from that pointer itself. The
 * macros at the end instantiate the templates.
 */
#include "vectors/vector.h"

#include <algorithm>
#include <cstddef>
#include <string>

#include "frame/arguments.h"
#include "service/service.h"
#include "vectors/simd.h"

namespace qlapack {
namespace {

/// Where a vector's first element stands: BLAS stores it last when the increment is negative.
template <class T>
T* Start(T* x, std::ptrdiff_t n, std::ptrdiff_t increment) {
  // With n = 4 and an increment of -2 the first element is x[6], and three steps later the last
  // one is x[0].
  return increment < 0 ? x + (1 - n) * increment : x;
}

/// Calls work(x[0]), work(x[increment]), ...; neighbours get a loop that the compiler vectorises.
template <class T, class Work>
void ForEachElement(std::ptrdiff_t n, T* x, std::ptrdiff_t increment, Work work) {
  if (increment == 1) {
    for (std::ptrdiff_t i = 0; i < n; ++i) work(x[i]);
  } else {
    for (std::ptrdiff_t i = 0; i < n; ++i) work(x[i * increment]);
  }
}

// The two paths of the rotation round another product of the new x first.

template <class R>
void PlaneRotationUnitStride(std::ptrdiff_t n, R* x, R* y, R c, R s) {
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    // The new y needs x as it was before the rotation.
    const R old = x[i];
    x[i] = Fma(s, y[i], c * old);
    y[i] = Fma(-s, old, c * y[i]);
  }
}

template <class R>
void PlaneRotationStrided(std::ptrdiff_t n, R* x, std::ptrdiff_t incx, R* y, std::ptrdiff_t incy,
                          R c, R s) {
  x = Start(x, n, incx);
  y = Start(y, n, incy);
  // With an increment of 0 the same element is rotated n times, each time from the last result.
  for (; n > 0; --n, x += incx, y += incy) {
    const R old = *x;
    *x = Fma(c, old, s * *y);
    *y = Fma(-s, old, c * *y);
  }
}

}  // namespace

template <class T>
void VectorCopyByValue(int n, const T* x, int incx, T* y, int incy) {
  if (n <= 0) return;
  if (n == 1 || (incx == 1 && incy == 1)) {
    std::copy_n(x, n, y);
    return;
  }
  // An increment of 0 in x spreads one element over y.
  const T* from = Start(x, n, incx);
  T* to = Start(y, n, incy);
  for (std::ptrdiff_t i = 0; i < n; ++i) to[i * incy] = from[i * incx];
}

template <class T>
void VectorCopy(const int* n, const T* x, const int* incx, T* y, const int* incy) {
  if (*n > 1) {
    VectorCopyByValue(*n, x, *incx, y, *incy);
  } else if (*n == 1) {
    *y = *x;
  }
}

template <class T>
void VectorScale(const int* n, const T* alpha, T* x, const int* incx) {
  // -0 equals 0 too, so it also stores +0. A NaN goes to the product below.
  if (*alpha == T(0)) {
    ForEachElement(*n, x, *incx, [](T& element) { element = T(0); });
  } else {
    // The copy of alpha keeps the factor constant even if it lies within x.
    ForEachElement(*n, x, *incx, [alpha = *alpha](T& element) { element *= alpha; });
  }
}

template <class T>
void VectorScaleByValue(int n, CblasScalar<T> alpha, T* x, int incx) {
  VectorScale(&n, AddressOf<T>(alpha), x, &incx);
}

template <class T>
void PlaneRotationByValue(int n, T* x, int incx, T* y, int incy, Real<T> c, Real<T> s) {
  // c and s are real, so they act on real and imaginary parts separately, and n complex numbers
  // rotate as 2n real ones.
  constexpr std::ptrdiff_t kParts = kIsComplex<T> ? 2 : 1;
  auto* xParts = reinterpret_cast<Real<T>*>(x);
  auto* yParts = reinterpret_cast<Real<T>*>(y);
  // A single real element takes the strided path whatever its increments are. Since the paths
  // round differently, moving a case from one to the other can change its last bits.
  if (incx == 1 && incy == 1 && (n > 1 || kIsComplex<T>)) {
    PlaneRotationUnitStride(kParts * n, xParts, yParts, c, s);
    return;
  }
  for (std::ptrdiff_t part = 0; part < kParts; ++part) {
    PlaneRotationStrided(n, xParts + part, kParts * incx, yParts + part, kParts * incy, c, s);
  }
}

template <class T>
void PlaneRotation(const int* n, T* x, const int* incx, T* y, const int* incy, const Real<T>* c,
                   const Real<T>* s) {
  PlaneRotationByValue(*n, x, *incx, y, *incy, *c, *s);
}

template <class T>
void Fill(const int* n, const T* alpha, T* x, const int* incx) {
  if (*n == 0) return;
  if (*n < 0 || *incx == 0) {
    const std::string name = RoutineName<T>("FILL__ ");
    // The places of n and incx among Fill's arguments. n is looked at first, and n = 0 has already
    // returned, even with incx = 0.
    const int position = *n < 0 ? 1 : 4;
    Xerbla(name.data(), &position, static_cast<int>(name.size()));
    return;
  }
  ForEachElement(*n, Start(x, *n, *incx), *incx, [alpha = *alpha](T& element) { element = alpha; });
}

template <class T>
void FillByValue(int n, CblasScalar<T> alpha, T* x, int incx) {
  Fill(&n, AddressOf<T>(alpha), x, &incx);
}

#define QLAPACK_DEFINE_FILL(letter, T)                      \
  template void Fill(const int*, const T*, T*, const int*); \
  template void FillByValue(int, CblasScalar<T>, T*, int);

#define QLAPACK_DEFINE(letter, T)                                                         \
  QLAPACK_DEFINE_FILL(letter, T)                                                          \
  template void VectorCopy(const int*, const T*, const int*, T*, const int*);             \
  template void VectorCopyByValue(int, const T*, int, T*, int);                           \
  template void VectorScale(const int*, const T*, T*, const int*);                        \
  template void VectorScaleByValue(int, CblasScalar<T>, T*, int);                         \
  template void PlaneRotation(const int*, T*, const int*, T*, const int*, const Real<T>*, \
                              const Real<T>*);                                            \
  template void PlaneRotationByValue(int, T*, int, T*, int, Real<T>, Real<T>);

QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
QLAPACK_DEFINE_FILL(h, Half)
#undef QLAPACK_DEFINE
#undef QLAPACK_DEFINE_FILL

}  // namespace qlapack
