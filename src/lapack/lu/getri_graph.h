// The order of work when a matrix is inverted from its LU factors.
#pragma once

#include "lapack/lu/triangular_inverse_graph.h"

namespace qlapack {

enum class GetriPhase { Inverse, Solve };

/// In the first phase, a task of TriangularInverseDag: it makes X = U^-1 of U. In the second one Y,
/// with Y L = X, takes the place of X and of L, beginning with the last column. In terms of
/// c = Column(k):
///
///     c > j    subtract Y(i,c) L(c,j)
///     c = j    multiply by L(j,j)^-1 from the right
///
/// Step 0 also keeps a copy of L(i,j), if there is one, and inverts U(j,j).
struct GetriTask {
  GetriPhase phase;
  TileTask tile;
  bool isAside = false;  ///< an earlier step on the tile may still be running
};

/// Hands out the tasks of both phases, with one window of columns for the copies of both.
///
/// In the second phase several threads may work on a tile: while one has step k - 1 on it, another
/// may claim step k. That one computes its product aside, and adds it to the tile when its turn has
/// come.
class GetriTaskDag {
 public:
  GetriTaskDag(int blocks, int window);
  bool IsAllocated() const { return inverse_.IsAllocated() && words_ != nullptr; }

  /// The column of Y and row of L that step k of the second phase works with.
  int Column(int k) const { return blocks_ - 1 - k; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<GetriTask> Next();
  /// Waits until all earlier steps are in the tile.
  void WaitForTurn(const TileTask& task) const;
  void Done(const GetriTask& task);

 private:
  Found<GetriTask> Look();
  template <class Claim>
  std::optional<GetriTask> ClaimInWindow(Claim claim);
  std::optional<GetriTask> ClaimNext(int i, int j);
  std::optional<GetriTask> ClaimAside(int i, int j);
  bool IsReady(const TileTask& task) const;
  bool HasSolved(int i, int j) const { return step::Value(State(i, j)) > Column(j); }

  /// The steps claimed and finished. A step that runs aside takes over the claim of the one before.
  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }
  /// The steps whose results are in the tile.
  int& StepsInTile(int i, int j) const { return (&State(i, j))[std::int64_t{blocks_} * blocks_]; }
  int& SolvedTiles(int j) const { return words_[2 * std::int64_t{blocks_} * blocks_ + j]; }

  const int blocks_;
  const int window_;
  TriangularInverseDag inverse_;
  const StepWords words_;

  SharedCounter solvedColumns_;
};

}  // namespace qlapack
