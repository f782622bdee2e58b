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
template <class T> using SteqrCall = void(const char*, const int*, Real<T>*, Real<T>*, T*, const int*, Real<T>*, int*, Length);
template <class T> using LaswpCall = void(const int*, T*, const int*, const int*, const int*, const int*, const int*);
template <class T> using SterfCall = void(const int*, Real<T>*, Real<T>*, int*);
template <class T> using StedcCall = void(const char*, const int*, Real<T>*, Real<T>*, Real<T>*, const int*, Real<T>*, const int*, int*, const int*, int*, Length);
template <class T> using SytrdCall = void(const char*, const int*, T*, const int*, Real<T>*, Real<T>*, T*, T*, const int*, int*, Length);
template <class T> using Sytrd2StageCall = void(const char*, const char*, const int*, T*, const int*, Real<T>*, Real<T>*, T*, T*, const int*, T*, const int*, int*, Length, Length);
template <class T> using OrgtrCall = void(const char*, const int*, T*, const int*, const T*, T*, const int*, int*, Length);
template <class T> using OrgqrCall = void(const int*, const int*, const int*, T*, const int*, const T*, T*, const int*, int*);
template <class T> using OrmqrCall = void(const char*, const char*, const int*, const int*, const int*, const T*, const int*, const T*, T*, const int*, T*, const int*, int*, Length, Length);
template <class T> using OrmtrCall = void(const char*, const char*, const char*, const int*, const int*, const T*, const int*, const T*, T*, const int*, T*, const int*, int*, Length, Length, Length);
// clang-format on

QLAPACK_FORTRAN_ALIKE(getrf, GetrfCall)
QLAPACK_FORTRAN_ALIKE(getrf2, GetrfCall)
QLAPACK_FORTRAN_ALIKE(potrf, PotrfCall)
QLAPACK_FORTRAN_ALIKE(potrf2, PotrfCall)
QLAPACK_FORTRAN_ALIKE(laswp, LaswpCall)
QLAPACK_FORTRAN_ALIKE(steqr, SteqrCall)
QLAPACK_FORTRAN(sterf, SterfCall, ssterf, dsterf, ssterf, dsterf)
QLAPACK_FORTRAN(stedc, StedcCall, sstedc, dstedc, sstedc, dstedc)
QLAPACK_FORTRAN(sytrd, SytrdCall, ssytrd, dsytrd, chetrd, zhetrd)
QLAPACK_FORTRAN(sytrd_2stage, Sytrd2StageCall, ssytrd_2stage, dsytrd_2stage, chetrd_2stage,
                zhetrd_2stage)
QLAPACK_FORTRAN(orgtr, OrgtrCall, sorgtr, dorgtr, cungtr, zungtr)
QLAPACK_FORTRAN(orgqr, OrgqrCall, sorgqr, dorgqr, cungqr, zungqr)
QLAPACK_FORTRAN(orgql, OrgqrCall, sorgql, dorgql, cungql, zungql)
QLAPACK_FORTRAN(ormqr, OrmqrCall, sormqr, dormqr, cunmqr, zunmqr)
QLAPACK_FORTRAN(ormql, OrmqrCall, sormql, dormql, cunmql, zunmql)
QLAPACK_FORTRAN(ormtr, OrmtrCall, sormtr, dormtr, cunmtr, zunmtr)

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

/// The row interchanges of the LAPACK that the process has loaded, which may use threads.
template <class T>
void Laswp(int n, T* a, int lda, int k1, int k2, const int* ipiv, int incx) {
  fortran::laswp<T>(&n, a, &lda, &k1, &k2, ipiv, &incx);
}

/// T = Q^H A Q of a Hermitian matrix, with d the diagonal of T and e what is beside it. A triangle
/// of `a` and tau keep Q.
template <class T>
void Sytrd(const char* uplo, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau, T* work,
           int lwork) {
  int info = 0;
  fortran::sytrd<T>(uplo, &n, a, &lda, d, e, tau, work, &lwork, &info, 1);
}

/// The same by way of a band matrix. `vect` tells where Q goes: nowhere ('N'), in the place of A
/// ('V') or into the reflectors' room ('U').
template <class T>
void Sytrd2Stage(char vect, const char* uplo, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                 T* reflectors, int reflectorCount, T* work, int lwork) {
  int info = 0;
  fortran::sytrd_2stage<T>(&vect, uplo, &n, a, &lda, d, e, tau, reflectors, &reflectorCount, work,
                           &lwork, &info, 1, 1);
}

/// Forms the first n columns of the Q whose k reflectors ?GEQRF has left.
template <class T>
void Orgqr(int m, int n, int k, T* a, int lda, const T* tau, T* work, int lwork) {
  int info = 0;
  fortran::orgqr<T>(&m, &n, &k, a, &lda, tau, work, &lwork, &info);
}

/// The eigenvalues of a tridiagonal matrix, in ascending order. Returns INFO.
template <class R>
int Sterf(int n, R* d, R* e) {
  int info = 0;
  fortran::sterf<R>(&n, d, e, &info);
  return info;
}

/// The eigenvalues and vectors of a tridiagonal matrix by the reference divide and conquer. Takes
/// n^2 + 4 n + 1 numbers and 5 n + 3 integers of room. Returns INFO.
template <class R>
int Stedc(int n, R* d, R* e, R* z, int ldz, R* work, int* iwork) {
  const int lwork = n * n + 4 * n + 1;
  const int liwork = 5 * n + 3;
  int info = 0;
  fortran::stedc<R>("I", &n, d, e, z, &ldz, work, &lwork, iwork, &liwork, &info, 1);
  return info;
}

}  // namespace lapack
}  // namespace qlapack
