#pragma once

namespace qlapack {

/// Solves op(A) X = B with the factors and interchanges that ?GETRF left, for callers inside the
/// library. Arguments and INFO are those of the LAPACK routine of the same name.
template <class T>
void Getrs(const char* trans, const int* n, const int* nrhs, const T* a, const int* lda,
           const int* ipiv, T* b, const int* ldb, int* info);

}  // namespace qlapack
