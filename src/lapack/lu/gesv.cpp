// ?GESV: solves a general system.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/lapack.h"
#include "lapack/lu/getrs.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

// Factors A in place as P L U through getrf, then overwrites B with the solution, so the factors
// and pivots stay in `a` and `ipiv` for further solves.
template <class T>
void Gesv(const int* n, const int* nrhs, T* a, const int* lda, int* ipiv, T* b, const int* ldb,
          int* info) {
  const bool isValid = CheckArguments<T>("GESV", info, {n, nrhs, a, lda, ipiv, b, ldb}, [&] {
    // The number is the 1-based position of the first bad argument: n = 5 with lda = 4 gives 4.
    // Even for n = 0, lda and ldb must be at least 1.
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *lda < std::max(1, *n) ? 4 : *ldb < std::max(1, *n) ? 7 : 0;
  });
  if (!isValid) return;
  const AloneIfShort scope(WorkOnSquare<T>(*n, 1.0 / 3, 2, *nrhs));
  const bool isLarge = ThreadsToSolve<T>(Op::None, *n, *nrhs) > 1;
  // The solve's thread count alone decides whether this region gets more than one thread.
  InOneRegion(isLarge ? MostThreadsToFactorAndSolve(*n, *nrhs) : 1, [&] {
    fortran::getrf<T>(n, n, a, lda, ipiv, info);
    // A positive INFO means a zero pivot in U, by which the solve would divide, so B keeps its
    // right-hand sides.
    if (*info == 0) SolveWithLu(Op::None, {a, *n, *n, *lda}, ipiv, View<T>{b, *n, *nrhs, *ldb});
  });
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                          \
  void letter##gesv_(const int* n, const int* nrhs, T* a, const int* lda, int* ipiv, T* b, \
                     const int* ldb, int* info) {                                          \
    qlapack::Gesv(n, nrhs, a, lda, ipiv, b, ldb, info);                                    \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
