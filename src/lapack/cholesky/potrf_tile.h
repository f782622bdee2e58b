#pragma once

#include "frame/options.h"

namespace qlapack {

/// The Cholesky factor of a tile, on the calling thread. Returns INFO as ?POTRF does.
template <class T>
int PotrfTile(Triangle triangle, int n, T* a, int lda);

}  // namespace qlapack
