#pragma once

#include "frame/options.h"

namespace qlapack {

struct PotrfPlan {
  int threads;
  int tileOrder;
  bool packsPanels;  ///< once, for all the products that each is part of
};

/// Factors a positive definite matrix in its own triangle, by tiles on several threads. The tiles
/// have to be smaller than the matrix. Returns INFO.
template <class T>
int PotrfThreaded(Triangle triangle, int n, T* a, int lda, const PotrfPlan& plan);

}  // namespace qlapack
