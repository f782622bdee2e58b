// C := alpha op(A) op(B) + beta C by a team. C is m x n, and k is the inner dimension.
#pragma once

#include "frame/options.h"
#include "teams/team_kernel.h"

namespace qlapack {

/// Each member computes rows of its own.
template <class T>
void GemmSliceTeam(const Team& team, Op opA, Op opB, int m, int n, int k, T alpha, const T* a,
                   int lda, const T* b, int ldb, T beta, T* c, int ldc);

/// For a small C and a long k: each member multiplies a slice of the inner dimension, and after one
/// wait adds up the products in columns of its own. `room` takes min(members, k) blocks of n
/// columns, with ldRoom >= m.
template <class T>
void GemmSplitKTeam(TeamBarrierArea* barrier, const Team& team, Op opA, Op opB, int m, int n, int k,
                    T alpha, const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc,
                    T* room, int ldRoom);

// Where threads or memory are short, these two leave the product to the BLAS.

template <class T>
void GemmSliceThreaded(const char* transA, const char* transB, const int* m, const int* n,
                       const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                       const int* ldb, const T* beta, T* c, const int* ldc);
template <class T>
void GemmSplitKThreaded(const char* transA, const char* transB, const int* m, const int* n,
                        const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                        const int* ldb, const T* beta, T* c, const int* ldc);

}  // namespace qlapack
