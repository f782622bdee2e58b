// The order of work when a triangular matrix is replaced by its inverse, tile by tile.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Step k on the tile in block row i and block column j.
struct TileTask {
  int i;
  int j;
  int k;

  bool operator==(const TileTask&) const = default;
};

/// Hands out the tasks that put X = U^-1 in the place of U above the diagonal tiles. For i < j:
///
///     k = 0        U(i,i)^-1 U(i,j) in the place of U(i,j)
///     k < j - i    add X(i,i+k) U(i+k,j)
///     k = j - i    multiply by -U(j,j)^-1 from the right
///
/// Step 0 also keeps a copy of U(i,j), which the tiles above it in its column need. On the diagonal
/// that is all: U(j,j) stays until the row has served.
///
/// Only a window of neighbouring columns is in work at a time: column j + window is handed out when
/// column j is finished and its copies have served.
class TriangularInverseDag {
 public:
  TriangularInverseDag(int blocks, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// Claims the first ready task, if there is any.
  std::optional<TileTask> Claim();
  void Done(const TileTask& task);

  /// Whether X(i,j), or the copy of U(j,j), is there.
  bool HasFinished(int i, int j) const { return HasReached(i, j, j - i + 1); }

 private:
  bool IsReady(const TileTask& task) const;
  /// Whether a tile has had so many steps; a further one may be running.
  bool HasReached(int i, int j, int steps) const {
    return step::Applied(step::Value(State(i, j))) >= steps;
  }

  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }
  int& FinishedTiles(int j) const { return words_[std::int64_t{blocks_} * blocks_ + j]; }

  const int blocks_;
  const int window_;
  const StepWords words_;  // the states of the tiles, then a counter for each column

  SharedCounter finishedColumns_;
};

}  // namespace qlapack
