// The Q of A = Q T Q^H, as ?SYTRD leaves it: a product of n - 1 reflectors below the subdiagonal of
// A, or above the superdiagonal.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// Forms Q in the place of its reflectors. TAU may lie in the workspace.
template <class T>
void FormReducedQ(Triangle triangle, int n, T* a, int lda, const T* tau, T* work, int lwork);

/// C := Q C, with C n x n.
template <class T>
void MultiplyByReducedQ(Triangle triangle, int n, const T* a, int lda, const T* tau, T* c, int ldc,
                        T* work, int lwork);

}  // namespace qlapack
