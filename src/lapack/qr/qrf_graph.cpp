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

/// The next panel and the block columns behind it come first: so panels are ready in time. Then
/// the block column comes that is furthest behind, for its panels to be out of use soon.
Found<QrfTask> QrfTaskDag::Look() {
  constexpr int kNear = 3;
  const int first = firstOpen_.Load();
  if (first == blockColumns_) return Found<QrfTask>::Over();
  QrfTask furthest = {panels_, 0};
  for (int j = first; j < blockColumns_; ++j) {
    const int k = step::Value(Column(j));
    if (step::Reached(k) == StepsOf(j)) {
      if (j == first) firstOpen_.Exchange(first, first + 1);
    } else if (const int steps = k < 0 ? 0 : ReadySteps(k, j)) {
      const QrfTask task = {k, j, steps};
      if (k == j || j < kNear || HasPanel(j - kNear)) {
        if (step::Claim(Column(j), k)) return task;
      } else if (k < furthest.k) {
        furthest = task;
      }
    }
  }
  const bool isFound = furthest.k < panels_ && step::Claim(Column(furthest.j), furthest.k);
  return isFound ? furthest : Found<QrfTask>::Nothing();
}

/// How many steps block column j can be given now, from step k on.
int QrfTaskDag::ReadySteps(int k, int j) const {
  if (k == j) return k < openPanels_.Load();
  const int most = std::min(mostSteps_, std::min(j, panels_) - k);
  int steps = 0;
  while (steps < most && HasPanel(k + steps)) ++steps;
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
