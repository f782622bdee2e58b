// LAPACK routines by value and by overload: helpers from whatever LAPACK the process has loaded,
// and this library's own exported routines. Both are reached by their standard symbols, so a
// program that brings its own definition gets it called.
#pragma once

#include "frame/fortran.h"
#include "frame/options.h"

namespace qlapack {
namespace fortran {

extern "C" void xerbla_(const char* name, const int* position, Length nameLength);

inline const char* Letter(const Op& op) { return reinterpret_cast<const char*>(&op); }
inline const char* Letter(const Side& side) { return reinterpret_cast<const char*>(&side); }
inline const char* Letter(const Triangle& part) { return reinterpret_cast<const char*>(&part); }
inline const char* Letter(const Diagonal& kind) { return reinterpret_cast<const char*>(&kind); }

// clang-format off
template <class T> using GetrfCall = void(const int*, const int*, T*, const int*, int*, int*);
template <class T> using PotrfCall = void(const char*, const int*, T*, const int*, int*, Length);
template <class T> using SteqrCall = void(const char*, const int*, Real<T>*, Real<T>*, T*, const int*, Real<T>*, int*, Length);
template <class T> using StedcCall = void(const char*, const int*, Real<T>*, Real<T>*, Real<T>*, const int*, Real<T>*, const int*, int*, const int*, int*, Length);
template <class T> using SytrdCall = void(const char*, const int*, T*, const int*, Real<T>*, Real<T>*, T*, T*, const int*, int*, Length);
template <class T> using OrgqrCall = void(const int*, const int*, const int*, T*, const int*, const T*, T*, const int*, int*);
template <class T> using OrmqrCall = void(const char*, const char*, const int*, const int*, const int*, const T*, const int*, const T*, T*, const int*, T*, const int*, int*, Length, Length);
// clang-format on

QLAPACK_FORTRAN_ALIKE(getrf, GetrfCall)
QLAPACK_FORTRAN_ALIKE(potrf, PotrfCall)
QLAPACK_FORTRAN_ALIKE(steqr, SteqrCall)
QLAPACK_FORTRAN(stedc, StedcCall, sstedc, dstedc, sstedc, dstedc)
QLAPACK_FORTRAN(sytrd, SytrdCall, ssytrd, dsytrd, chetrd, zhetrd)
QLAPACK_FORTRAN(orgqr, OrgqrCall, sorgqr, dorgqr, cungqr, zungqr)
QLAPACK_FORTRAN(orgql, OrgqrCall, sorgql, dorgql, cungql, zungql)
QLAPACK_FORTRAN(ormqr, OrmqrCall, sormqr, dormqr, cunmqr, zunmqr)
QLAPACK_FORTRAN(ormql, OrmqrCall, sormql, dormql, cunmql, zunmql)

}  // namespace fortran

namespace lapack {

/// The Cholesky factor of a positive definite matrix, by the exported routine. Returns INFO.
template <class T>
int Potrf(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

/// T = Q^H A Q of a Hermitian matrix, with d the diagonal of T and e what is beside it. A triangle
/// of `a` and tau keep Q.
template <class T>
void Sytrd(const char* uplo, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau, T* work,
           int lwork) {
  int info = 0;
  fortran::sytrd<T>(uplo, &n, a, &lda, d, e, tau, work, &lwork, &info, 1);
}

/// Forms the first n columns of the Q whose k reflectors ?GEQRF has left.
template <class T>
void Orgqr(int m, int n, int k, T* a, int lda, const T* tau, T* work, int lwork) {
  int info = 0;
  fortran::orgqr<T>(&m, &n, &k, a, &lda, tau, work, &lwork, &info);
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
