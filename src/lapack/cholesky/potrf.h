#pragma once

#include "frame/options.h"

namespace qlapack {

struct PotrfPlan {
  int threads;    ///< a single one needs no tiles
  int tileOrder;  ///< the order of a tile
};

/// Factors a positive definite matrix in its own triangle, by tiles on several threads. Returns
/// INFO.
template <class T>
int PotrfThreaded(Triangle triangle, int n, T* a, int lda, const PotrfPlan& plan);

}  // namespace qlapack
