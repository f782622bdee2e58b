#include "lapack/cholesky/potrf_tile.h"

#include <algorithm>

#include "frame/buffer.h"
#include "frame/collisions.h"
#include "lapack/cholesky/compact.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

/// Calls work(b) with the block b, or with a copy of it that goes back, if its columns collide.
template <class T, class Work>
void WithSpacedColumns(const View<T>& b, const Work& work) {
  const int columns = b.isAdjoint ? b.rows : b.columns;  // as stored
  const int ld = SpacedColumns<T>(b.isAdjoint ? b.columns : b.rows);
  const Buffer<T> room =
      DoColumnsCollide<T>(b.ld) ? AllocateBuffer<T>(std::int64_t{ld} * columns) : nullptr;
  if (!room) return work(b);
  const View<T> copy = {room.get(), b.rows, b.columns, ld, b.isAdjoint};
  Copy(b, copy);
  work(copy);
  Copy(copy, b);
}

}  // namespace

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
    WithSpacedColumns(a.Block(j, next, order, left), [&](const View<T>& panel) {
      Solve(Triangle::Lower, corner.Adjoint(), panel);
      MultiplyToTriangle(Triangle::Upper, T(-1), panel.Adjoint(), panel, T(1),
                         a.Block(next, next, left, left));
    });
  }
}

#define QLAPACK_DEFINE(letter, T) template int FactorTile(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
