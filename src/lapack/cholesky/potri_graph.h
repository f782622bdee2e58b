// The order of work when a matrix is inverted from its Cholesky factor.
#pragma once

#include "teams/triangular_inverse_graph.h"

namespace qlapack {

enum class PotriPhase { Inverse, Product };

/// In the first phase, a task of TriangularInverseDag: it makes X = U^-1 of U. In the second one,
/// X X^H takes the place of X:
///
///     k = 0    X(i,j) U(j,j)^-H, or the triangle of U(j,j)^-1 U(j,j)^-H if i = j
///     k > 0    add X(i,j+k) X(j,j+k)^H
///
/// Step 0 also keeps a copy of what was in the tile, for the other tiles that need it.
struct PotriTask {
  PotriPhase phase;
  TileTask tile;
};

/// Hands out the tasks of both phases. The second one begins wherever the first has read a tile for
/// the last time. It keeps copies of a window of columns as well: those of column j + window are
/// made when every tile has had its step with column j.
class PotriTaskDag {
 public:
  PotriTaskDag(int blocks, int window);
  bool IsAllocated() const { return inverse_.IsAllocated() && words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<PotriTask> Next();
  void Done(const PotriTask& task);

 private:
  Found<PotriTask> Look();
  std::optional<TileTask> ClaimProduct();
  bool IsReady(const TileTask& task) const;
  bool HasCopy(int i, int j) const { return step::Applied(step::Value(State(i, j))) > 0; }

  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }
  int& TilesServed(int j) const { return words_[std::int64_t{blocks_} * blocks_ + j]; }

  const int blocks_;
  const int window_;
  TriangularInverseDag inverse_;
  const StepWords words_;  // the states of the tiles, then a counter for each column

  SharedCounter servedColumns_;  // every tile has had its step with these columns
};

}  // namespace qlapack
