#pragma once

#include "frame/element.h"
#include "lapack/reduction/sytrd_2stage.h"

namespace qlapack {

/// Up to this order one stage is faster. Several threads have more cache for it, and to transform
/// vectors back takes two stages twice as long.
template <class T>
constexpr int LargestInOneStage(bool wantsVectors, int threads) {
  if (wantsVectors) return PerPrecision<T>(7999, 6999, 6999, 7999);
  return threads < 4 ? PerPrecision<T>(2000, 1500, 2000, 1500)
                     : PerPrecision<T>(2500, 2500, 2500, 2000);
}

/// How wide the band between the two stages is, for matrices of order n. It fixes the workspace
/// that callers are asked for.
template <class T>
int Sytrd2StageBand(bool wantsVectors, int n, int threads);

/// How to reduce a matrix of order n by way of a band of that width.
TwoStagePlan PlanTwoStages(int band, int n, int threads);

}  // namespace qlapack
