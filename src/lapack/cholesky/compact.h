// Cholesky factors and inverses of matrices that are small enough for a copy on the stack.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// The largest orders for which there is room.
template <class T>
constexpr int kFactorOrder = PerPrecision<T>(464, 336, 336, 240);
template <class T>
constexpr int kInverseOrder = PerPrecision<T>(272, 208, 208, 144);

/// Puts the Cholesky factor U of U^H U in the place of its upper triangle. Returns INFO as ?POTRF
/// does.
template <class T>
int FactorCompact(const View<T>& a);

/// Puts the upper triangle of the inverse of U^H U in the place of U.
template <class T>
void InvertCompact(const View<T>& u);

}  // namespace qlapack
