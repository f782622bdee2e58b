#pragma once

#include "frame/options.h"

namespace qlapack {

/// The Cholesky factor of a positive definite matrix in its own triangle, by tiles of order
/// nb < n on several threads. Returns INFO.
template <class T>
int PotrfThreaded(Triangle triangle, int n, int nb, T* a, int lda, int threads);

}  // namespace qlapack
