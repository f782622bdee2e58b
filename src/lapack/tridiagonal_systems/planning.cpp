/*
 * Turns problem sizes into thread counts and shares of work, without touching any matrix. Columns
 * are dealt out evenly to the threads first; what remains is planned by rows, and joins the whole
 * columns again unless rows pay.
 */
#include "lapack/tridiagonal_systems/planning.h"

#include <algorithm>

#include "frame/tuning.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

RowPlan PlanRows(int n, int columns, int bytesPerRow) {
  constexpr std::int64_t kMostBytesOfChunk = 2 << 20;  // it is read twice, so it has to stay cached
  const int worth =
      ThreadsFor(std::int64_t{n} * columns, {kTooFewToShare, 102400, 1048576, 5242880});
  // For n = 10 this allows 10 / 4 = 2 threads; below 4 rows the clamp still gives 1.
  const int threads = std::clamp(n / (2 * RowPlan::kChunksAtOnce), 1, worth);  // two rows a chunk
  const std::int64_t bytes = std::int64_t{n} * bytesPerRow;
  const std::int64_t bytesOfRound = threads * kMostBytesOfChunk;
  return {threads, static_cast<int>((bytes + bytesOfRound - 1) / bytesOfRound)};
}

}  // namespace

int ThreadsFor(std::int64_t rows, const std::array<int, 4>& limits) {
  const UpTo<int> mostThreads[] = {
      {limits[0], 1}, {limits[1], 8}, {limits[2], 12}, {limits[3], 24}, {kAnySize, kEveryThread}};
  return std::min(SettingFor(mostThreads, rows), AskThreads());
}

int ThreadsForColumns(int n, int columns) {
  return IsSmall(n, columns) ? 1 : std::min(AskThreads(), columns);
}

ColumnPlan PlanColumns(int n, int nrhs, int bytesPerStep, int bytesPerElement) {
  // Many columns left over are as well taken whole.
  const auto areFewFor = [](int columns, int threads) { return columns <= 0.67 * threads; };
  const int left = nrhs % AskThreads();
  const RowPlan rows = PlanRows(n, left, bytesPerStep + left * bytesPerElement);
  // If 64 threads serve both ways, nrhs = 100 leaves 36, under 0.67 * 64 = 42.88, so 64 go whole
  // and 36 by rows.
  const int whole = rows.threads > 1 && areFewFor(left, rows.threads) ? nrhs - left : nrhs;
  return {ThreadsForColumns(n, whole), whole, rows};
}

}  // namespace qlapack
