// The order of work of the tiled Cholesky factorization.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Step k on the tile in block row i and block column j, i <= j, of the upper triangle. (A lower
/// factorization works on the mirrored tile: block row j, block column i.)
///
///     i = j = k   factor the diagonal tile
///     i = k < j   solve the tile with that factor; it is now a panel of step k
///     k < i       subtract the product of the panels (k, i) and (k, j), and the same for as many
///                 of the next steps as have their panels: k, ..., k + steps - 1
struct PotrfTask {
  int i;
  int j;
  int k;
  int steps = 1;
};

/// Hands out the tasks of one factorization to any number of threads, the first block rows first:
/// the others wait for them. Tiles that nobody waits for yet collect steps meanwhile, and get them
/// in one product.
///
/// At most `window` steps are under way: a task of step k + window is handed out only after every
/// update of an off-diagonal tile by step k is done. So whoever keeps copies of panels for these
/// updates needs room for `window` steps. They are at least 2: the last steps have no such update.
class PotrfTaskDag {
 public:
  /// For blocks x blocks tiles. Check IsAllocated() before use.
  PotrfTaskDag(int blocks, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out, or
  /// after Stop.
  std::optional<PotrfTask> Next();
  void Done(const PotrfTask& task);

  /// Ends the work. Tasks that are running may come to their end, but set nothing free any more:
  /// what depends on the task that called Stop is never handed out.
  void Stop() { stopped_.Store(1); }

 private:
  Found<PotrfTask> Look();
  std::optional<PotrfTask> ClaimInRow(int i);
  bool IsReady(int i, int j, int k) const;
  int ReadySteps(int i, int j, int k) const;
  bool HasFinished(int i, int j, int k) const { return step::Value(State(i, j)) > k; }
  void CountUpdate(int k);

  int& State(int i, int j) const { return words_[std::int64_t{i} * blocks_ + j]; }
  int& UpdatesDone(int k) const { return words_[std::int64_t{blocks_} * blocks_ + k]; }

  const int blocks_;
  const StepWords words_;  // the states of the tiles, then a counter for each step

  SharedCounter firstOpenRow_;  // each tile of the rows before it has its last task done or running
  SharedCounter openSteps_;     // tasks of later steps have to wait
  SharedCounter stopped_;
};

}  // namespace qlapack
