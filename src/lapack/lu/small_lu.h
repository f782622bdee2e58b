#pragma once

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// So many rows and columns are few: a column takes a few vectors.
template <class T>
inline constexpr int kSmallOrder = std::min(8 * kElements<T>, PerPrecision<T>(64, 40, 32, 32));

/// Factors a matrix of few rows and columns on the calling thread, with no room but the stack.
/// Returns INFO.
template <class T>
int FactorSmall(const LuPanel<T>& matrix);

}  // namespace qlapack
