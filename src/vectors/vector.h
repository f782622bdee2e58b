// The library's own vector routines: serial, without state, never reporting an error except Fill.
// Each exists by reference, as Fortran passes arguments, and by value, as CBLAS does.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// y := x. A negative increment starts at the far end of its vector, as in BLAS.
template <class T>
void VectorCopy(const int* n, const T* x, const int* incx, T* y, const int* incy);
template <class T>
void VectorCopyByValue(int n, const T* x, int incx, T* y, int incy);

/// x := alpha x. alpha = 0 stores zeros without reading x, so it clears NaN. A negative increment
/// walks down from x itself.
template <class T>
void VectorScale(const int* n, const T* alpha, T* x, const int* incx);
template <class T>
void VectorScaleByValue(int n, CblasScalar<T> alpha, T* x, int incx);

/// The Euclidean norm, without overflow or harmful underflow on the way; 0 unless incx > 0.
template <class T>
Real<T> VectorNorm2(const int* n, const T* x, const int* incx);

/// Rotates each pair of elements: x := c x + s y and y := c y - s x. Increments as in VectorCopy.
template <class T>
void PlaneRotation(const int* n, T* x, const int* incx, T* y, const int* incy, const Real<T>* c,
                   const Real<T>* s);
template <class T>
void PlaneRotationByValue(int n, T* x, int incx, T* y, int incy, Real<T> c, Real<T> s);

/// Sets n elements to alpha, bit for bit, also in half precision. Reports n < 0 and incx = 0.
template <class T>
void Fill(const int* n, const T* alpha, T* x, const int* incx);
template <class T>
void FillByValue(int n, CblasScalar<T> alpha, T* x, int incx);

}  // namespace qlapack
