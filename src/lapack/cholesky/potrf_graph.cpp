#include "lapack/cholesky/potrf_graph.h"

namespace qlapack {

PotrfTaskDag::PotrfTaskDag(int blocks)
    : blocks_(blocks), words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))) {}

std::optional<PotrfTask> PotrfTaskDag::Next() {
  return WaitForTask<PotrfTask>([this] { return Look(); });
}

Found<PotrfTask> PotrfTaskDag::Look() {
  const int first = firstOpenRow_.Load();
  if (first == blocks_ || stopped_.Load()) return Found<PotrfTask>::Over();
  for (int i = first; i < blocks_; ++i) {
    if (const auto task = ClaimInRow(i)) return *task;
  }
  return Found<PotrfTask>::Nothing();
}

std::optional<PotrfTask> PotrfTaskDag::ClaimInRow(int i) {
  bool isTaken = true;
  for (int j = i; j < blocks_; ++j) {
    const int k = step::Value(State(i, j));
    isTaken = isTaken && step::Reached(k) > i;
    if (k < 0 || k > i || !IsReady({i, j, k})) continue;
    if (step::Claim(State(i, j), k)) return PotrfTask{i, j, k};
  }
  if (isTaken) firstOpenRow_.Exchange(i, i + 1);
  return std::nullopt;
}

/// Whether the tiles that the task reads are there; its own tile has had all earlier steps.
bool PotrfTaskDag::IsReady(const PotrfTask& task) const {
  const auto [i, j, k] = task;
  if (k >= openSteps_.Load()) return false;
  if (k == i) return i == j || HasFinished(i, i, k);
  return HasFinished(k, i, k) && (i == j || HasFinished(k, j, k));
}

void PotrfTaskDag::Done(const PotrfTask& task) {
  if (stopped_.Load()) return;
  step::Finish(State(task.i, task.j), task.k);
  if (task.k < task.i && task.i < task.j) CountUpdate(task.k);
}

/// Opens one more step with the last off-diagonal update of step k. The last updates of two steps
/// end in order, since each tile gets its steps in order.
void PotrfTaskDag::CountUpdate(int k) {
  const std::int64_t tiles = blocks_ - 1 - k;
  if (AtomicInc(&UpdatesDone(k)) == tiles * (tiles - 1) / 2) openSteps_.Increment();
}

}  // namespace qlapack
