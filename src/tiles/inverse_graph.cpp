#include "tiles/inverse_graph.h"

namespace qlapack {

InverseTaskDag::InverseTaskDag(int blocks, int window, bool isHermitian)
    : blocks_(blocks),
      window_(window),
      isHermitian_(isHermitian),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))) {}

std::optional<InverseTask> InverseTaskDag::Next() {
  return WaitForTask<InverseTask>([this] { return Look(); });
}

Found<InverseTask> InverseTaskDag::Look() {
  int next = servedSteps_.Load();
  if (next == blocks_) return Found<InverseTask>::Over();
  while (next < blocks_ && HasLeft(0, next) && HasRight(next, 0)) ++next;
  if (const auto task = ClaimInColumns(next, blocks_)) return *task;
  if (const auto task = ClaimInColumns(0, next)) return *task;
  return Found<InverseTask>::Nothing();
}

/// Looks at the tiles of these columns above the diagonal, and at those of the same rows below.
std::optional<InverseTask> InverseTaskDag::ClaimInColumns(int begin, int end) {
  for (int j = begin; j < end; ++j) {
    for (int i = j; i >= 0; --i) {
      if (const auto task = Claim(i, j)) return task;
      if (isHermitian_ || i == j) continue;
      if (const auto task = Claim(j, i)) return task;
    }
  }
  return std::nullopt;
}

std::optional<InverseTask> InverseTaskDag::Claim(int i, int j) {
  const auto [first, last] = std::minmax(i, j);
  const int turn = step::Value(State(i, j));
  if (turn < 0 || turn > blocks_ - first) return std::nullopt;
  const int k = first + turn;
  InverseTask task = k < last    ? InverseTask{InverseWork::Sum, i, j, k}
                     : k == last ? InverseTask{InverseWork::Solve, i, j, k}
                                 : InverseTask{InverseWork::Product, i, j, k - 1};
  task.steps = ReadySteps(task);
  if (task.steps == 0 || !step::Claim(State(i, j), turn)) return std::nullopt;
  return task;
}

/// How many steps the tile can take from task.k on.
int InverseTaskDag::ReadySteps(const InverseTask& task) const {
  const auto [work, i, j, k, steps] = task;
  const int open = std::min(servedSteps_.Load() + window_, blocks_);
  if (work == InverseWork::Solve) return k < open && (i == j || HasLeft(k, k));
  const int end = work == InverseWork::Sum ? std::min(std::max(i, j), open) : open;
  int next = k;
  while (next < end && HasFactors(i, j, next)) ++next;
  return next - k;
}

/// Whether the copies that step k on tile (i, j) multiplies are there. That of the tile itself is
/// made by the first step.
bool InverseTaskDag::HasFactors(int i, int j, int k) const {
  return (k == j || HasLeft(i, k)) && (k == i || HasRight(k, j));
}

/// Counts before it sets the tile free: so each tile counts for its steps in order, and the steps
/// are served in order.
void InverseTaskDag::Done(const InverseTask& task) {
  const auto [work, i, j, k, steps] = task;
  if (work != InverseWork::Solve) {
    for (int step = k; step < k + steps; ++step) CountStep(step);
  }
  step::Finish(State(i, j), Turns(i, j) + steps - 1);
}

/// Step k is for all tiles but those both below row k and right of column k.
void InverseTaskDag::CountStep(int k) {
  const int left = blocks_ - 1 - k;
  const int tiles = isHermitian_ ? (blocks_ * (blocks_ + 1) - left * (left + 1)) / 2
                                 : blocks_ * blocks_ - left * left;
  if (AtomicInc(&TilesServed(k)) == tiles) servedSteps_.Increment();
}

}  // namespace qlapack
