/*
 * Provides the steps that replace a triangular matrix U by its inverse X, tile by tile, from X U =
 * I. A tile (i, j) off the diagonal is solved with U(i,i) from the left, gains the products X(i,k)
 * U(k,j) for the k between i and j, and is solved with -U(j,j) from the right. Later steps still
 * need factors that have been overwritten by then, so they read them from copies. Single tiles are
 * inverted by halves, down to small leaves. For a lower triangle the factors change sides.
 */
#include "teams/triangular_inverse.h"

#include <algorithm>
#include <functional>

#include "frame/lapack.h"
#include "frame/matrix.h"
#include "frame/trsm.h"
#include "gemm/gemm.h"

namespace qlapack {
namespace {

/// Keeps -U(j,j).
template <class T>
void KeepNegative(int j, const TriangleTiles<T>& u, const TileCopies<T>& copies) {
  const int order = u.Order(j);
  for (int column = 0; column < order; ++column) {
    const T* const from = u.At(j, j) + std::int64_t{column} * u.lda;
    T* const to = copies.Diagonal(j) + std::int64_t{column} * u.nb;
    // The other triangle of the copy isn't written, and the solve that uses the copy doesn't refer
    // to it. The columns lie nb apart, which that solve must be told as well.
    const int begin = u.IsUpper() ? 0 : column;
    const int end = u.IsUpper() ? column + 1 : order;
    std::transform(from + begin, from + end, to + begin, std::negate<>());
  }
}

template <class T>
void KeepPacked(int i, int j, const TriangleTiles<T>& u, const TileCopies<T>& copies) {
  // AddProduct uses the copy as the right factor for an upper triangle and as the left one for a
  // lower, and a packed matrix only fits the side it was packed for.
  GemmPackWrapper(u.IsUpper() ? kPackedB : kPackedA, kNoTrans, u.Rows(i, j), u.Columns(i, j),
                  u.At(i, j), u.lda, copies.At(i, j));
}

/// Tile (i, j) := U^-1 (i, j), or (i, j) U^-1 if U is on the right, for a diagonal tile U.
template <class T>
void Solve(Side side, const T* u, int ldu, int i, int j, const TriangleTiles<T>& tiles) {
  TileTrsm(side, tiles.triangle, Op::None, Diagonal::NonUnit, tiles.Rows(i, j), tiles.Columns(i, j),
           u, ldu, tiles.At(i, j), tiles.lda);
}

/// Tile (i, j) += X(i,k) U(k,j), with U(k,j) from its copy.
template <class T>
void AddProduct(int i, int j, int k, const TriangleTiles<T>& x, const TileCopies<T>& copies) {
  const int rows = x.Rows(i, j);
  const int columns = x.Columns(i, j);
  if (x.IsUpper()) {
    // The inner dimension is a full nb, because k lies strictly between i and j and so isn't the
    // last tile.
    GemmComputeWrapper(kPackedB, kNoTrans, kNoTrans, rows, columns, x.nb, x.At(i, k), x.lda,
                       copies.At(k, j), x.lda, x.At(i, j), x.lda, T(1), T(1));
  } else {
    GemmComputeWrapper(kPackedA, kNoTrans, kNoTrans, rows, columns, x.nb, copies.At(k, j), x.lda,
                       x.At(i, k), x.lda, x.At(i, j), x.lda, T(1), T(1));
  }
}

/// Solves for the identity, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(Triangle triangle, int n, T* a, std::int64_t lda) {
  // The solution needs room of its own, as the solve reads its factor from a. Only one triangle is
  // copied back, so whatever a holds beyond the diagonal stays.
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

  // With single numbers for the halves, 2 and 8 on the diagonal and a link of 4, the link becomes
  // -4, then -4 / 2 = -2, then -2 / 8 = -0.25.
  T* const link = u.At(0, 1);
  for (std::int64_t j = 0; j < columns; ++j) {
    std::transform(link + j * lda, link + j * lda + rows, link + j * lda, std::negate<>());
  }
  TileTrsm(u.Left(), triangle, Op::None, Diagonal::NonUnit, rows, columns, a, lda, link, lda);
  TileTrsm(u.Right(), triangle, Op::None, Diagonal::NonUnit, rows, columns, u.At(1, 1), lda, link,
           lda);
  // The halves come last: both solves above need them as they were, not inverted.
  InvertTile(triangle, head, a, lda);
  InvertTile(triangle, n - head, u.At(1, 1), lda);
}

template <class T>
void RunInverseTask(const TileTask& task, const TriangleTiles<T>& tiles,
                    const TileCopies<T>& copies) {
  // Tile (0, 2) takes three tasks: k = 0 copies and solves, k = 1 adds X(0,1) U(1,2), and k = 2
  // solves from the right. So k = 1 needs tile (0, 1) finished and tile (1, 2) copied.
  const auto [i, j, k] = task;
  if (i == j) {
    KeepNegative(j, tiles, copies);
  } else if (k == 0) {
    // The copy comes first, since the solve overwrites the tile. Tile (i, i) must still hold
    // U(i,i) here, not its inverse.
    KeepPacked(i, j, tiles, copies);
    Solve(tiles.Left(), tiles.At(i, i), tiles.lda, i, j, tiles);
  } else if (k < j - i) {
    AddProduct(i, j, i + k, tiles, copies);
  } else {
    // The sum so far equals -X(i,j) U(j,j), so solving with the negated copy also gives the right
    // sign.
    Solve(tiles.Right(), copies.Diagonal(j), tiles.nb, i, j, tiles);
  }
}

#define QLAPACK_DEFINE(letter, T)                                        \
  template void CopyTile(const char*, int, int, const T*, int, T*, int); \
  template void InvertTile(Triangle, int, T*, int);                      \
  template void RunInverseTask(const TileTask&, const TriangleTiles<T>&, const TileCopies<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
