#pragma once

#include "lapack/reduction/sytrd.h"
#include "threads/threads.h"

namespace qlapack {

/// Up to this order one thread is about as fast as a team.
template <class T>
constexpr int kLargestAlone = PerPrecision<T>(750, 600, 390, 350);

/// How the threads of a call reduce a matrix of order n.
template <class T>
SytrdPlan PlanSytrd(int n, ThreadBudget budget);

}  // namespace qlapack
