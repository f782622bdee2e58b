// ?POTRI: the inverse of a positive definite matrix from its Cholesky factor. With U X = I, that of
// U^H U is X X^H. Threads do both by tiles, see tiles/inverse.cpp. A factor L is the same as U with
// U seen where L^H is.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "lapack/cholesky/compact.h"
#include "lapack/cholesky/potri_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "tiles/inverse.h"
#include "tiles/matrix.h"
#include "tiles/triangle.h"

namespace qlapack {
namespace {

template <class T>
void PotriAlone(const View<T>& u) {
  if (u.rows <= kInverseOrder<T>) return InvertCompact(u);
  InvertTriangle(Triangle::Lower, u.Adjoint());  // X^H U^H = I
  MultiplyByAdjoint(u);
  DropImaginaryParts(u.rows, u.data, u.ld);
}

template <class T>
void Potri(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRI", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (isValid) *info = FirstZeroOnDiagonal(*n, a, *lda);
  if (!isValid || *info != 0 || *n == 0) return;

  const AloneIfShort scope(WorkOnSquare<T>(*n, 1.0 / 3));
  const auto plan = PlanInverse<T>(*n, PotriTune<T>);
  const View<T> u = {a, *n, *n, *lda, TriangleOf(uplo) == Triangle::Lower};
  if (!plan) return PotriAlone(u);
  if (!InvertCholeskyByTiles(u, *plan)) fortran::potri_netlib<T>(uplo, n, a, lda, info, 1);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  void letter##potri_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potri(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
