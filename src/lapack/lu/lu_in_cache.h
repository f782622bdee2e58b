// P L U of a matrix that the caches of one thread hold.
#pragma once

#include <optional>

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a matrix of any shape on the calling thread. Returns INFO; nothing, with nothing done,
/// when memory is short.
template <class T>
std::optional<int> FactorInCache(const LuPanel<T>& matrix);

}  // namespace qlapack
