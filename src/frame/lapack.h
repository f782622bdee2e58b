// LAPACK routines by value and by overload: helpers from whatever LAPACK the process has loaded,
// and this library's own exported routines. Both are reached by their standard symbols, so a
// program that brings its own definition gets it called.
#pragma once

#include "frame/blas.h"

namespace qlapack {
namespace fortran {

extern "C" void xerbla_(const char* name, const int* position, Length nameLength);

// clang-format off
template <class T> using GetrfCall = void(const int*, const int*, T*, const int*, int*, int*);
template <class T> using PotrfCall = void(const char*, const int*, T*, const int*, int*, Length);
template <class T> using TrtriCall = void(const char*, const char*, const int*, T*, const int*, int*, Length, Length);
template <class T> using LartgCall = void(const Real<T>*, const Real<T>*, Real<T>*, Real<T>*, Real<T>*);
template <class T> using Laev2Call = void(const Real<T>*, const Real<T>*, const Real<T>*, Real<T>*, Real<T>*, Real<T>*, Real<T>*);
template <class T> using SteqrCall = void(const char*, const int*, Real<T>*, Real<T>*, T*, const int*, Real<T>*, int*, Length);
template <class T> using LaswpCall = void(const int*, T*, const int*, const int*, const int*, const int*, const int*);
// clang-format on

QLAPACK_FORTRAN_ALIKE(getrf, GetrfCall)
QLAPACK_FORTRAN_ALIKE(getrf2, GetrfCall)
QLAPACK_FORTRAN_ALIKE(potrf, PotrfCall)
QLAPACK_FORTRAN_ALIKE(potrf2, PotrfCall)
QLAPACK_FORTRAN_ALIKE(trti2, TrtriCall)
QLAPACK_FORTRAN_ALIKE(laswp, LaswpCall)
QLAPACK_FORTRAN_ALIKE(steqr, SteqrCall)
QLAPACK_FORTRAN(lartg, LartgCall, slartg, dlartg, slartg, dlartg)
QLAPACK_FORTRAN(laev2, Laev2Call, slaev2, dlaev2, slaev2, dlaev2)

}  // namespace fortran

namespace lapack {

/// P L U of a general matrix, by the exported routine. Returns INFO.
template <class T>
int Getrf(int m, int n, T* a, int lda, int* ipiv) {
  int info = 0;
  fortran::getrf<T>(&m, &n, a, &lda, ipiv, &info);
  return info;
}

/// P L U of a panel by the recursive reference algorithm, on the calling thread. Returns INFO.
template <class T>
int Getrf2(int m, int n, T* a, int lda, int* ipiv) {
  int info = 0;
  fortran::getrf2<T>(&m, &n, a, &lda, ipiv, &info);
  return info;
}

/// The Cholesky factor of a positive definite matrix, by the exported routine. Returns INFO.
template <class T>
int Potrf(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

/// The same by the recursive reference algorithm, on the calling thread.
template <class T>
int Potrf2(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf2<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

/// The inverse of a triangular matrix, in its place, unblocked.
template <class T>
void Trti2(Triangle triangle, Diagonal diagonal, int n, T* a, int lda) {
  int info = 0;
  fortran::trti2<T>(fortran::Letter(triangle), fortran::Letter(diagonal), &n, a, &lda, &info, 1, 1);
}

/// The row interchanges of the LAPACK that the process has loaded, which may use threads.
template <class T>
void Laswp(int n, T* a, int lda, int k1, int k2, const int* ipiv, int incx) {
  fortran::laswp<T>(&n, a, &lda, &k1, &k2, ipiv, &incx);
}

}  // namespace lapack
}  // namespace qlapack
