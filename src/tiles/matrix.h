// Column-major matrices: threaded copy, setting and row interchanges, and the test for singularity.
#pragma once

#include <cstdint>
#include <limits>

#include "frame/element.h"
#include "threads/threads.h"

namespace qlapack {

/// B := A on the upper triangle ("U"), the lower one ("L") or all of an m x n matrix (any other
/// letter); the diagonal belongs to both triangles.
template <class T>
void Lacpy(const char* uplo, const int* m, const int* n, const T* a, const int* lda, T* b,
           const int* ldb);

/// The same for callers that hold a thread budget already.
template <class T>
void LacpyWithThreads(const char* uplo, int m, int n, const T* a, int lda, T* b, int ldb,
                      int maxThreads, int policy);

/// Sets the off-diagonal elements of a triangle, or of all of A, to alpha and the diagonal to beta.
template <class T>
void Laset(const char* uplo, const int* m, const int* n, const T* alpha, const T* beta, T* a,
           const int* lda);
template <class T>
void LasetWithThreads(const char* uplo, int m, int n, T* a, int lda, int maxThreads, int policy,
                      T alpha, T beta);

/// Interchanges row i with row ipiv(i) for i = k1, ..., k2 (1-based) in all n columns; with a
/// negative incx in the opposite order, which undoes it.
template <class T>
void Laswp(const int* n, T* a, const int* lda, const int* k1, const int* k2, const int* ipiv,
           const int* incx);

/// Interchanges the rows in `rows`, counted from 0, with these partners, counted from 1, in order:
/// in `columns` columns from a, on the calling thread.
template <class T>
void InterchangeRows(Range rows, const int* partners, std::int64_t columns, T* a, std::int64_t lda);

/// The team for an m x n matrix to copy or set, and for row interchanges in n columns.
int ThreadsToFill(int m, int n, ThreadBudget budget);
int ThreadsToInterchange(int n, ThreadBudget budget);

/// The 1-based position of the first zero on the diagonal of a square matrix; 0 when there is none.
template <class T>
int FirstZeroOnDiagonal(int n, const T* a, std::int64_t lda) {
  for (int i = 0; i < n; ++i) {
    if (a[i + i * lda] == T(0)) return i + 1;
  }
  return 0;
}

/// Drops the imaginary parts that rounding leaves on the diagonal of a Hermitian matrix.
template <class T>
void DropImaginaryParts(int n, T* a, std::int64_t lda) {
  for (int i = 0; i < n; ++i) a[i + i * lda] = std::real(a[i + i * lda]);
}

/// Whether the reciprocal of an element on the diagonal may overflow.
template <class T>
bool HasTinyPivot(int n, const T* a, std::int64_t lda) {
  for (int i = 0; i < n; ++i) {
    if (Abs1(a[i + i * lda]) < std::numeric_limits<Real<T>>::min()) return true;
  }
  return false;
}

}  // namespace qlapack
