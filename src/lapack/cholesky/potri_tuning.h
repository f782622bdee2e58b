#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// The settings for the inverse of a matrix of order n. A single thread needs no tiles.
template <class T>
TileTuning PlanPotri(int n);

}  // namespace qlapack
