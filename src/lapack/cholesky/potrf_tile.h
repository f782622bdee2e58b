#pragma once

#include "tiles/view.h"

namespace qlapack {

/// Puts the Cholesky factor U of a tile U^H U in the place of its upper triangle, on the calling
/// thread. Returns INFO as ?POTRF does.
template <class T>
int FactorTile(const View<T>& a);

}  // namespace qlapack
