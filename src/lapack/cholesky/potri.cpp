// ?POTRI: the inverse of a positive definite matrix from its Cholesky factor: by tiles, or on the
// calling thread. A factor L is the same as U with U seen where L^H is.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "lapack/cholesky/potri_tile.h"
#include "lapack/cholesky/potri_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "tiles/inverse.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

template <class T>
void Potri(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRI", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (isValid) *info = FirstZeroOnDiagonal(*n, a, *lda);
  if (!isValid || *info != 0) return;

  const AloneIfShort scope(WorkOnSquare<T>(*n, 1.0 / 3));
  const TileTuning plan = PlanPotri<T>(*n);
  const View<T> u = {a, *n, *n, *lda, TriangleOf(uplo) == Triangle::Lower};
  const bool isDone =
      (plan.threads > 1 && InvertByTiles(MatrixKind::Hermitian, u, plan)) || InvertFactor(u);
  if (!isDone) fortran::potri_netlib<T>(uplo, n, a, lda, info, 1);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  void letter##potri_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potri(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
