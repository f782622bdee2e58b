#include "lapack/qr/qrf_graph.h"

namespace qlapack {

QrfTaskDag::QrfTaskDag(int panels, int blockColumns, int window)
    : panels_(panels),
      blockColumns_(blockColumns),
      mostSteps_(std::max(1, window / 2)),
      words_(AllocateZeroed<int>(std::int64_t{blockColumns} + panels)),
      openPanels_{window} {}

std::optional<QrfTask> QrfTaskDag::Next() {
  return WaitForTask<QrfTask>([this] { return Look(); });
}

Found<QrfTask> QrfTaskDag::Look() {
  const int first = firstOpen_.Load();
  if (first == blockColumns_) return Found<QrfTask>::Over();
  for (int j = first; j < blockColumns_; ++j) {
    const int k = step::Value(Column(j));
    if (step::Reached(k) == StepsOf(j)) {
      if (j == first) firstOpen_.Exchange(first, first + 1);
    } else if (const int steps = k < 0 ? 0 : ReadySteps(k, j)) {
      if (step::Claim(Column(j), k)) return QrfTask{k, j, steps};
    }
  }
  return Found<QrfTask>::Nothing();
}

/// How many steps block column j can be given now, from step k on.
int QrfTaskDag::ReadySteps(int k, int j) const {
  if (k == j) return k < openPanels_.Load();
  const int most = std::min(mostSteps_, std::min(j, panels_) - k);
  int steps = 0;
  while (steps < most && step::Value(Column(k + steps)) > k + steps) ++steps;
  return steps;
}

/// Each block column gets the panels in order, so they have served in that order, too.
void QrfTaskDag::Done(const QrfTask& task) {
  const auto [k, j, steps] = task;
  step::Finish(Column(j), k + steps - 1);
  if (k == j) return;
  for (int panel = k; panel < k + steps; ++panel) {
    if (AtomicInc(&UpdatesDone(panel)) == blockColumns_ - 1 - panel) openPanels_.Increment();
  }
}

}  // namespace qlapack
