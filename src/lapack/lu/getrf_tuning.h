#pragma once

#include <cstdint>

#include "lapack/lu/getrf_graph.h"
#include "threads/threads.h"

namespace qlapack {

/// The ways to factor a matrix: getrf.cpp says what each is for.
enum class LuWay { Loops, InRegisters, InCache, InHalves, SquareFirst, ByBlocks };

struct GetrfPlan {
  LuWay way;
  LuTeamSizes teams = {1};   ///< the threads of the region; all but the first team may be idle
  int blockSize = 0;         ///< up to 240, the depth up to which packed panels can be cut
  bool packsPanels = false;  ///< once, for all the products that each is part of
};

/// So many times as high as wide, a matrix is factored best by a team with rows of their own.
constexpr bool IsTall(std::int64_t m, std::int64_t n) { return m > 999 && 8 * n <= m; }

/// How to factor an m x n matrix with all that the call may use.
template <class T>
GetrfPlan PlanGetrf(int m, int n, ThreadBudget budget);

/// How to factor it by block columns on so many threads.
template <class T>
GetrfPlan PlanByBlocks(int m, int n, int threads);

/// How many threads pay for a tall matrix that they factor together, column by column.
template <class T>
int TeamForTall(int rows, int columns, int threads);

}  // namespace qlapack
