#pragma once

#include "lapack/qr/qrf_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// Factors a matrix by block columns:
///
///     for k = 0, 1, ...
///       Q(k) R(k,k) = A(k:,k)             the panel
///       A(k:,j) = Q(k)^H A(k:,j)          for j > k
///
/// QrfTaskDag hands these steps out to threads. Returns false, with nothing done, when memory is
/// short.
template <class T>
bool FactorByBlocks(const View<T>& a, bool isBackward, T* tau, const QrfPlan& plan);

}  // namespace qlapack
