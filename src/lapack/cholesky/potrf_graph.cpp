#include "lapack/cholesky/potrf_graph.h"

#include <algorithm>

namespace qlapack {
namespace {

/// The steps that a tile of row i gets from step k on in one task.
int StepsOfTask(int i, int k) {
  constexpr int kGroup = 3;
  return k == i ? 1 : std::min(kGroup - k % kGroup, i - k);
}

}  // namespace

PotrfTaskDag::PotrfTaskDag(int blocks)
    : blocks_(blocks), words_(AllocateZeroed<int>(std::int64_t{blocks} * blocks)) {
  end_.Store(blocks);
}

std::optional<PotrfTask> PotrfTaskDag::Next() {
  return WaitForTask<PotrfTask>([this] { return Look(); });
}

Found<PotrfTask> PotrfTaskDag::Look() {
  const int first = firstOpenRow_.Load();
  if (first == blocks_) return Found<PotrfTask>::Over();
  for (int i = first; i < blocks_; ++i) {
    if (const auto task = ClaimInRow(i)) return *task;
  }
  return Found<PotrfTask>::Nothing();
}

std::optional<PotrfTask> PotrfTaskDag::ClaimInRow(int i) {
  bool isTaken = true;
  for (int j = i; j < blocks_; ++j) {
    const int k = step::Value(State(i, j));
    isTaken = isTaken && (step::Reached(k) > i || WaitsForFailedStep(i, k));
    if (k < 0 || k > i) continue;
    const PotrfTask task = {i, j, k, StepsOfTask(i, k)};
    if (IsReady(task) && step::Claim(State(i, j), k)) return task;
  }
  if (isTaken) firstOpenRow_.Exchange(i, i + 1);
  return std::nullopt;
}

/// Whether the tiles that the task reads are there. A column gets its panels from the top, so the
/// one of the last step tells.
bool PotrfTaskDag::IsReady(const PotrfTask& task) const {
  const auto [i, j, k, steps] = task;
  if (k == i) return i == j || HasFinished(i, i, k);
  const int last = k + steps - 1;
  return HasFinished(last, i, last) && (i == j || HasFinished(last, j, last));
}

/// Whether a tile of row i that has had k steps will get no more.
bool PotrfTaskDag::WaitsForFailedStep(int i, int k) const {
  return k >= 0 && k + StepsOfTask(i, k) > end_.Load();
}

void PotrfTaskDag::Done(const PotrfTask& task) {
  if (task.k == end_.Load()) return;  // it has failed
  step::Finish(State(task.i, task.j), task.k + task.steps - 1);
}

}  // namespace qlapack
