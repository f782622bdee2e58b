// ?TRTRS: solves a triangular system.

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "tiles/matrix.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

template <class T>
void Trtrs(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
           const T* a, const int* lda, T* b, const int* ldb, int* info) {
  const bool isValid =
      CheckArguments<T>("TRTRS", info, {uplo, trans, diag, n, nrhs, a, lda, b, ldb}, [&] {
        // The first failed test gives the argument's position; 6 and 8 are missing because a and
        // b, as pointers, have no value to test here.
        return !IsOneOf(uplo, "UL")     ? 1
               : !IsOneOf(trans, "NTC") ? 2
               : !IsOneOf(diag, "NU")   ? 3
               : *n < 0                 ? 4
               : *nrhs < 0              ? 5
               : *lda < std::max(1, *n) ? 7
               : *ldb < std::max(1, *n) ? 9
                                        : 0;
      });
  // Nothing is left to do for n = 0, but nrhs = 0 goes on, so a zero on the diagonal is reported
  // even without right-hand sides.
  if (!isValid || *n == 0) return;

  const Diagonal diagonal = IsOneOf(diag, "U") ? Diagonal::Unit : Diagonal::NonUnit;
  // The solve would divide by a zero, so the search comes first and B stays untouched if one is
  // found. A unit diagonal counts as ones, so it isn't searched.
  if (diagonal == Diagonal::NonUnit) *info = FirstZeroOnDiagonal(*n, a, *lda);
  // For a unit diagonal this reads the INFO that CheckArguments left.
  if (*info != 0) return;
  const AloneIfShort scope(WorkOnSquare<T>(*n, 0, 1, *nrhs));
  SolveTriangular(TriangleOf(uplo), OpOf(trans), diagonal, *n, *nrhs, a, *lda, b, *ldb);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                          \
  void letter##trtrs_(const char* uplo, const char* trans, const char* diag, const int* n, \
                      const int* nrhs, const T* a, const int* lda, T* b, const int* ldb,   \
                      int* info) {                                                         \
    qlapack::Trtrs(uplo, trans, diag, n, nrhs, a, lda, b, ldb, info);                      \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
