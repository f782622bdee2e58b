#include "lapack/cholesky/potri_threaded.h"

#include "frame/blas.h"
#include "frame/trsm.h"
#include "gemm/gemm.h"
#include "lapack/cholesky/potri_graph.h"
#include "teams/triangular_inverse.h"

namespace qlapack {
namespace {

/// A product of triangular factors as SquareTile gives it, for small orders. Each element goes to
/// its place as soon as nothing else needs the factor's element there.
template <class T>
void SquareLeaf(Triangle triangle, int n, T* a, std::int64_t lda) {
  const bool isUpper = triangle == Triangle::Upper;
  const auto x = [&](int i, int j) -> T& { return isUpper ? a[i + j * lda] : a[j + i * lda]; };
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i <= j; ++i) {
      T sum = 0;
      for (int k = j; k < n; ++k) sum += x(i, k) * Conj(x(j, k));
      x(i, j) = sum;
    }
  }
}

/// X X^H of an upper triangular tile in its place, or X^H X of a lower one.
template <class T>
void SquareTile(Triangle triangle, int n, T* a, int lda) {
  constexpr int kLeaf = 16;
  if (n <= kLeaf) return SquareLeaf(triangle, n, a, lda);
  const TriangleTiles<T> x = InHalves(triangle, n, a, lda);
  const int head = x.nb;

  SquareTile(triangle, head, a, lda);
  blas::Herk(triangle, x.IsUpper() ? Op::None : kAdjoint<T>, head, n - head, Real<T>(1), x.At(0, 1),
             lda, Real<T>(1), a, lda);
  blas::Trmm(x.Right(), triangle, kAdjoint<T>, Diagonal::NonUnit, x.Rows(0, 1), x.Columns(0, 1),
             T(1), x.At(1, 1), lda, x.At(0, 1), lda);
  SquareTile(triangle, n - head, x.At(1, 1), lda);
}

/// The second phase: X X^H in the place of X = U^-1, of which the first one left U(j,j) on the
/// diagonal.
template <class T>
class Product {
 public:
  Product(const TriangleTiles<T>& x, const TileCopies<T>& copies) : x_(x), copies_(copies) {}

  void Run(const TileTask& task) const {
    const auto [i, j, k] = task;
    if (k == 0) KeepCopy(i, j);
    if (k == 0 && i == j) {
      InvertTile(x_.triangle, x_.Order(j), x_.At(j, j), x_.lda);
      SquareTile(x_.triangle, x_.Order(j), x_.At(j, j), x_.lda);
    } else if (k == 0) {
      TileTrsm(x_.Right(), x_.triangle, kAdjoint<T>, Diagonal::NonUnit, x_.Rows(i, j),
               x_.Columns(i, j), copies_.Diagonal(j), x_.nb, x_.At(i, j), x_.lda);
    } else if (i == j) {
      blas::Herk(x_.triangle, x_.IsUpper() ? Op::None : kAdjoint<T>, x_.nb, x_.Order(j + k),
                 Real<T>(1), copies_.At(j, j + k), x_.nb, Real<T>(1), x_.At(j, j), x_.lda);
    } else {
      AddProduct(i, j, j + k);
    }
  }

 private:
  void KeepCopy(int i, int j) const {
    CopyTile(i == j ? fortran::Letter(x_.triangle) : "A", x_.Rows(i, j), x_.Columns(i, j),
             x_.At(i, j), x_.lda, i == j ? copies_.Diagonal(j) : copies_.At(i, j), x_.nb);
  }

  /// Tile (i, j) += X(i,k) X(j,k)^H, or X(k,j)^H X(k,i).
  void AddProduct(int i, int j, int k) const {
    const int nb = x_.nb;
    if (x_.IsUpper()) {
      GemmComputeWrapper(kPackedNone, kNoTrans, kConjTrans, nb, nb, x_.Order(k), copies_.At(i, k),
                         nb, copies_.At(j, k), nb, x_.At(i, j), x_.lda, T(1), T(1));
    } else {
      GemmComputeWrapper(kPackedNone, kConjTrans, kNoTrans, nb, nb, x_.Order(k), copies_.At(j, k),
                         nb, copies_.At(i, k), nb, x_.At(i, j), x_.lda, T(1), T(1));
    }
  }

  const TriangleTiles<T>& x_;
  const TileCopies<T>& copies_;
};

}  // namespace

template <class T>
bool PotriThreaded(Triangle triangle, int n, T* a, int lda, const TileTuning& plan) {
  const auto& [threads, nb, window] = plan;
  const TriangleTiles<T> tiles = {triangle, n, nb, a, lda};
  const std::int64_t size = TileCopies<T>::Size(n, nb, window);
  const Buffer<T> room = AllocateBuffer<T>(2 * size);
  PotriTaskDag graph(tiles.Blocks(), window);
  if (room == nullptr || !graph.IsAllocated()) return false;

  const TileCopies<T> factor(n, nb, window, room.get());
  const TileCopies<T> inverse(n, nb, window, room.get() + size);
  const Product<T> product(tiles, inverse);
  WorkOn(graph, threads, [&](const PotriTask& task) {
    if (task.phase == PotriPhase::Inverse) {
      RunInverseTask(task.tile, tiles, factor);
    } else {
      product.Run(task.tile);
    }
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T) \
  template bool PotriThreaded(Triangle, int, T*, int, const TileTuning&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
