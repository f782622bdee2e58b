#pragma once

#include "frame/options.h"

namespace qlapack {

struct PotrfPlan {
  int threads;    ///< a single one needs no tiles
  int tileOrder;  ///< the order of a tile
};

/// Factors a positive definite matrix in its own triangle, by tiles on several threads. Returns
/// INFO. A matrix that is packed comes and goes tile by tile, each while it is in the cache, and
/// `a` is room for it.
template <class T>
int PotrfThreaded(Triangle triangle, int n, T* a, int lda, const PotrfPlan& plan,
                  T* packed = nullptr);

/// The same for a packed matrix, on as many threads as suit it.
template <class T>
int PotrfPacked(Triangle triangle, int n, T* packed, T* a, int lda);

}  // namespace qlapack
