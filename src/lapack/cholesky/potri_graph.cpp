#include "lapack/cholesky/potri_graph.h"

#include <algorithm>

namespace qlapack {

PotriTaskDag::PotriTaskDag(int blocks, int window)
    : blocks_(blocks),
      window_(window),
      inverse_(blocks, window),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))) {}

std::optional<PotriTask> PotriTaskDag::Next() {
  return WaitForTask<PotriTask>([this] { return Look(); });
}

Found<PotriTask> PotriTaskDag::Look() {
  if (const auto tile = inverse_.Claim()) return PotriTask{PotriPhase::Inverse, *tile};
  if (const auto tile = ClaimProduct()) return PotriTask{PotriPhase::Product, *tile};
  return servedColumns_.Load() == blocks_ ? Found<PotriTask>::Over() : Found<PotriTask>::Nothing();
}

std::optional<TileTask> PotriTaskDag::ClaimProduct() {
  const int end = std::min(servedColumns_.Load() + window_, blocks_);
  for (int j = 0; j < end; ++j) {
    for (int i = 0; i <= j; ++i) {
      const int k = step::Value(State(i, j));
      if (k < 0 || j + k >= end || !IsReady({i, j, k})) continue;
      if (step::Claim(State(i, j), k)) return TileTask{i, j, k};
    }
  }
  return std::nullopt;
}

bool PotriTaskDag::IsReady(const TileTask& task) const {
  const auto [i, j, k] = task;
  if (k > 0) return HasCopy(i, j + k) && HasCopy(j, j + k);
  return (i == j || HasCopy(j, j)) && inverse_.HasServed(i, j);
}

/// Counts before it finishes the step: so each tile counts for its columns in order, and the
/// columns are served in order.
void PotriTaskDag::Done(const PotriTask& task) {
  if (task.phase == PotriPhase::Inverse) return inverse_.Done(task.tile);
  const auto [i, j, k] = task.tile;
  const int column = j + k;
  const int tiles = (column + 1) * (column + 2) / 2;
  if (AtomicInc(&TilesServed(column)) == tiles) servedColumns_.Increment();
  step::Finish(State(i, j), k);
}

}  // namespace qlapack
