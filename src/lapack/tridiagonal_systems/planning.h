// How many threads a tridiagonal system is worth, and how they share it.
#pragma once

#include <array>
#include <cstdint>

namespace qlapack {

/// So many unknowns take as long as it takes to start threads.
constexpr int kTooFewToShare = 16384;

/// Whether one thread is to solve n equations for so many columns.
inline bool IsSmall(int n, int columns) { return std::int64_t{n} * columns <= kTooFewToShare; }

/// Threads for so many rows: 1, 8, 12 or 24 up to the limits given, else all that the call may use,
/// and never more than those. The limits are as measured on machines with 24 to 96 AArch64 cores.
int ThreadsFor(std::int64_t rows, const std::array<int, 4>& limits);

/// The limits of a recurrence.
constexpr int kFewSteps = 5120;  ///< too few to be shared
constexpr std::array<int, 4> kThreadsOfRecurrence = {kFewSteps, 10240, 51200, 1048576};

/// The most that pay in any step of a call for n equations and so many columns.
inline int MostThreads(int n, int columns) {
  return IsSmall(n, columns) ? 1 : ThreadsFor(std::int64_t{n} * columns, kThreadsOfRecurrence);
}

/// The threads that take whole columns of B.
int ThreadsForColumns(int n, int columns);

/// How the rows of a system are shared: each thread takes some neighbouring chunks in every round.
struct RowPlan {
  static constexpr int kChunksAtOnce = 2;

  int threads;
  int rounds;
};

/// How the columns of B are shared: the first `whole` ones by columns, the others by rows.
struct ColumnPlan {
  int threads;
  int whole;
  RowPlan rows;
};

/// For n steps that each read `bytesPerStep` of the factors and `bytesPerElement` of each column.
ColumnPlan PlanColumns(int n, int nrhs, int bytesPerStep, int bytesPerElement);

}  // namespace qlapack
