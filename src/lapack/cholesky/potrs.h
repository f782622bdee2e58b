// Solving with a Cholesky factor, for callers inside the library.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// B := A^-1 B with the factor that ?POTRF left in a triangle of A.
template <class T>
void SolveWithCholesky(Triangle triangle, const Operand<T>& factor, const View<T>& b);

// Arguments, checks and INFO of the others are those of the LAPACK routines of the same name.

/// Solves A X = B with the factor that ?POTRF left in A.
template <class T>
void Potrs(const char* uplo, const int* n, const int* nrhs, const T* a, const int* lda, T* b,
           const int* ldb, int* info);

/// Factors A, then solves A X = B.
template <class T>
void Posv(const char* uplo, const int* n, const int* nrhs, T* a, const int* lda, T* b,
          const int* ldb, int* info);

}  // namespace qlapack
