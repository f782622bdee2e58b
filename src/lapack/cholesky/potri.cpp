// ?POTRI: the inverse of a positive definite matrix from its Cholesky factor.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "lapack/cholesky/potri_threaded.h"
#include "lapack/cholesky/potri_tuning.h"
#include "qlapack.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

template <class T>
void Potri(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRI", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (!isValid || *n == 0) return;

  const auto plan = PlanTiles(*n, PotriTune<T>);
  if (plan) *info = FirstZeroOnDiagonal(*n, a, *lda);
  if (*info != 0) return;
  if (!plan || !PotriThreaded(TriangleOf(uplo), *n, a, *lda, *plan)) {
    fortran::potri_netlib<T>(uplo, n, a, lda, info, 1);
  }
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  void letter##potri_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potri(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
