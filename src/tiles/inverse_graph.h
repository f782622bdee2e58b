// The order of work when a matrix is inverted from its factors.
#pragma once

#include <algorithm>
#include <utility>

#include "threads/task_graph.h"

namespace qlapack {

/// With X = -U^-1 and W = -L^-1, the inverse of L U is X W. One pass over the columns k of X and
/// the rows k of W makes all three. Tile (i, j), i < j, goes through
///
///     Sum        U(i,j) turns into the sum of X(i,k) U(k,j), k = i, ..., j - 1
///     Solve      that times -U(j,j)^-1 is X(i,j)
///     Product    X(i,j) turns into the sum of X(i,k) W(k,j) from k = j on
///
/// Below the diagonal L and W take the places of U and X. On it, Solve keeps copies of both
/// factors.
///
/// The first step of a sum keeps a copy of the factor in the tile as well, and Solve one of what it
/// finds: what other tiles need are the copies.
enum class InverseWork { Sum, Solve, Product };

/// Steps k, ..., k + steps - 1 of the work on tile (i, j). Solve is one step, with k = max(i, j).
struct InverseTask {
  InverseWork work;
  int i;
  int j;
  int k;
  int steps = 1;
};

/// Hands out the tasks, those that lead to the next columns of X first. The other tiles collect
/// steps meanwhile. Of a Hermitian matrix, where L = U^H and W = X^H, only the upper tiles are
/// there.
///
/// Step k works with the copies that column k of the matrix and row k have made. Those of step
/// k + window are made when every tile has had step k.
class InverseTaskDag {
 public:
  InverseTaskDag(int blocks, int window, bool isHermitian);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<InverseTask> Next();
  void Done(const InverseTask& task);

 private:
  Found<InverseTask> Look();
  std::optional<InverseTask> ClaimInColumns(int begin, int end);
  std::optional<InverseTask> Claim(int i, int j);
  int ReadySteps(const InverseTask& task) const;
  bool HasFactors(int i, int j, int k) const;
  void CountStep(int k);

  /// How many steps of its work a tile has had, whether or not a further one is running.
  int Turns(int i, int j) const { return step::Applied(step::Value(State(i, j))); }
  /// Whether the copy of X(i,k), or of L(i,k) below the diagonal, is there.
  bool HasLeft(int i, int k) const { return Turns(i, k) > std::max(k - i, 0); }
  /// Whether that of W(k,j), or of U(k,j), is there.
  bool HasRight(int k, int j) const { return Turns(k, j) > std::max(k - j, 0); }

  int& State(int i, int j) const {
    if (isHermitian_ && i > j) std::swap(i, j);
    return words_[std::int64_t{i} * blocks_ + j];
  }
  int& TilesServed(int k) const { return words_[std::int64_t{blocks_} * blocks_ + k]; }

  const int blocks_;
  const int window_;
  const bool isHermitian_;
  const StepWords words_;  // the states of the tiles, then a counter for each step

  SharedCounter servedSteps_;  // every tile has had these
};

}  // namespace qlapack
