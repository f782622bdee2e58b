#include "lapack/lu/triangular_inverse_graph.h"

#include <algorithm>

namespace qlapack {

TriangularInverseDag::TriangularInverseDag(int blocks, int window)
    : blocks_(blocks),
      window_(window),
      words_(AllocateZeroed<int>(std::int64_t{blocks} * (blocks + 1))) {}

std::optional<TileTask> TriangularInverseDag::Claim() {
  const int first = finishedColumns_.Load();
  const int end = std::min(first + window_, blocks_);
  for (int j = first; j < end; ++j) {
    for (int i = 0; i <= j; ++i) {
      const int k = step::Value(State(i, j));
      if (k < 0 || k > j - i || !IsReady({i, j, k})) continue;
      if (step::Claim(State(i, j), k)) return TileTask{i, j, k};
    }
  }
  return std::nullopt;
}

/// Whether X(i,i+k) and the copy of U(i+k,j) are there. U(i,i) is always.
///
/// The last step needs no X, but waits for the last one to its left: so the columns end in order,
/// and each copy has served when its place is used again.
bool TriangularInverseDag::IsReady(const TileTask& task) const {
  const auto [i, j, k] = task;
  return k == 0 || (HasReached(i + k, j, 1) && HasFinished(i, std::min(i + k, j - 1)));
}

void TriangularInverseDag::Done(const TileTask& task) {
  const auto [i, j, k] = task;
  step::Finish(State(i, j), k);
  if (k == j - i && AtomicInc(&FinishedTiles(j)) == j + 1) finishedColumns_.Increment();
}

}  // namespace qlapack
