// BLAS and LAPACK routines of the process, by value and by overload: `blas::Gemm(...)` works for
// all four precisions. They are for tests and measurements: the library multiplies by itself.
#pragma once

#include "frame/lapack.h"
#include "teams/blas.h"

namespace qlapack {
namespace fortran {

// clang-format off
template <class T> using GemvCall = void(const char*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*, const int*, Length);
template <class T> using TrsvCall = void(const char*, const char*, const char*, const int*, const T*, const int*, T*, const int*, Length, Length, Length);
template <class T> using LaswpCall = void(const int*, T*, const int*, const int*, const int*, const int*, const int*);
template <class T> using LarfbCall = void(const char*, const char*, const char*, const char*, const int*, const int*, const int*, const T*, const int*, const T*, const int*, T*, const int*, T*, const int*, Length, Length, Length, Length);
template <class T> using SterfCall = void(const int*, Real<T>*, Real<T>*, int*);
template <class T> using OrgtrCall = void(const char*, const int*, T*, const int*, const T*, T*, const int*, int*, Length);
template <class T> using OrmtrCall = void(const char*, const char*, const char*, const int*, const int*, const T*, const int*, const T*, T*, const int*, T*, const int*, int*, Length, Length, Length);
// clang-format on

QLAPACK_FORTRAN_ALIKE(gemv, GemvCall)
QLAPACK_FORTRAN_ALIKE(trsv, TrsvCall)
QLAPACK_FORTRAN_ALIKE(trmv, TrsvCall)
QLAPACK_FORTRAN_ALIKE(getrf2, GetrfCall)
QLAPACK_FORTRAN_ALIKE(potrf2, PotrfCall)
QLAPACK_FORTRAN_ALIKE(laswp, LaswpCall)
QLAPACK_FORTRAN_ALIKE(larfb, LarfbCall)
QLAPACK_FORTRAN(sterf, SterfCall, ssterf, dsterf, ssterf, dsterf)
QLAPACK_FORTRAN(orgtr, OrgtrCall, sorgtr, dorgtr, cungtr, zungtr)
QLAPACK_FORTRAN(ormtr, OrmtrCall, sormtr, dormtr, cunmtr, zunmtr)

}  // namespace fortran

namespace blas {

/// y := alpha op(A) x + beta y, with A m x n.
template <class T>
void Gemv(Op op, int m, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y,
          int incy) {
  fortran::gemv<T>(fortran::Letter(op), &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy, 1);
}

/// x := op(A)^-1 x.
template <class T>
void Trsv(Triangle triangle, Op op, Diagonal diagonal, int n, const T* a, int lda, T* x, int incx) {
  fortran::trsv<T>(fortran::Letter(triangle), fortran::Letter(op), fortran::Letter(diagonal), &n, a,
                   &lda, x, &incx, 1, 1, 1);
}

/// x := op(A) x.
template <class T>
void Trmv(Triangle triangle, Op op, Diagonal diagonal, int n, const T* a, int lda, T* x, int incx) {
  fortran::trmv<T>(fortran::Letter(triangle), fortran::Letter(op), fortran::Letter(diagonal), &n, a,
                   &lda, x, &incx, 1, 1, 1);
}

}  // namespace blas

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

/// The same by the recursive reference algorithm, on the calling thread.
template <class T>
int Potrf2(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf2<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

/// The row interchanges of the LAPACK that the process has loaded, which may use threads.
template <class T>
void Laswp(int n, T* a, int lda, int k1, int k2, const int* ipiv, int incx) {
  fortran::laswp<T>(&n, a, &lda, &k1, &k2, ipiv, &incx);
}

/// The eigenvalues of a tridiagonal matrix, in ascending order. Returns INFO.
template <class R>
int Sterf(int n, R* d, R* e) {
  int info = 0;
  fortran::sterf<R>(&n, d, e, &info);
  return info;
}

}  // namespace lapack
}  // namespace qlapack
