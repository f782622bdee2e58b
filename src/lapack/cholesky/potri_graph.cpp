#include "lapack/cholesky/potri_graph.h"

#include <algorithm>

namespace qlapack {

PotriTaskDag::PotriTaskDag(int blocks, int window)
    : blocks_(blocks),
      window_(window),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))) {}

std::optional<PotriTask> PotriTaskDag::Next() {
  return WaitForTask<PotriTask>([this] { return Look(); });
}

Found<PotriTask> PotriTaskDag::Look() {
  int next = servedSteps_.Load();
  if (next == blocks_) return Found<PotriTask>::Over();
  while (next < blocks_ && HasCopyOfX(0, next)) ++next;
  if (const auto task = ClaimInColumns(next, blocks_)) return *task;
  if (const auto task = ClaimInColumns(0, next)) return *task;
  return Found<PotriTask>::Nothing();
}

std::optional<PotriTask> PotriTaskDag::ClaimInColumns(int begin, int end) {
  for (int j = begin; j < end; ++j) {
    for (int i = j; i >= 0; --i) {
      const int turn = step::Value(State(i, j));
      if (turn < 0 || turn > blocks_ - i) continue;
      PotriTask task = TaskAt(i, j, turn);
      task.steps = ReadySteps(task);
      if (task.steps > 0 && step::Claim(State(i, j), turn)) return task;
    }
  }
  return std::nullopt;
}

PotriTask PotriTaskDag::TaskAt(int i, int j, int turn) const {
  if (turn < j - i) return {PotriWork::Sum, i, j, i + turn};
  if (turn == j - i) return {PotriWork::Solve, i, j, j};
  return {PotriWork::Product, i, j, i + turn - 1};
}

/// How many steps the tile can take from task.k on.
int PotriTaskDag::ReadySteps(const PotriTask& task) const {
  const auto [work, i, j, k, steps] = task;
  const int open = std::min(servedSteps_.Load() + window_, blocks_);
  if (work == PotriWork::Solve) return k < open && (i == j || HasCopyOfX(j, j));
  const int end = work == PotriWork::Sum ? std::min(j, open) : open;
  int next = k;
  while (next < end && HasFactors(i, j, next)) ++next;
  return next - k;
}

/// Whether the copies that step k on tile (i, j) multiplies are there. That of U(i,j) is made by
/// the step itself.
bool PotriTaskDag::HasFactors(int i, int j, int k) const {
  if (!HasCopyOfX(i, k)) return false;
  return k < j ? k == i || HasCopyOfU(k, j) : HasCopyOfX(j, k);
}

/// Counts before it sets the tile free: so each tile counts for its steps in order, and the steps
/// are served in order.
void PotriTaskDag::Done(const PotriTask& task) {
  const auto [work, i, j, k, steps] = task;
  if (work != PotriWork::Solve) {
    for (int step = k; step < k + steps; ++step) CountStep(step);
  }
  step::Finish(State(i, j), Turns(i, j) + steps - 1);
}

void PotriTaskDag::CountStep(int k) {
  const int rows = k + 1;  // with blocks_, blocks_ - 1, ..., blocks_ - k tiles
  if (AtomicInc(&TilesServed(k)) == rows * blocks_ - rows * k / 2) servedSteps_.Increment();
}

}  // namespace qlapack
