// The order of work when a matrix is inverted from its Cholesky factor.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// With X = U^-1, the inverse of U^H U is X X^H. One pass over the columns k of X makes both. Tile
/// (i, j), i <= j, goes through
///
///     Sum        U(i,j) turns into the sum of -X(i,k) U(k,j), k = i, ..., j - 1
///     Solve      that times U(j,j)^-1 is X(i,j); on the diagonal it is U(j,j)^-1 itself
///     Product    X(i,j) turns into the sum of X(i,k) X(j,k)^H from k = j on
///
/// The first step of a sum keeps a copy of U(i,j) as well, and Solve one of X(i,j): what other
/// tiles need are the copies.
enum class PotriWork { Sum, Solve, Product };

/// Steps k, ..., k + steps - 1 of the work on tile (i, j). Solve is one step, with k = j.
struct PotriTask {
  PotriWork work;
  int i;
  int j;
  int k;
  int steps = 1;
};

/// Hands out the tasks, those that lead to the next columns of X first. The other tiles collect
/// steps meanwhile.
///
/// Step k works with the copies of row k of U and column k of X. Those of step k + window are made
/// when every tile has had step k.
class PotriTaskDag {
 public:
  PotriTaskDag(int blocks, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<PotriTask> Next();
  void Done(const PotriTask& task);

 private:
  Found<PotriTask> Look();
  std::optional<PotriTask> ClaimInColumns(int begin, int end);
  PotriTask TaskAt(int i, int j, int turn) const;
  int ReadySteps(const PotriTask& task) const;
  bool HasFactors(int i, int j, int k) const;
  void CountStep(int k);

  /// How many steps of its work a tile has had, whether or not a further one is running.
  int Turns(int i, int j) const { return step::Applied(step::Value(State(i, j))); }
  bool HasCopyOfU(int i, int j) const { return Turns(i, j) > 0; }
  bool HasCopyOfX(int i, int j) const { return Turns(i, j) > j - i; }

  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }
  int& TilesServed(int k) const { return words_[std::int64_t{blocks_} * blocks_ + k]; }

  const int blocks_;
  const int window_;
  const StepWords words_;  // the states of the tiles, then a counter for each step

  SharedCounter servedSteps_;  // every tile has had these
};

}  // namespace qlapack
