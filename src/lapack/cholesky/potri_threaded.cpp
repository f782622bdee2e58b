/*
 * Turns a Cholesky factor into the inverse of its matrix in place, tile by tile on several
 * threads. PotriThreaded sets up the tiles, a buffer for copies and the task graph; the workers
 * then take tasks from the graph and pass them to Inversion::Run. A tile is overwritten as it goes
 * from sum to solution to product, so tasks read other tiles only through StepCopies. Nothing here
 * takes a lock: that a copy is there when it is read, and isn't replaced too early, rests on the
 * order in which PotriTaskDag hands out the work.
 */
#include "lapack/cholesky/potri_threaded.h"

#include <algorithm>

#include "frame/blas.h"
#include "gemm/worker.h"
#include "lapack/cholesky/potri_graph.h"
#include "tiles/triangular_inverse.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// The copies that the steps in work need, packed for the matrix product. In step k, tile (i, j)
/// gets the product of X(i,k) and either U(k,j) or X(j,k)^H.
template <class T>
class StepCopies {
 public:
  // In elements: 10 blocks, nb = 96 and a window of 4 need 4 * 22 * 9216 = 811008.
  static std::int64_t Size(int blocks, int nb, int window) {
    return std::int64_t{window} * (2 * blocks + 2) * nb * nb;
  }

  StepCopies(int blocks, int nb, int window, T* room)
      : blocks_(blocks), window_(window), tile_(std::int64_t{nb} * nb), room_(room) {}

  T* Left(int i, int k) const { return At(k, i); }
  // Two kinds of right factor share these places without meeting: step k has U(k,j) for j > k and
  // X(j,k)^H for j <= k.
  T* Right(int k, int j) const { return At(k, blocks_ + j); }
  // These are not packed.
  T* Factor(int k) const { return At(k, 2 * blocks_); }
  T* Inverse(int k) const { return At(k, 2 * blocks_ + 1); }

 private:
  // Step k + window reuses the tiles of step k. With 4 blocks and a window of 3, Right(0, 1) and
  // Right(3, 1) are both tile 5, so a copy for step 3 must wait until every tile has had step 0.
  T* At(int k, std::int64_t place) const {
    return room_ + (k % window_ * (2 * std::int64_t{blocks_} + 2) + place) * tile_;
  }

  const int blocks_;
  const int window_;
  const std::int64_t tile_;
  T* const room_;
};

/// Adds a product to one triangle of a square matrix, or puts it there. The squares on the diagonal
/// are computed as a whole, and half of them is thrown away.
template <class T>
void MultiplyToTriangle(Triangle triangle, const GemmProduct<T>& product) {
  constexpr std::int64_t kSquare = 48;  // whole panels of every precision
  const bool isUpper = triangle == Triangle::Upper;
  const std::int64_t n = product.a.lines;
  for (std::int64_t begin = 0; begin < n; begin += kSquare) {
    const std::int64_t end = std::min(begin + kSquare, n);
    // The part above or below the square lies wholly inside the triangle, so it can go straight
    // into c.
    GemmTeamWorker(product, isUpper ? Range{0, begin} : Range{end, n}, {begin, end});

    T square[kSquare * kSquare];
    GemmProduct<T> onDiagonal = product;
    // Shifts the origin so that element (begin, begin) lands on square[0]: for begin = 48 its
    // index is 48 + 48 * 48 = 2352, which is 48 * 49.
    onDiagonal.c = square - begin * (kSquare + 1);
    onDiagonal.ldc = kSquare;
    onDiagonal.beta = T(0);
    GemmTeamWorker(onDiagonal, {begin, end}, {begin, end});
    for (std::int64_t j = begin; j < end; ++j) {
      for (std::int64_t i = isUpper ? begin : j; i < (isUpper ? j + 1 : end); ++i) {
        T& c = product.c[i + j * product.ldc];
        const T sum = square[i - begin + (j - begin) * kSquare];
        // Beta has to be 0 or 1, as any other value would count as 1 here. With 0 the old element
        // isn't read.
        c = product.beta == T(0) ? sum : c + sum;
      }
    }
  }
}

template <class T>
class Inversion {
 public:
  Inversion(const TriangleTiles<T>& tiles, const StepCopies<T>& copies)
      : tiles_(tiles), copies_(copies) {}

  void Run(const PotriTask& task) const {
    const auto [work, i, j, k, steps] = task;
    if (work == PotriWork::Solve) return i == j ? Invert(j) : Solve(i, j);
    // This has to precede the loop: the product of step k = i has beta 0 and overwrites U(i,j).
    if (work == PotriWork::Sum && k == i) KeepU(i, j);
    for (int step = k; step < k + steps; ++step) Multiply(work, i, j, step);
  }

