#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// Measured settings for the inverse of a matrix of order n.
template <class T>
TileTuning PotriTune(int n, int threads);

/// The settings for a call; none where the reference routine serves better.
template <class T>
std::optional<TileTuning> PlanPotri(int n);

}  // namespace qlapack
