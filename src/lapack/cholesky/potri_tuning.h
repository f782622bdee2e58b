#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// Measured settings for the inverse of a matrix of order n.
template <class T>
TileTuning PotriTune(int n, int threads);

/// The settings for a call. A single thread needs no tiles.
template <class T>
TileTuning PlanPotri(int n);

}  // namespace qlapack
