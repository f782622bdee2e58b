// The LU factors of a general tridiagonal matrix, and solving with each of them.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// The factors as ?GTTRF leaves them: A = P L U, with U in d, du and du2.
template <class T>
struct GeneralFactors {
  int n;
  const T* dl;
  const T* d;
  const T* du;
  const T* du2;
  const int* ipiv;
};

/// B := op(A)^-1 B for the nrhs columns of B, of which there is at least one.
template <class T>
void SolveGeneral(Op op, const GeneralFactors<T>& factors, int nrhs, T* b, int ldb);

/// B := (P L)^-1 B.
template <class T>
void SolveLower(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb);

/// B := U^-1 B.
template <class T>
void SolveUpper(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb);

}  // namespace qlapack
