/*
 * Solves A X = B by two triangular solves with a Cholesky factor, which the caller either passes
 * in or has computed here first. Both entry points share one argument check, then hand views of
 * the factor and of B to SolveWithCholesky, which overwrites B with X. That function doesn't test
 * the factor, so INFO must have been 0 before it is called.
 */
#include "lapack/cholesky/potrs.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/lapack.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

template <class T>
bool CheckSolver(const char* name, const char* uplo, const int* n, const int* nrhs, const T* a,
                 const int* lda, const T* b, const int* ldb, int* info) {
  // The first failed test wins: n = 5 with lda = 4 gives 5, whatever ldb is. Places 4 and 6 belong
  // to the pointers a and b.
  return CheckArguments<T>(name, info, {uplo, n, nrhs, a, lda, b, ldb}, [&] {
    return !IsOneOf(uplo, "UL")     ? 1
           : *n < 0                 ? 2
           : *nrhs < 0              ? 3
           : *lda < std::max(1, *n) ? 5
           : *ldb < std::max(1, *n) ? 7
                                    : 0;
  });
}

}  // namespace

template <class T>
void SolveWithCholesky(Triangle triangle, const Operand<T>& factor, const View<T>& b) {
  if (b.rows == 0 || b.columns == 0) return;
  // A = U^H U or L L^H: the lower factor comes first.
  const bool isUpper = triangle == Triangle::Upper;
  // For an upper factor, U^H Y = B comes before U X = Y. With U = 2 and B = 8 that gives 4, then
  // 2, which is 8 / 4.
  for (const Op op : {isUpper ? kAdjoint<T> : Op::None, isUpper ? Op::None : kAdjoint<T>}) {
    SolveTriangular(triangle, op, Diagonal::NonUnit, b.rows, b.columns, factor.data, factor.ld,
                    b.data, b.ld);
  }
}

template <class T>
void Potrs(const char* uplo, const int* n, const int* nrhs, const T* a, const int* lda, T* b,
           const int* ldb, int* info) {
  if (!CheckSolver("POTRS", uplo, n, nrhs, a, lda, b, ldb, info)) return;
  SolveWithCholesky(TriangleOf(uplo), {a, *n, *n, *lda}, View<T>{b, *n, *nrhs, *ldb});
}

template <class T>
void Posv(const char* uplo, const int* n, const int* nrhs, T* a, const int* lda, T* b,
          const int* ldb, int* info) {
  if (!CheckSolver("POSV", uplo, n, nrhs, a, lda, b, ldb, info)) return;
  *info = lapack::Potrf(TriangleOf(uplo), *n, a, *lda);
  // The triangle holds no complete factor then, so B is left unsolved.
  if (*info != 0) return;
  SolveWithCholesky(TriangleOf(uplo), {a, *n, *n, *lda}, View<T>{b, *n, *nrhs, *ldb});
}

#define QLAPACK_DEFINE(letter, T)                                                                \
  template void SolveWithCholesky(Triangle, const View<const T>&, const View<T>&);               \
  template void Potrs(const char*, const int*, const int*, const T*, const int*, T*, const int*, \
                      int*);                                                                     \
  template void Posv(const char*, const int*, const int*, T*, const int*, T*, const int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
