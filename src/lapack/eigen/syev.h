#pragma once

#include "lapack/eigen/syev_steps.h"

namespace qlapack {

/// The eigenvalues w of a Hermitian matrix, and its eigenvectors in the place of A if wanted, by QL
/// iteration. Returns INFO.
template <class T>
int SolveByIteration(const char* jobz, const char* uplo, int n, T* a, int lda, Real<T>* w, T* work,
                     int lwork, Real<T>* rwork, const Reduction& plan);

}  // namespace qlapack
