// ?PPSV: solves a positive definite system whose matrix is packed.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/units.h"
#include "lapack/cholesky/packed.h"
#include "lapack/cholesky/potrs.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

// Works on a square copy of the packed triangle, then packs the factor back over ap.
template <class T>
void Ppsv(const char* uplo, const int* n, const int* nrhs, T* ap, T* b, const int* ldb, int* info) {
  const bool isValid = CheckArguments<T>("PPSV", info, {uplo, n, nrhs, ap, b, ldb}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *nrhs < 0 ? 3 : *ldb < std::max(1, *n) ? 6 : 0;
  });
  if (!isValid) return;

  const AloneIfShort scope(WorkOnSquare<T>(*n, 1.0 / 6, 2, *nrhs));
  const int ld = RoundUpToOdd(*n, 128 / sizeof(T));
  // The product is taken in 64 bits: from n = 46341 on, n * n no longer fits an int.
  WithRoom<T>(std::int64_t{ld} * *n, [&](T* full) {
    // Nothing has been unpacked or solved yet, so the reference routine finds ap and b as the
    // caller gave them. The last 1 is the length of uplo, which Fortran passes by value.
    if (full == nullptr) return fortran::ppsv_netlib<T>(uplo, n, nrhs, ap, b, ldb, info, 1);
    // One region spans all four steps, and may have several threads as soon as either copying or
    // solving pays for them.
    const bool isLarge = ThreadsToCopy(*n) > 1 || ThreadsToSolve<T>(Op::None, *n, *nrhs) > 1;
    InOneRegion(isLarge ? MostThreadsToFactorAndSolve(*n, *nrhs) : 1, [&] {
      const Triangle triangle = TriangleOf(uplo);
      Unpack(triangle, *n, ap, full, ld);
      *info = lapack::Potrf(triangle, *n, full, ld);
      if (*info == 0) SolveWithCholesky(triangle, {full, *n, *n, ld}, View<T>{b, *n, *nrhs, *ldb});
      // This runs after a failed factorization too: ap then gets what Potrf left, while b stays
      // unsolved.
      Pack(triangle, *n, full, ld, ap);
    });
  });
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                                  \
  void letter##ppsv_(const char* uplo, const int* n, const int* nrhs, T* ap, T* b, const int* ldb, \
                     int* info) {                                                                  \
    qlapack::Ppsv(uplo, n, nrhs, ap, b, ldb, info);                                                \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
