#pragma once

#include "frame/options.h"

namespace qlapack {

/// B := op(A)^-1 B, or B op(A)^-1 on the right side, as blas::Trsm does it, for tiles: on the
/// calling thread, and faster up to orders of some hundreds.
template <class T>
void TileTrsm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, const T* a,
              int lda, T* b, int ldb);

}  // namespace qlapack
