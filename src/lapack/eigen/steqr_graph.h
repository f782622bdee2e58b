// The order of work of ?STEQR with eigenvectors.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// The iteration on the tridiagonal matrix records its rotations in batches, one batch after the
/// other. Each stripe of rows of Z takes the batches in the same order.
struct SteqrTask {
  static constexpr int kIteration = -1;

  int stripe;  ///< that takes the batch, or kIteration to record it
  int batch;
};

/// Hands out these tasks to any number of threads, the recording first: everything waits for it.
/// While it goes on, the other threads apply what is there. At most `window` batches are kept:
/// batch k + window is recorded only after every stripe has had batch k.
class SteqrTaskDag {
 public:
  /// Check IsAllocated() before use.
  SteqrTaskDag(int stripes, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are done.
  std::optional<SteqrTask> Next();
  void Done(const SteqrTask& task);

  /// Says that the batch that the calling thread has just recorded is the last one.
  void EndWith(const SteqrTask& recording) { total_.Store(recording.batch + 1); }

 private:
  Found<SteqrTask> Look();

  int& Stripe(int i) const { return words_[i]; }
  int& TimesApplied(int batch) const { return words_[stripes_ + batch % window_]; }

  const int stripes_;
  const int window_;
  const StepWords words_;  // the batches that each stripe has had, then a counter for each one kept

  SharedCounter recorded_;  // a word of steps
  SharedCounter finished_;  // the batches that every stripe has had
  SharedCounter total_;     // 0 until the last batch is recorded
};

}  // namespace qlapack
