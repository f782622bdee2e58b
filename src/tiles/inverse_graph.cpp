/*
 * Picks the next tile task for the threads that invert a matrix. A thread takes a task from Next
 * and has to report it to Done, or the tasks that depend on it never become ready. The word of a
 * tile counts its finished steps, and is negative while a thread holds the tile.
 */
#include "tiles/inverse_graph.h"

#include <algorithm>

namespace qlapack {

// Column `blocks` of the words holds the states of the copies, the one after it the counts of
// tiles served.
InversePhase::InversePhase(InverseWork work, int blocks, int window)
    : work_(work),
      blocks_(blocks),
      window_(window),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 2))) {}

Found<InverseTask> InversePhase::Look(int columns) {
  const int first = servedCopies_.Load();
  if (first == blocks_) return Found<InverseTask>::Over();
  const int end = std::min(first + window_, columns);
  for (int j = first; j < end; ++j) {
    int& state = StateOfCopy(j);
    if (step::Value(state) == 0 && step::Claim(state, 0)) return InverseTask{work_, j, j, j, 0};
  }
  for (int copy = first; copy < end; ++copy) {
    if (const auto task = ClaimWithCopy(copy)) return *task;
  }
  return Found<InverseTask>::Nothing();
}

std::optional<InverseTask> InversePhase::ClaimWithCopy(int copy) {
  if (step::Value(StateOfCopy(copy)) <= 0) return std::nullopt;
  // A product's copy serves all columns up to its own, the other copies just their own column.
  for (int j = IsProduct() ? 0 : copy; j <= copy; ++j) {
    for (int i = 0; i < RowsOf(j); ++i) {
      if (const auto task = Claim(i, j, copy)) return task;
    }
  }
  return std::nullopt;
}

std::optional<InverseTask> InversePhase::Claim(int i, int j, int copy) {
  const int had = step::Value(State(i, j));
  if (had < 0) return std::nullopt;
  const int k = FirstStep(i, j) + had;
  const int steps = ReadySteps(i, j, k, copy);
  // Fails if another thread has taken the tile since `had` was read, so k and steps still hold for
  // the winner.
  if (steps == 0 || !step::Claim(State(i, j), had)) return std::nullopt;
  return InverseTask{work_, i, j, k, steps};
}

/// How many steps from k on the tile can take with this copy.
int InversePhase::ReadySteps(int i, int j, int k, int copy) const {
  if (IsProduct()) return k == copy;
  // Tile (1, 4) of Invert starts at k = 1. With (1, 1) and (1, 2) finished but not (1, 3), it gets
  // 2 steps; later k = 3 gives steps 3 and 4. A finished tile has k = j + 1 and gets 0.
  int next = k;
  while (next < j && IsFinished(i, next)) ++next;
  return next - k + (next == j);
}

/// The last step that a tile takes with the copy of column c is step c. It counts for the copy
/// before it sets the tile free: so the copies are served in order.
void InversePhase::Done(const InverseTask& task) {
  const auto [work, i, j, k, steps] = task;
  if (task.IsCopy()) return step::Finish(StateOfCopy(j), 0);
  const int last = k + steps - 1;
  // Tiles of a product count at every step, others only at their final step j.
  if (last >= j && AtomicInc(&TilesServed(last)) == TilesWithCopy(last)) servedCopies_.Increment();
  step::Finish(State(i, j), last - FirstStep(i, j));
}

int InversePhase::FinishedLastRows() const {
  // The last tile of a row needs all others in it finished, so it stands for the row.
  int rows = 0;
  while (rows < blocks_ && IsFinished(blocks_ - 1 - rows, blocks_ - 1)) ++rows;
  return rows;
}

InverseTaskDag::InverseTaskDag(InverseWork second, int blocks, int window)
    : blocks_(blocks),
      first_(InverseWork::Invert, blocks, window),
      second_(second, blocks, window) {}

std::optional<InverseTask> InverseTaskDag::Next() {
  return WaitForTask<InverseTask>([this] { return Look(); });
}

Found<InverseTask> InverseTaskDag::Look() {
  const Found<InverseTask> found = first_.Look(blocks_);
  if (found.TaskIfAny()) return found;
  if (found.IsFinal()) return second_.Look(blocks_);
  // Multiply may copy only the columns whose rows Invert has finished; Solve waits.
  return second_.IsProduct() ? second_.Look(first_.FinishedLastRows()) : found;
}

void InverseTaskDag::Done(const InverseTask& task) {
  (task.work == InverseWork::Invert ? first_ : second_).Done(task);
}

}  // namespace qlapack
