#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// Measured settings for a matrix of order n when so many threads are there.
template <class T>
TileTuning PotriTune(int n, int threads);

}  // namespace qlapack
