#include "lapack/lu/getri_graph.h"

#include <algorithm>

namespace qlapack {

GetriTaskDag::GetriTaskDag(int blocks, int window)
    : blocks_(blocks),
      window_(window),
      inverse_(blocks, window),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (2 * blocks + 1))) {}

std::optional<GetriTask> GetriTaskDag::Next() {
  return WaitForTask<GetriTask>([this] { return Look(); });
}

Found<GetriTask> GetriTaskDag::Look() {
  if (const auto tile = inverse_.Claim()) return GetriTask{GetriPhase::Inverse, *tile};
  if (const auto task = ClaimInWindow([this](int i, int j) { return ClaimNext(i, j); })) {
    return *task;
  }
  if (const auto task = ClaimInWindow([this](int i, int j) { return ClaimAside(i, j); })) {
    return *task;
  }
  return solvedColumns_.Load() == blocks_ ? Found<GetriTask>::Over() : Found<GetriTask>::Nothing();
}

template <class Claim>
std::optional<GetriTask> GetriTaskDag::ClaimInWindow(Claim claim) {
  const int last = Column(solvedColumns_.Load());
  for (int j = last; j > last - window_ && j >= 0; --j) {
    for (int i = 0; i < blocks_; ++i) {
      if (const auto task = claim(i, j)) return task;
    }
  }
  return std::nullopt;
}

std::optional<GetriTask> GetriTaskDag::ClaimNext(int i, int j) {
  const int k = step::Value(State(i, j));
  if (k < 0 || k > Column(j) || !IsReady({i, j, k})) return std::nullopt;
  if (!step::Claim(State(i, j), k)) return std::nullopt;
  return GetriTask{GetriPhase::Solve, {i, j, k}};
}

/// Only products can wait for their turn: the last step changes the whole tile.
std::optional<GetriTask> GetriTaskDag::ClaimAside(int i, int j) {
  int running = step::Value(State(i, j));
  if (running >= 0) return std::nullopt;
  const int k = step::Applied(running) + 1;
  if (k >= Column(j) || !IsReady({i, j, k})) return std::nullopt;
  if (!AtomicCmpxchg(&State(i, j), &running, ~k)) return std::nullopt;
  return GetriTask{GetriPhase::Solve, {i, j, k}, true};
}

/// Whether X(i,j), Y(i,c) and the copy of L(c,j) are there.
///
/// Where Y(i,c) is there, the first phase is over in the whole row i, so nothing else reads the
/// tile.
bool GetriTaskDag::IsReady(const TileTask& task) const {
  const auto [i, j, k] = task;
  const int column = Column(k);
  const bool makesCopy = k == 0 && i == column;
  if (!makesCopy && AtomicLoad(&StepsInTile(column, j)) == 0) return false;
  if (k == 0 && !inverse_.HasFinished(i, j)) return false;
  return column == j || HasSolved(i, column);
}

void GetriTaskDag::WaitForTurn(const TileTask& task) const {
  for (Idle idle; AtomicLoad(&StepsInTile(task.i, task.j)) != task.k;) idle();
}

void GetriTaskDag::Done(const GetriTask& task) {
  if (task.phase == GetriPhase::Inverse) return inverse_.Done(task.tile);
  const auto [i, j, k] = task.tile;
  AtomicStore(&StepsInTile(i, j), k + 1);
  // When a step aside has taken over the claim, the tile stays claimed until that one is done.
  int claim = ~k;
  AtomicCmpxchg(&State(i, j), &claim, k + 1);
  if (k == Column(j) && AtomicInc(&SolvedTiles(j)) == blocks_) solvedColumns_.Increment();
}

}  // namespace qlapack
