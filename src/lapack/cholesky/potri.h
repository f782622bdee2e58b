#pragma once

#include "frame/options.h"
#include "tiles/tile_tuning.h"

namespace qlapack {

/// Puts the triangle of the inverse in the place of a Cholesky factor without zeros on its
/// diagonal. Returns false, with nothing done, when memory is short.
template <class T>
bool PotriThreaded(Triangle triangle, int n, T* a, int lda, const TileTuning& plan);

}  // namespace qlapack
