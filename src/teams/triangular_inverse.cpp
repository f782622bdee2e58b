#include "teams/triangular_inverse.h"

#include "frame/lapack.h"
#include "frame/matrix.h"
#include "frame/trsm.h"
#include "gemm/gemm.h"

namespace qlapack {
namespace {

/// Keeps what the tiles above (i, j) need of it.
template <class T>
void KeepCopy(int i, int j, const TriangleTiles<T>& u, const TileCopies<T>& copies) {
  const int rows = u.Rows(i, j);
  const int columns = u.Columns(i, j);
  if (i == j) {
    CopyTile(fortran::Letter(u.triangle), rows, columns, u.At(j, j), u.lda, copies.Diagonal(j),
             u.nb);
  } else {
    GemmPackWrapper(u.IsUpper() ? kPackedB : kPackedA, kNoTrans, rows, columns, u.At(i, j), u.lda,
                    copies.At(i, j));
  }
}

/// Tile (i, j) -= X(i,k) U(k,j), with U(k,j) from its copy.
template <class T>
void SubtractProduct(int i, int j, int k, const TriangleTiles<T>& x, const TileCopies<T>& copies) {
  const int rows = x.Rows(i, j);
  const int columns = x.Columns(i, j);
  if (x.IsUpper()) {
    GemmComputeWrapper(kPackedB, kNoTrans, kNoTrans, rows, columns, x.nb, x.At(i, k), x.lda,
                       copies.At(k, j), x.lda, x.At(i, j), x.lda, T(-1), T(1));
  } else {
    GemmComputeWrapper(kPackedA, kNoTrans, kNoTrans, rows, columns, x.nb, copies.At(k, j), x.lda,
                       x.At(i, k), x.lda, x.At(i, j), x.lda, T(-1), T(1));
  }
}

}  // namespace

template <class T>
void CopyTile(const char* part, int rows, int columns, const T* from, int ldFrom, T* to, int ldTo) {
  LacpyWithThreads(part, rows, columns, from, ldFrom, to, ldTo, 1, ThreadPolicyAll);
}

template <class T>
void InvertTile(Triangle triangle, int n, T* a, int lda) {
  constexpr int kLeaf = 16;
  if (n <= kLeaf) return lapack::Trti2(triangle, Diagonal::NonUnit, n, a, lda);
  const int head = (n / 2 + kLeaf - 1) / kLeaf * kLeaf;
  const TriangleTiles<T> u = {triangle, n, head, a, lda};
  const int rows = u.Rows(0, 1);
  const int columns = u.Columns(0, 1);

  InvertTile(triangle, head, a, lda);
  blas::Trmm(u.Left(), triangle, Op::None, Diagonal::NonUnit, rows, columns, T(-1), a, lda,
             u.At(0, 1), lda);
  TileTrsm(u.Right(), triangle, Op::None, Diagonal::NonUnit, rows, columns, u.At(1, 1), lda,
           u.At(0, 1), lda);
  InvertTile(triangle, n - head, u.At(1, 1), lda);
}

template <class T>
void RunInverseTask(const TileTask& task, const TriangleTiles<T>& tiles,
                    const TileCopies<T>& copies) {
  const auto [i, j, k] = task;
  T* const tile = tiles.At(i, j);
  const int rows = tiles.Rows(i, j);
  const int columns = tiles.Columns(i, j);
  if (k == 0) KeepCopy(i, j, tiles, copies);
  if (i == j) {
    InvertTile(tiles.triangle, rows, tile, tiles.lda);
  } else if (k == 0) {
    blas::Trmm(tiles.Left(), tiles.triangle, Op::None, Diagonal::NonUnit, rows, columns, T(-1),
               tiles.At(i, i), tiles.lda, tile, tiles.lda);
  } else if (k < j - i) {
    SubtractProduct(i, j, i + k, tiles, copies);
  } else {
    TileTrsm(tiles.Right(), tiles.triangle, Op::None, Diagonal::NonUnit, rows, columns,
             copies.Diagonal(j), tiles.nb, tile, tiles.lda);
  }
}

#define QLAPACK_DEFINE(letter, T)                                        \
  template void CopyTile(const char*, int, int, const T*, int, T*, int); \
  template void InvertTile(Triangle, int, T*, int);                      \
  template void RunInverseTask(const TileTask&, const TriangleTiles<T>&, const TileCopies<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
