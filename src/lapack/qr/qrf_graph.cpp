#include "lapack/qr/qrf_graph.h"

namespace qlapack {

QrfTaskDag::QrfTaskDag(int panels, int blockColumns)
    : panels_(panels),
      blockColumns_(blockColumns),
      words_(AllocateZeroed<int>(std::int64_t{blockColumns} + panels)),
      openPanels_{kWindow} {}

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
    } else if (k >= 0 && IsReady(k, j) && step::Claim(Column(j), k)) {
      return QrfTask{k, j};
    }
  }
  return Found<QrfTask>::Nothing();
}

bool QrfTaskDag::IsReady(int k, int j) const {
  return k == j ? k < openPanels_.Load() : step::Value(Column(k)) > k;
}

/// The last updates by two panels end in order, since each block column gets them in order.
void QrfTaskDag::Done(const QrfTask& task) {
  const auto [k, j] = task;
  step::Finish(Column(j), k);
  if (k < j && AtomicInc(&UpdatesDone(k)) == blockColumns_ - 1 - k) openPanels_.Increment();
}

}  // namespace qlapack
