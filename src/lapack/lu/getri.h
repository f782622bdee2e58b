#pragma once

#include "tiles/tile_tuning.h"

namespace qlapack {

/// Puts the inverse in the place of the factors P L U without zeros on the diagonal of U. Works in
/// the caller's workspace if it is large enough. Returns false, with nothing done, when memory is
/// short.
template <class T>
bool GetriThreaded(int n, T* a, int lda, const int* ipiv, T* work, int lwork,
                   const TileTuning& plan);

}  // namespace qlapack
