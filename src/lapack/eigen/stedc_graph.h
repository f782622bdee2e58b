// The order of work when the blocks of a tridiagonal matrix are solved and merged.
#pragma once

#include <cstdint>
#include <optional>

#include "threads/task_graph.h"

namespace qlapack {

/// On level 0, solves leaf `index`. On level l > 0, merges the blocks 2 index and 2 index + 1 of
/// the level below.
struct MergeTask {
  int level;
  int index;
  bool operator==(const MergeTask&) const = default;
};

/// Hands out the leaves and the lower merges of a tree, one task a thread. Whoever finishes the
/// second of two neighbours merges them at once: their vectors are still in the cache, and nobody
/// ever waits for a task.
class MergeTaskGrid {
 public:
  /// For a multiple of 2^levels leaves, which are merged `levels` times.
  MergeTaskGrid(int leaves, int levels)
      : leaves_(leaves), levels_(levels), finishedHalves_(AllocateZeroed<int>(leaves)) {}
  bool IsAllocated() const { return finishedHalves_ != nullptr; }

  /// Calls run(task) until no task is left for the calling thread. Those of others may still run.
  template <class Run>
  void Work(Run run) {
    while (std::optional<MergeTask> task = NextLeaf()) {
      for (; task; task = SetFree(*task)) run(*task);
    }
  }

 private:
  std::optional<MergeTask> NextLeaf() {
    const int leaf = handedOut_.Increment() - 1;
    return leaf < leaves_ ? std::optional(MergeTask{0, leaf}) : std::nullopt;
  }

  /// The merge that waited for this task alone. Its thread sees all that was written for it.
  std::optional<MergeTask> SetFree(const MergeTask& done) {
    const MergeTask merge = {done.level + 1, done.index / 2};
    if (merge.level > levels_ || AtomicInc(&FinishedHalves(merge)) < 2) return std::nullopt;
    return merge;
  }

  /// The words of a level stand before those of the level below, which are twice as many.
  int& FinishedHalves(const MergeTask& merge) const {
    return finishedHalves_[(leaves_ >> merge.level) + merge.index];
  }

  const int leaves_;
  const int levels_;
  const StepWords finishedHalves_;
  SharedCounter handedOut_;
};

}  // namespace qlapack
