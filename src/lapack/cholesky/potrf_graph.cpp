#include "lapack/cholesky/potrf_graph.h"

namespace qlapack {

PotrfTaskDag::PotrfTaskDag(int blocks, int window)
    : blocks_(blocks),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))),
      openSteps_{window} {}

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
    if (k < 0 || k > i || !IsReady(i, j, k)) continue;
    if (step::Claim(State(i, j), k)) return PotrfTask{i, j, k, ReadySteps(i, j, k)};
  }
  if (isTaken) firstOpenRow_.Exchange(i, i + 1);
  return std::nullopt;
}

/// Whether the tiles that step k on tile (i, j) reads are there.
bool PotrfTaskDag::IsReady(int i, int j, int k) const {
  if (k >= openSteps_.Load()) return false;
  if (k == i) return i == j || HasFinished(i, i, k);
  return HasFinished(k, i, k) && (i == j || HasFinished(k, j, k));
}

/// How many steps the tile can take from step k on, which is ready.
int PotrfTaskDag::ReadySteps(int i, int j, int k) const {
  int next = k + 1;
  while (next < i && IsReady(i, j, next)) ++next;
  return next - k;
}

void PotrfTaskDag::Done(const PotrfTask& task) {
  if (stopped_.Load()) return;
  const int next = task.k + task.steps;
  step::Finish(State(task.i, task.j), next - 1);
  if (task.k == task.i || task.i == task.j) return;
  for (int k = task.k; k < next; ++k) CountUpdate(k);
}

/// Opens one more step with the last off-diagonal update of step k. The last updates of two steps
/// end in order, since each tile gets its steps in order.
void PotrfTaskDag::CountUpdate(int k) {
  const std::int64_t tiles = blocks_ - 1 - k;
  if (AtomicInc(&UpdatesDone(k)) == tiles * (tiles - 1) / 2) openSteps_.Increment();
}

}  // namespace qlapack
