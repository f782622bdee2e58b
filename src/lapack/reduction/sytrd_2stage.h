#pragma once

#include "lapack/reduction/sy2sb.h"

namespace qlapack {

/// How a matrix is reduced in two stages.
struct TwoStagePlan {
  int threads;
  int band;               ///< at least kBandUnit, unless n is 1
  int stepsOfPart;        ///< so many steps of each sweep are for the same thread
  int sweepsOfReflector;  ///< the reflectors of so many sweeps are applied as one
};

/// Reduces a Hermitian matrix of order n to tridiagonal form, A = Q T Q^H, with the results of
/// ?SYTRD_2STAGE. Returns false, with nothing done and a message, when memory is short.
template <class T>
bool ReduceInTwoStages(VectCode vect, Triangle triangle, int n, T* a, int lda, Real<T>* d,
                       Real<T>* e, T* tau, T* hous2, const TwoStagePlan& plan);

/// ?SYTRD_2STAGE itself: another library's routine of that name would refuse to give Q.
template <class T>
void Sytrd2Stage(const char* vect, const char* uplo, const int* n, T* a, const int* lda, Real<T>* d,
                 Real<T>* e, T* tau, T* hous2, const int* lhous2, T* work, const int* lwork,
                 int* info);

}  // namespace qlapack
