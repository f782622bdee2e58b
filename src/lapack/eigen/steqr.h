#pragma once

#include "frame/element.h"

namespace qlapack {

/// ?STEQR: the eigenvalues of a symmetric tridiagonal matrix, in ascending order, and on request
/// the eigenvectors, with the arguments of the LAPACK routine. COMPZ "V" multiplies them into Z,
/// "I" returns them in Z, "N" leaves Z alone.
///
/// INFO > 0 is the number of off-diagonal elements that didn't become zero.
template <class T>
void Steqr(const char* compz, const int* n, Real<T>* d, Real<T>* e, T* z, const int* ldz,
           Real<T>* work, int* info);

/// ?STERF: the eigenvalues alone, in ascending order, and sooner. Returns INFO.
template <class R>
int Sterf(int n, R* d, R* e);

}  // namespace qlapack
