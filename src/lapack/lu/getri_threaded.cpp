/*
 * Runs the tasks that GetriTaskDag hands out on several threads, on tiles that lie in the matrix
 * itself. Inverse tasks turn U into X, and solve tasks put Y over X and L, so a tile of L is
 * copied to the workspace before Y covers it. A step changes its tile directly or, when an earlier
 * one may still be running there, forms its product in the thread's own part of the workspace and
 * adds it later. The workspace has to be sized by GetriWorkspace with the same plan.
 */
#include "lapack/lu/getri_threaded.h"

#include <omp.h>

#include "gemm/gemm.h"
#include "lapack/lu/getri_graph.h"
#include "tiles/matrix.h"
#include "tiles/triangular_inverse.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// The second phase: Y with Y L = X in the place of X and of L.
template <class T>
class Solution {
 public:
  Solution(const TriangleTiles<T>& tiles, const TileCopies<T>& copies)
      : tiles_(tiles), copies_(copies) {}

  /// Runs step k on tile (i, j). `column` is that of Y and the row of L that the step works with.
  void Run(const TileTask& task, int column) const {
    // With 3 blocks, tile (2,0) goes through columns 2, 1, 0: step 0 copies L(2,0) and puts
    // -Y(2,2) L(2,0) in its place, step 1 subtracts Y(2,1) L(1,0), and step 2 solves with L(0,0).
    // The copy has to come first, since step 0 itself already multiplies by it.
    const auto [i, j, k] = task;
    const bool isFirst = k == 0;
    if (isFirst && i >= j) KeepCopy(i, j);
    if (isFirst && i == j) {
      InvertTile(Triangle::Upper, tiles_.Order(j), tiles_.At(j, j), tiles_.lda);
      ClearBelowDiagonal(j);
    }
    if (column > j) {
      // Below the diagonal X is zero, but the tile still holds L: beta = 0 makes the first product
      // replace it. Elsewhere beta = 1 keeps X.
      const bool holdsL = isFirst && i > j;
      Multiply(i, j, column, T(!holdsL), tiles_.At(i, j), tiles_.lda);
    } else {
      TileTrsm(Side::Right, Triangle::Lower, Op::None, Diagonal::Unit, tiles_.Order(i),
               tiles_.Order(j), copies_.Diagonal(j), tiles_.nb, tiles_.At(i, j), tiles_.lda);
    }
  }

  /// C := beta C - Y(i,c) L(c,j) for c > j.
  void Multiply(int i, int j, int c, T beta, T* result, int ldResult) const {
    // As c > j, block column j is not the last one and has all nb columns; only tile c may be
    // smaller.
    GemmComputeWrapper(kPackedB, kNoTrans, kNoTrans, tiles_.Order(i), tiles_.nb, tiles_.Order(c),
                       tiles_.At(i, c), tiles_.lda, copies_.At(c, j), tiles_.lda, result, ldResult,
                       T(-1), beta);
  }

  /// Adds what a step computed aside.
  void Add(int i, int j, const T* part) const {
    T* const tile = tiles_.At(i, j);
    for (std::int64_t column = 0; column < tiles_.nb; ++column) {
      for (int row = 0; row < tiles_.Order(i); ++row) {
        tile[row + column * tiles_.lda] += part[row + column * tiles_.nb];
      }
    }
  }

 private:
  /// The first phase may still read U(j,j) from the same copy, so the diagonal stays out.
  void KeepCopy(int i, int j) const {
    if (i > j) {
      GemmPackWrapper(kPackedB, kNoTrans, tiles_.Order(i), tiles_.nb, tiles_.At(i, j), tiles_.lda,
                      copies_.At(i, j));
    } else {
      // The part strictly below the diagonal is a triangle of order one less, which starts one row
      // down. The solve takes the diagonal as ones, so it never reads what the copy has there.
      const int order = tiles_.Order(j) - 1;
      CopyTile("L", order, order, tiles_.At(j, j) + 1, tiles_.lda, copies_.Diagonal(j) + 1,
               tiles_.nb);
    }
  }

  void ClearBelowDiagonal(int j) const {
    const int order = tiles_.Order(j) - 1;
    LasetWithThreads("L", order, order, tiles_.At(j, j) + 1, tiles_.lda, 1, ThreadPolicyAll, T(0),
                     T(0));
  }

  const TriangleTiles<T>& tiles_;
  const TileCopies<T>& copies_;
};

}  // namespace

template <class T>
std::int64_t GetriWorkspace(int n, const TileTuning& plan) {
  const auto& [threads, nb, window] = plan;
  return TileCopies<T>::Size(n, nb, window) + std::int64_t{nb} * nb * threads;
}

template <class T>
bool GetriThreaded(int n, T* a, int lda, T* work, const TileTuning& plan) {
  const auto& [threads, nb, window] = plan;
  const TriangleTiles<T> tiles = {Triangle::Upper, n, nb, a, lda};
  GetriTaskDag graph(tiles.Blocks(), window);
  // This comes before any task has changed the matrix, so the caller can still go another way.
  if (!graph.IsAllocated()) return false;

  const TileCopies<T> copies(n, nb, window, work);
  const Solution<T> solution(tiles, copies);
  T* const partsAside = work + TileCopies<T>::Size(n, nb, window);
  const std::int64_t tile = std::int64_t{nb} * nb;
  WorkOn(graph, threads, [&](const GetriTask& task) {
    const auto [i, j, k] = task.tile;
    if (task.phase == GetriPhase::Inverse) {
      RunInverseTask(task.tile, tiles, copies);
    } else if (task.isAside) {
      // Multiplying before the wait lets both steps compute at once. With beta = 0 nothing left in
      // the part by an earlier task counts.
      T* const part = partsAside + omp_get_thread_num() * tile;
      solution.Multiply(i, j, graph.Column(k), T(0), part, tiles.nb);
      graph.WaitForTurn(task.tile);
      solution.Add(i, j, part);
    } else {
      solution.Run(task.tile, graph.Column(k));
    }
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T)                                  \
  template std::int64_t GetriWorkspace<T>(int, const TileTuning&); \
  template bool GetriThreaded(int, T*, int, T*, const TileTuning&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
