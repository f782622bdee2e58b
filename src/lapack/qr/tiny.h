#pragma once

#include "tiles/view.h"

namespace qlapack {

/// Factors a matrix of at most kTinyRows rows, or of one column, where it is, by plain loops.
/// Returns false, with nothing done, if there are elements whose squares might overflow.
///
///     for i = 0, 1, ...
///       H(i)^H A(i:,i) = (R(i,i), 0)
///       A(i:,j) = H(i)^H A(i:,j)      for j > i
template <class T>
bool FactorTiny(const View<T>& a, bool isBackward, T* tau);

}  // namespace qlapack
