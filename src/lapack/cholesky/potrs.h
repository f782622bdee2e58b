// Solving with a Cholesky factor, for callers inside the library. Arguments and INFO are those of
// the LAPACK routines of the same name.
#pragma once

namespace qlapack {

/// Solves A X = B with the factor that ?POTRF left in A.
template <class T>
void Potrs(const char* uplo, const int* n, const int* nrhs, const T* a, const int* lda, T* b,
           const int* ldb, int* info);

/// Factors A, then solves A X = B.
template <class T>
void Posv(const char* uplo, const int* n, const int* nrhs, T* a, const int* lda, T* b,
          const int* ldb, int* info);

}  // namespace qlapack
