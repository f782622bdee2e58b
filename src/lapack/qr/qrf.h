#pragma once

#include "lapack/qr/qrf_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// Factors a matrix as ?GEQRF does, by block columns. Returns false, with nothing done, when memory
/// is short.
template <class T>
bool FactorQr(const View<T>& a, T* tau, const QrfPlan& plan);

}  // namespace qlapack
