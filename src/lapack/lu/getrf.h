#pragma once

#include "lapack/lu/getrf2.h"
#include "lapack/lu/getrf_graph.h"
#include "threads/threads.h"

namespace qlapack {

struct GetrfPlan {
  ThreadBudget budget;  ///< of the call
  TeamPartition teams;
  int blockSize;     ///< up to 240, the depth up to which packed panels can be cut among a team
  bool packsPanels;  ///< once, for all the products that each is part of
};

/// Factors a matrix by block columns on several threads. It has to be wider than a block column.
/// Returns INFO.
template <class T>
int GetrfThreaded(const LuPanel<T>& matrix, const GetrfPlan& plan);

}  // namespace qlapack
