// The order of work of the QR factorization by block columns, and of its three relatives.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Some steps on block column j, from step k on.
///
///     k = j   factor panel k: block column k, which has been given all steps before
///     k < j   apply the reflectors of the panels k, k + 1, ...
struct QrfTask {
  int k;
  int j;
  int steps = 1;
};

/// Hands out the tasks of one factorization to any number of threads. The next panels are factored
/// early, and the block columns far behind them get several at once.
///
/// At most `window` panels are in use at once: panel k + window is handed out only after every
/// update by panel k is done. So whoever keeps copies of panels needs room for so many. A task has
/// half of them at most: while the last ones are applied, the next ones are made.
class QrfTaskDag {
 public:
  /// The first `panels` of the block columns are panels. Check IsAllocated() before use.
  QrfTaskDag(int panels, int blockColumns, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<QrfTask> Next();
  void Done(const QrfTask& task);

 private:
  Found<QrfTask> Look();
  bool IsReady(int k, int j) const;
  int ReadySteps(int k, int j) const;
  int StepsOf(int j) const { return j < panels_ ? j + 1 : panels_; }
  bool HasPanel(int k) const { return step::Value(Column(k)) > k; }

  int& Column(int j) const { return words_[j]; }
  int& UpdatesDone(int k) const { return words_[blockColumns_ + k]; }

  const int panels_;
  const int blockColumns_;
  const int mostSteps_;
  const StepWords words_;  // the steps of the block columns, then a counter for each panel

  SharedCounter firstOpen_;   ///< the block columns before it have their last step done or running
  SharedCounter openPanels_;  ///< later ones have to wait
};

}  // namespace qlapack
