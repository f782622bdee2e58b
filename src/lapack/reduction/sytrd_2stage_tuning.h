#pragma once

#include "lapack/reduction/sytrd_2stage.h"
#include "threads/threads.h"

namespace qlapack {

/// How wide the band between the two stages is, for matrices of order n. It fixes the workspace
/// that callers are asked for.
template <class T>
int Sytrd2StageBand(bool wantsVectors, int n, int threads);

/// How to reduce a matrix of order n by way of a band of that width.
TwoStagePlan PlanTwoStages(bool wantsVectors, int band, int n, ThreadBudget budget);

}  // namespace qlapack
