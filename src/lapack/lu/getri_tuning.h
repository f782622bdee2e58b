#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// Measured settings for the inverse of a matrix of order n.
template <class T>
TileTuning GetriTune(int n, int threads);

}  // namespace qlapack
