#pragma once

#include "tiles/tile_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// What kind of matrix is inverted, and so which factors it has.
enum class MatrixKind {
  General,   ///< L U, both in the matrix; L has ones on its diagonal, which are not stored
  Hermitian  ///< U^H U; only the upper triangle is read and written
};

/// Puts the inverse of the product in the place of the factors. Works in `work` if its `count`
/// elements are enough. Returns false, with nothing done, when memory is short.
template <class T>
bool InvertByTiles(MatrixKind kind, const View<T>& a, const TileTuning& plan, T* work = nullptr,
                   std::int64_t count = 0);

/// The inverse of an upper triangular tile, in its place.
template <class T>
void InvertUpper(const View<T>& u);

}  // namespace qlapack
