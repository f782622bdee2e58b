#pragma once

#include <optional>

#include "lapack/eigen/stedc_merge.h"

namespace qlapack {

/// Finds the eigenvalues and vectors of a whole tridiagonal matrix with entries up to 1, in no
/// particular order, by up to `threads` threads. The matrix is in arrays.d and arrays.e; arrays.q
/// is the identity.
///
/// Returns nothing when memory is short: then the arrays are as they were. Else, whether all
/// eigenvalues were found.
template <class R>
std::optional<bool> SolveByMerging(const MergeArrays<R>& arrays, int threads);

}  // namespace qlapack
