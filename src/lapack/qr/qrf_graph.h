// The order of work of the QR factorization by block columns, and of its three relatives.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Step k on block column j.
///
///     k = j   factor panel k: block column k, which has been given all steps before
///     k < j   apply the reflectors of panel k
struct QrfTask {
  int k;
  int j;
};

/// Hands out the tasks of one factorization to any number of threads, from the left: the next panel
/// never waits long, and is factored while others still apply the one before.
///
/// At most kWindow panels are in use at once: panel k + kWindow is handed out only after every
/// update by panel k is done. So whoever keeps copies of panels needs room for so many.
class QrfTaskDag {
 public:
  static constexpr int kWindow = 3;

  /// The first `panels` of the block columns are panels. Check IsAllocated() before use.
  QrfTaskDag(int panels, int blockColumns);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<QrfTask> Next();
  void Done(const QrfTask& task);

 private:
  Found<QrfTask> Look();
  bool IsReady(int k, int j) const;
  int StepsOf(int j) const { return j < panels_ ? j + 1 : panels_; }

  int& Column(int j) const { return words_[j]; }
  int& UpdatesDone(int k) const { return words_[blockColumns_ + k]; }

  const int panels_;
  const int blockColumns_;
  const StepWords words_;  // the steps of the block columns, then a counter for each panel

  SharedCounter firstOpen_;   ///< the block columns before it have their last step done or running
  SharedCounter openPanels_;  ///< later ones have to wait
};

}  // namespace qlapack
