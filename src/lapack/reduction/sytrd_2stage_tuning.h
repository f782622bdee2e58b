#pragma once

#include "lapack/reduction/sytrd_2stage.h"

namespace qlapack {

/// Up to this order one stage is faster, with one thread and with eight.
inline constexpr int kLargestInOneStage = 1500;

/// How wide the band between the two stages is, for matrices of order n. It fixes the workspace
/// that callers are asked for.
template <class T>
int Sytrd2StageBand(bool wantsVectors, int n, int threads);

/// How to reduce a matrix of order n by way of a band of that width.
TwoStagePlan PlanTwoStages(int band, int n, int threads);

}  // namespace qlapack
