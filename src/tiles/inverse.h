// Inverses from factors, by tiles and on several threads. Both return false, with nothing done,
// when memory is short.
#pragma once

#include "tiles/tile_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// Puts the inverse of L U in the place of these factors. L has ones on its diagonal, which are not
/// stored. Works in `work` if its `count` elements are enough.
template <class T>
bool InvertLuByTiles(const View<T>& a, const TileTuning& plan, T* work = nullptr,
                     std::int64_t count = 0);

/// Puts the upper triangle of the inverse of U^H U in the place of U.
template <class T>
bool InvertCholeskyByTiles(const View<T>& u, const TileTuning& plan);

}  // namespace qlapack
