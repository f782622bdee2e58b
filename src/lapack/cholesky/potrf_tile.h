#pragma once

#include "frame/options.h"

namespace qlapack {

/// The triangle of C -= A A^H, or of C -= A^H A with the adjoint as `op`: A then is k x n. For
/// tiles, on the calling thread.
template <class T>
void UpdateTriangle(Triangle triangle, Op op, int n, int k, const T* a, int lda, T* c, int ldc);

/// The Cholesky factor of a tile, on the calling thread. Returns INFO as ?POTRF does.
template <class T>
int PotrfTile(Triangle triangle, int n, T* a, int lda);

}  // namespace qlapack
