// C := alpha A B^H + conj(alpha) B A^H + beta C in one triangle of a Hermitian matrix, tile by
// tile. A and B are n x k. Only the real part of beta counts.
//
// Small updates, those with a `trans` other than "N" and those that get no memory are left to the
// BLAS.
#pragma once

namespace qlapack {

/// Unlike the other kernels it opens a region itself, of up to so many threads. `roomForA` and
/// `roomForB` take n k elements each.
template <class T>
void Syr2kTeam(int threads, const char* uplo, const char* trans, int n, int k, T alpha, const T* a,
               int lda, const T* b, int ldb, T beta, T* c, int ldc, T* roomForA, T* roomForB);

template <class T>
void Syr2kThreaded(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha,
                   const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c,
                   const int* ldc);

}  // namespace qlapack
