#pragma once

#include <cstdint>

#include "tiles/tile_tuning.h"

namespace qlapack {

/// The elements of workspace that GetriThreaded takes.
template <class T>
std::int64_t GetriWorkspace(int n, const TileTuning& plan);

/// Puts Y with Y L = U^-1 in the place of the factors L and U; U has no zero on its diagonal.
/// Returns false, with nothing done, when memory is short.
template <class T>
bool GetriThreaded(int n, T* a, int lda, T* work, const TileTuning& plan);

}  // namespace qlapack
