// y := alpha A x + beta y by a team, for a Hermitian matrix that is stored in one triangle. The
// increments are positive.
#pragma once

#include "frame/options.h"
#include "teams/team_kernel.h"

namespace qlapack {

/// Each member adds up what its columns of the triangle give, and after one wait what all have
/// found for its rows. `room` takes a column for each member, with ldRoom >= n.
template <class T>
void SymvTeam(TeamBarrierArea* barrier, const Team& team, Triangle triangle, int n, T alpha,
              const T* a, int lda, const T* x, int incx, T beta, T* y, int incy, T* room,
              int ldRoom);

/// Where the matrix is small, or threads or memory are short, it leaves the product to the BLAS.
template <class T>
void SymvThreaded(const char* uplo, const int* n, const T* alpha, const T* a, const int* lda,
                  const T* x, const int* incx, const T* beta, T* y, const int* incy);

}  // namespace qlapack
