/*
 * Copies tiles, and inverts triangular ones in their place by halves. The block off the diagonal
 * is solved for first, while both halves on the diagonal still hold A, and only then are these
 * inverted in turn. Small triangles are solved against the identity in a square on the stack.
 */
#include "tiles/triangular_inverse.h"

#include <algorithm>
#include <functional>

#include "tiles/matrix.h"
#include "tiles/trsm.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// Solves for the identity, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(Triangle triangle, int n, T* a, std::int64_t lda) {
  T inverse[kLeaf * kLeaf] = {};
  for (int j = 0; j < n; ++j) inverse[j + j * kLeaf] = T(1);
  TileTrsm(Side::Left, triangle, Op::None, Diagonal::NonUnit, n, n, a, lda, inverse, kLeaf);
  for (int j = 0; j < n; ++j) {
    const int begin = triangle == Triangle::Upper ? 0 : j;
    const int end = triangle == Triangle::Upper ? j + 1 : n;
    // Only the triangle goes back, so what stands across the diagonal in a stays as it was.
    std::copy(inverse + begin + j * kLeaf, inverse + end + j * kLeaf, a + begin + j * lda);
  }
}

template <class T>
void Negate(const View<T>& a) {
  if (a.isAdjoint) return Negate(a.Adjoint());
  for (std::int64_t j = 0; j < a.columns; ++j) {
    T* const column = a.data + j * a.ld;
    std::transform(column, column + a.rows, column, std::negate<>());
  }
}

}  // namespace

template <class T>
void CopyTile(const char* part, int rows, int columns, const T* from, int ldFrom, T* to, int ldTo) {
  LacpyWithThreads(part, rows, columns, from, ldFrom, to, ldTo, 1, ThreadPolicyAll);
}

/// In halves: the inverse of (U V; 0 W) is (U^-1 -U^-1 V W^-1; 0 W^-1).
template <class T>
void InvertTile(Triangle triangle, int n, T* a, int lda) {
  constexpr int kLeaf = 16;
  if (n <= kLeaf) return InvertLeaf<kLeaf>(triangle, n, a, lda);
  const int head = ShareInUnits(n, kLeaf, 2, 0).Count();
  const int tail = n - head;
  // A lower tile is seen as its adjoint, which is upper, so the same steps serve both.
  const View<T> whole = {a, n, n, lda, triangle == Triangle::Lower};
  const View<T> u = whole.Block(0, 0, head, head);
  const View<T> v = whole.Block(0, head, head, tail);
  const View<T> w = whole.Block(head, head, tail, tail);
  // The second solve is X W = V, written as W^H X^H = V^H. Both solves read U and W, so neither
  // may be inverted before them.
  Negate(v);
  Solve(Triangle::Upper, u, v);
  Solve(Triangle::Lower, w.Adjoint(), v.Adjoint());
  InvertTile(triangle, head, u.data, lda);
  InvertTile(triangle, tail, w.data, lda);
}

#define QLAPACK_DEFINE(letter, T)                                        \
  template void CopyTile(const char*, int, int, const T*, int, T*, int); \
  template void InvertTile(Triangle, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
