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
  int furthest = 0, leastSteps = panels_;
  for (int j = first; j < blockColumns_; ++j) {
    const int k = step::Value(Column(j));
    if (step::Reached(k) == StepsOf(j)) {
      if (j == first) firstOpen_.Exchange(first, first + 1);
    } else if (k >= 0 && IsReady(k, j)) {
      if (k == j || j < kNear || HasPanel(j - kNear)) {
        if (step::Claim(Column(j), k)) return QrfTask{k, j, ReadySteps(k, j)};
      } else if (k < leastSteps) {
        furthest = j;
        leastSteps = k;
      }
    }
  }
  // All threads that look see the same one. Who comes late takes the next that is as far behind.
  for (int j = furthest; leastSteps < panels_ && j < blockColumns_; ++j) {
    if (step::Value(Column(j)) == leastSteps && step::Claim(Column(j), leastSteps)) {
      return QrfTask{leastSteps, j, ReadySteps(leastSteps, j)};
    }
  }
  return Found<QrfTask>::Nothing();
}

bool QrfTaskDag::IsReady(int k, int j) const {
  return k == j ? k < openPanels_.Load() : HasPanel(k);
}

/// How many steps block column j can be given at once, from step k on, which is ready.
int QrfTaskDag::ReadySteps(int k, int j) const {
  const int most = std::min(mostSteps_, std::min(j, panels_) - k);
  int steps = 1;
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
