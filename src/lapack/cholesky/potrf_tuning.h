#pragma once

#include "lapack/cholesky/potrf.h"

namespace qlapack {

/// Measured settings for a matrix of order n when so many threads are there.
template <class T>
PotrfPlan PotrfTune(int n, int threads);

}  // namespace qlapack
