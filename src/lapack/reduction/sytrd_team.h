#pragma once

#include "lapack/reduction/sytrd.h"
#include "lapack/reduction/tridiagonal_form.h"

namespace qlapack {

/// Reduces a matrix by the threads of a plan; the last part is left to the calling one. Returns
/// false, with nothing done, when memory is short.
template <class T>
bool ReduceByTeam(const TridiagonalForm<T>& result, const SytrdPlan& plan);

}  // namespace qlapack
