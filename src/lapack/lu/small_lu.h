// P L U of matrices of few rows and columns, on the calling thread, with no room but the stack.
#pragma once

#include "lapack/lu/lu_panel.h"
#include "lapack/lu/pivot.h"

namespace qlapack {

/// Factors a matrix by plain loops: with a few rows, they are done before vectors are filled.
/// Returns INFO.
template <class T>
int FactorLuByLoops(const LuPanel<T>& matrix);

/// So many rows and columns are few: a column takes a few vectors, each of whose lanes has a bit in
/// a word.
template <class T>
inline constexpr int kSmallOrder = std::min({8 * kElements<T>, kLaneBits<T> / kParts<T>,
                                             PerPrecision<T>(64, 40, 32, 32)});

/// Factors a matrix of up to that many rows and columns in registers. Returns INFO.
template <class T>
int FactorSmall(const LuPanel<T>& matrix);

}  // namespace qlapack
