#pragma once

#include "frame/options.h"
#include "threads/team.h"

namespace qlapack {

/// C := alpha op(A) op(B) + beta C by a team: each member computes rows of its own. C is m x n.
///
/// There is no closing barrier: members that go on to read rows of others wait first.
template <class T>
void GemmSliceTeam(const Team& team, Op opA, Op opB, int m, int n, int k, T alpha, const T* a,
                   int lda, const T* b, int ldb, T beta, T* c, int ldc);

/// The same in a parallel region of its own, with the arguments of the BLAS routine.
template <class T>
void GemmSliceThreaded(const char* transA, const char* transB, const int* m, const int* n,
                       const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                       const int* ldb, const T* beta, T* c, const int* ldc);

}  // namespace qlapack
