// Solving a general tridiagonal system, for callers inside the library.
#pragma once

namespace qlapack {

/// Solves with the factors of ?GTTRF, as the LAPACK routine of the same name: `itrans` is 0 for
/// A X = B, 1 for the transpose and 2 for the conjugate transpose.
template <class T>
void Gtts2(const int* itrans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du,
           const T* du2, const int* ipiv, T* b, const int* ldb);

}  // namespace qlapack
