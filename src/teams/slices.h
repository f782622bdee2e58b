// Products with a triangle, copies and transpositions, of which each member does lines of its own.
// Nobody waits, so the work is shared by as many threads as come.
#pragma once

#include "frame/options.h"
#include "teams/team_kernel.h"

namespace qlapack {

/// B := alpha op(A) B by columns, or alpha B op(A) by rows. B is m x n, A triangular.
template <class T>
void TrmmSliceTeam(const Team& team, Side side, Triangle triangle, Op op, Diagonal diagonal, int m,
                   int n, T alpha, const T* a, int lda, T* b, int ldb);
template <class T>
void TrmmSliceThreaded(const char* side, const char* uplo, const char* trans, const char* diag,
                       const int* m, const int* n, const T* alpha, const T* a, const int* lda, T* b,
                       const int* ldb);

/// Omatcopy, by columns of B. Matrices that are stored by rows are left to the leader.
template <class T>
void OmatcopySliceTeam(const Team& team, const char* ordering, const char* trans, int rows,
                       int cols, T alpha, const T* a, int lda, T* b, int ldb);
template <class T>
void OmatcopySliceThreaded(const char* ordering, const char* trans, const int* rows,
                           const int* cols, const T* alpha, const T* a, const int* lda, T* b,
                           const int* ldb);

/// A := A^H for a square matrix, on up to so many threads. Each takes n elements of `work`; if that
/// is shorter, the call brings its own. lwork = -1 only asks for the length, in work[0].
template <class T>
void TransposeInPlaceThreaded(int n, T* a, int lda, T* work, int lwork, int threads);

}  // namespace qlapack