 private:
  void Invert(int j) const {
    const int order = tiles_.Order(j);
    const char* const part = fortran::Letter(tiles_.triangle);
    T* const x = copies_.Inverse(j);
    // KeepX packs the whole square, so the half outside the triangle must hold zeros.
    std::fill_n(x, std::int64_t{tiles_.nb} * order, T(0));
    // Kept apart because the first product on tile (j, j) may overwrite U(j,j) before Solve has
    // used it for the other tiles of column j.
    CopyTile(part, order, order, tiles_.At(j, j), tiles_.lda, copies_.Factor(j), tiles_.nb);
    CopyTile(part, order, order, tiles_.At(j, j), tiles_.lda, x, tiles_.nb);
    InvertTile(tiles_.triangle, order, x, tiles_.nb);
    KeepX(j, j, x, tiles_.nb);
  }

  void Solve(int i, int j) const {
    TileTrsm(tiles_.Right(), tiles_.triangle, Op::None, Diagonal::NonUnit, tiles_.Rows(i, j),
             tiles_.Columns(i, j), copies_.Factor(j), tiles_.nb, tiles_.At(i, j), tiles_.lda);
    KeepX(i, j, tiles_.At(i, j), tiles_.lda);
  }

  // Where a lower triangle is seen transposed, the left factor is the product's second operand.

  void KeepU(int i, int j) const {
    GemmPackWrapper(tiles_.IsUpper() ? kPackedB : kPackedA, kNoTrans, tiles_.Rows(i, j),
                    tiles_.Columns(i, j), tiles_.At(i, j), tiles_.lda, copies_.Right(i, j));
  }

  // Step j needs X(i,j) in both roles: as the left factor for tiles of row i, and as the adjoint
  // on the right for tiles of column i.
  void KeepX(int i, int j, const T* x, int ldx) const {
    const int rows = tiles_.Rows(i, j);
    const int columns = tiles_.Columns(i, j);
    GemmPackWrapper(tiles_.IsUpper() ? kPackedA : kPackedB, kNoTrans, rows, columns, x, ldx,
                    copies_.Left(i, j));
    GemmPackWrapper(tiles_.IsUpper() ? kPackedB : kPackedA, kConjTrans, columns, rows, x, ldx,
                    copies_.Right(j, i));
  }

  void Multiply(PotriWork work, int i, int j, int k) const {
    const bool isSum = work == PotriWork::Sum;
    const bool isUpper = tiles_.IsUpper();
    const int depth = tiles_.Order(k);
    const T* const left = copies_.Left(i, k);
    const T* const right = copies_.Right(k, j);
    const int rows = tiles_.Rows(i, j);
    const int columns = tiles_.Columns(i, j);
    // The first step of a sum or product overwrites the tile, later ones add to it: tile (1, 3)
    // has beta 0 at k = 1, 1 at k = 2, and 0 again at k = 3, where its product begins. The
    // conjugation depends on the triangle because X(j,k)^H is operand b for an upper one and a for
    // a lower one.
    const GemmProduct<T> product = {
        .a = {OperandForm::Packed, rows, depth, isUpper ? left : right, rows},
        .b = {OperandForm::Packed, columns, depth, isUpper ? right : left, depth},
        .c = tiles_.At(i, j),
        .ldc = tiles_.lda,
        .alpha = T(isSum ? -1 : 1),
        .beta = T(k != (isSum ? i : j)),
        .conjugation = isSum     ? 0
                       : isUpper ? 2
                                 : 1};
    // Tiles on the diagonal have no sums, so what follows handles products X X^H only, which are
    // Hermitian.
    if (i < j) return GemmTeamWorker(product, {0, rows}, {0, columns});
    MultiplyToTriangle(tiles_.triangle, product);
    for (int c = 0; c < columns; ++c) {  // rounding may leave an imaginary part
      T& x = product.c[c * (product.ldc + 1)];
      x = std::real(x);
    }
  }

  const TriangleTiles<T>& tiles_;
  const StepCopies<T>& copies_;
};

}  // namespace

template <class T>
bool PotriThreaded(Triangle triangle, int n, T* a, int lda, const TileTuning& plan) {
  const TriangleTiles<T> tiles = {triangle, n, plan.tileOrder, a, lda};
  const int blocks = tiles.Blocks();
  const int window = std::min(plan.window, blocks);
  const Buffer<T> room = AllocateBuffer<T>(StepCopies<T>::Size(blocks, tiles.nb, window));
  PotriTaskDag graph(blocks, window);
  // Both allocations are checked before any task runs, so the caller still has the intact factor
  // after false.
  if (room == nullptr || !graph.IsAllocated()) return false;

  const StepCopies<T> copies(blocks, tiles.nb, window, room.get());
  const Inversion<T> inversion(tiles, copies);
  OnWorkers(plan.threads,
            [&](int, int) { WorkOn(graph, [&](const PotriTask& task) { inversion.Run(task); }); });
  return true;
}

#define QLAPACK_DEFINE(letter, T) \
  template bool PotriThreaded(Triangle, int, T*, int, const TileTuning&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
