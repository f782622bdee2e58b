#include "tiles/triangular_inverse.h"

#include <algorithm>
#include <functional>

#include "gemm/gemm.h"
#include "tiles/matrix.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// Keeps -U(j,j).
template <class T>
void KeepNegative(int j, const TriangleTiles<T>& u, const TileCopies<T>& copies) {
  for (std::int64_t column = 0; column < u.Order(j); ++column) {
    const T* const from = u.At(j, j) + column * u.lda;
    std::transform(from, from + column + 1, copies.Diagonal(j) + column * u.nb, std::negate<>());
  }
}

/// Tile (i, j) := U^-1 (i, j), or (i, j) U^-1 if U is on the right, for a diagonal tile U.
template <class T>
void Solve(Side side, const T* u, int ldu, int i, int j, const TriangleTiles<T>& tiles) {
  TileTrsm(side, Triangle::Upper, Op::None, Diagonal::NonUnit, tiles.nb, tiles.Order(j), u, ldu,
           tiles.At(i, j), tiles.lda);
}

/// Solves for the identity, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(Triangle triangle, int n, T* a, std::int64_t lda) {
  T inverse[kLeaf * kLeaf] = {};
  for (int j = 0; j < n; ++j) inverse[j + j * kLeaf] = T(1);
  TileTrsm(Side::Left, triangle, Op::None, Diagonal::NonUnit, n, n, a, lda, inverse, kLeaf);
  for (int j = 0; j < n; ++j) {
    const int begin = triangle == Triangle::Upper ? 0 : j;
    const int end = triangle == Triangle::Upper ? j + 1 : n;
    std::copy(inverse + begin + j * kLeaf, inverse + end + j * kLeaf, a + begin + j * lda);
  }
}

}  // namespace

template <class T>
void CopyTile(const char* part, int rows, int columns, const T* from, int ldFrom, T* to, int ldTo) {
  LacpyWithThreads(part, rows, columns, from, ldFrom, to, ldTo, 1, ThreadPolicyAll);
}

/// The link between the halves is solved for while their factors are there.
template <class T>
void InvertTile(Triangle triangle, int n, T* a, int lda) {
  constexpr int kLeaf = 16;
  if (n <= kLeaf) return InvertLeaf<kLeaf>(triangle, n, a, lda);
  const TriangleTiles<T> u = InHalves(triangle, n, a, lda);
  const int head = u.nb;
  const int rows = u.Rows(0, 1);
  const int columns = u.Columns(0, 1);

  T* const link = u.At(0, 1);
  for (std::int64_t j = 0; j < columns; ++j) {
    std::transform(link + j * lda, link + j * lda + rows, link + j * lda, std::negate<>());
  }
  TileTrsm(u.Left(), triangle, Op::None, Diagonal::NonUnit, rows, columns, a, lda, link, lda);
  TileTrsm(u.Right(), triangle, Op::None, Diagonal::NonUnit, rows, columns, u.At(1, 1), lda, link,
           lda);
  InvertTile(triangle, head, a, lda);
  InvertTile(triangle, n - head, u.At(1, 1), lda);
}

template <class T>
void RunInverseTask(const TileTask& task, const TriangleTiles<T>& tiles,
                    const TileCopies<T>& copies) {
  const auto [i, j, k] = task;
  const auto& [triangle, n, nb, a, lda] = tiles;
  if (i == j) {
    KeepNegative(j, tiles, copies);
  } else if (k == 0) {
    GemmPackWrapper(kPackedB, kNoTrans, nb, tiles.Order(j), tiles.At(i, j), lda, copies.At(i, j));
    Solve(Side::Left, tiles.At(i, i), lda, i, j, tiles);
  } else if (k < j - i) {
    GemmComputeWrapper(kPackedB, kNoTrans, kNoTrans, nb, tiles.Order(j), nb, tiles.At(i, i + k),
                       lda, copies.At(i + k, j), lda, tiles.At(i, j), lda, T(1), T(1));
  } else {
    Solve(Side::Right, copies.Diagonal(j), nb, i, j, tiles);
  }
}

#define QLAPACK_DEFINE(letter, T)                                        \
  template void CopyTile(const char*, int, int, const T*, int, T*, int); \
  template void InvertTile(Triangle, int, T*, int);                      \
  template void RunInverseTask(const TileTask&, const TriangleTiles<T>&, const TileCopies<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
