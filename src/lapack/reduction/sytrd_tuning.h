#pragma once

#include "lapack/reduction/sytrd.h"

namespace qlapack {

/// How up to `threads` threads reduce a matrix of order n.
template <class T>
SytrdPlan PlanSytrd(int n, int threads);

}  // namespace qlapack
