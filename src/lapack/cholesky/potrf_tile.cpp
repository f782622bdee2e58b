#include "lapack/cholesky/potrf_tile.h"

#include <algorithm>

#include "lapack/cholesky/compact.h"
#include "threads/threads.h"

namespace qlapack {

template <class T>
int FactorTile(const View<T>& a) {
  // In blocks of about equal order. The first one is whatever the others leave: they end on whole
  // vectors, and are the ones that products go into.
  constexpr int kUnit = 16;
  static_assert(kFactorOrder<T> % kUnit == 0);
  const int blocks = (a.rows - 1) / kFactorOrder<T> + 1;
  const int most = ShareInUnits(a.rows, kUnit, blocks, 0).Count();
  for (int j = 0, order = a.rows - (blocks - 1) * most;; j += order, order = most) {
    const View<T> corner = a.Block(j, j, order, order);
    if (const int info = FactorCompact(corner)) return j + info;
    const int next = j + order;
    const int left = a.rows - next;
    if (left == 0) return 0;
    const View<T> panel = a.Block(j, next, order, left);
    Solve(Triangle::Lower, corner.Adjoint(), panel);
    MultiplyToTriangle(Triangle::Upper, T(-1), panel.Adjoint(), panel, T(1),
                       a.Block(next, next, left, left));
  }
}

#define QLAPACK_DEFINE(letter, T) template int FactorTile(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
