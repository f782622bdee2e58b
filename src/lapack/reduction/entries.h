// What is done to each entry of a matrix of order n, by all threads where that pays.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// The threads that pay when such a matrix is set, or its columns are moved.
inline int ThreadsToMove(int n, int threads) {
  constexpr int kSmallestMoved = 500;
  return n < kSmallestMoved ? 1 : threads;
}

/// C := A as both are stored. Whole columns are copied faster than Copy does it: without reading
/// what they overwrite.
template <class T>
void CopyMatrix(const Operand<T>& a, const View<T>& c);

/// The rows of A as it is stored, in the opposite order.
template <class T>
void ReverseRows(const View<T>& a);

// Of a Hermitian matrix, one triangle is stored.

/// The largest part of an entry; NaN if there is one.
template <class T>
Real<T> LargestEntry(Triangle triangle, int n, T* a, int lda);

/// A := factor A.
template <class T>
void ScaleTriangle(Triangle triangle, int n, T* a, int lda, Real<T> factor);

/// A := J A J for an upper triangle, where J reverses the order of rows or columns.
template <class T>
void ReverseUpperTriangle(int n, T* a, int lda);

}  // namespace qlapack
