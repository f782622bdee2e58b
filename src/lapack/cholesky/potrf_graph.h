// The order of work of the tiled Cholesky factorization.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Step k on the tile in block row i and block column j, i <= j, of the upper triangle.
///
///     i = j = k   factor the diagonal tile
///     i = k < j   solve the tile with that factor; it is now a panel of step k
///     k < i       subtract the product of the panels (k, i) and (k, j), and the same for the next
///                 steps: k, ..., k + steps - 1
struct PotrfTask {
  int i;
  int j;
  int k;
  int steps = 1;

  auto operator<=>(const PotrfTask&) const = default;
};

/// Hands out the tasks of one factorization to any number of threads, the first block rows first:
/// the others wait for them.
///
/// A tile gets its steps by threes, in one product: that is faster than three are. How many there
/// are in a task follows from i and k alone, so timing has no say in how sums are rounded.
class PotrfTaskDag {
 public:
  /// For blocks x blocks tiles. Check IsAllocated() before use.
  explicit PotrfTaskDag(int blocks);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<PotrfTask> Next();
  void Done(const PotrfTask& task);

  /// Says that the diagonal tile of this task has no factor. What doesn't depend on it is still
  /// done: so it doesn't depend on timing either what the other tiles hold in the end.
  void Fail(const PotrfTask& task) { end_.Store(task.k); }

 private:
  Found<PotrfTask> Look();
  std::optional<PotrfTask> ClaimInRow(int i);
  bool IsReady(const PotrfTask& task) const;
  bool WaitsForFailedStep(int i, int k) const;
  bool HasFinished(int i, int j, int k) const { return step::Value(State(i, j)) > k; }

  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }

  const int blocks_;
  const StepWords words_;  // the states of the tiles

  SharedCounter firstOpenRow_;  // each tile of the rows before it has its last task done or running
  SharedCounter end_;           // the steps that can be done
};

}  // namespace qlapack
