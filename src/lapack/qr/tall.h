// Factorizations of matrices much higher than wide: each thread has rows of its own.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// Returns false, with nothing done, when memory is short.
template <class T>
bool FactorByRows(const View<T>& a, bool isBackward, T* tau, int threads);

}  // namespace qlapack
