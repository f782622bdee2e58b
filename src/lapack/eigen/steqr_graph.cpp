#include "lapack/eigen/steqr_graph.h"

namespace qlapack {

SteqrTaskDag::SteqrTaskDag(int stripes, int window)
    : stripes_(stripes),
      window_(window),
      words_(AllocateZeroed<int>(std::int64_t{stripes} + window)) {}

std::optional<SteqrTask> SteqrTaskDag::Next() {
  return WaitForTask<SteqrTask>([this] { return Look(); });
}

Found<SteqrTask> SteqrTaskDag::Look() {
  const int total = total_.Load();
  const int state = step::Value(recorded_.word);
  const int first = finished_.Load();
  if (total == 0 && state >= 0 && state < first + window_ && step::Claim(recorded_.word, state)) {
    return SteqrTask{SteqrTask::kIteration, state};
  }
  if (total > 0 && first == total) return Found<SteqrTask>::Over();
  const int recorded = total > 0 ? total : step::Applied(state);
  for (int k = first; k < recorded; ++k) {
    for (int i = 0; i < stripes_; ++i) {
      if (step::Value(Stripe(i)) == k && step::Claim(Stripe(i), k)) return SteqrTask{i, k};
    }
  }
  return Found<SteqrTask>::Nothing();
}

void SteqrTaskDag::Done(const SteqrTask& task) {
  if (task.stripe == SteqrTask::kIteration) {
    // After the last batch the word stays taken, so nobody goes on recording.
    if (total_.Load() == 0) step::Finish(recorded_.word, task.batch);
    return;
  }
  // Counted before the stripe can have the next batch: so the batches are finished in order, and
  // each counter is ready for the batch that comes into the same place.
  int& timesApplied = TimesApplied(task.batch);
  if (AtomicInc(&timesApplied) == stripes_) {
    AtomicStore(&timesApplied, 0);
    finished_.Increment();
  }
  step::Finish(Stripe(task.stripe), task.batch);
}

}  // namespace qlapack
