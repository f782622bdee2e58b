#pragma once

#include "frame/options.h"

namespace qlapack {

/// B := op(A)^-1 B, or B op(A)^-1 on the right side, for tiles, on the calling thread. B is m x n.
template <class T>
void TileTrsm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, const T* a,
              int lda, T* b, int ldb);

/// B := op(A)^-1 B for any order of A, on as many threads as suit it. B is n x nrhs.
template <class T>
void SolveTriangular(Triangle triangle, Op op, Diagonal diagonal, int n, int nrhs, const T* a,
                     int lda, T* b, int ldb);

/// So many threads.
template <class T>
int ThreadsToSolve(Op op, int n, int nrhs);

/// The most that any step can use where a matrix is factored and then solved with.
int MostThreadsToFactorAndSolve(int n, int nrhs);

}  // namespace qlapack
