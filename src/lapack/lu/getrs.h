// Solving with the factors and interchanges that ?GETRF left, for callers inside the library.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// B := op(A)^-1 B.
template <class T>
void SolveWithLu(Op op, const Operand<T>& factors, const int* ipiv, const View<T>& b);

/// The same with the arguments, checks and INFO of the LAPACK routine.
template <class T>
void Getrs(const char* trans, const int* n, const int* nrhs, const T* a, const int* lda,
           const int* ipiv, T* b, const int* ldb, int* info);

}  // namespace qlapack
