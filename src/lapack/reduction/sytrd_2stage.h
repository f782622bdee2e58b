#pragma once

#include "frame/options.h"

namespace qlapack {

/// How a matrix is reduced in two stages.
struct TwoStagePlan {
  int threads;
  int band;               ///< a multiple of kBandUnit
  int stepsOfPart;        ///< so many steps of each sweep are for the same thread
  int sweepsOfReflector;  ///< the reflectors of so many sweeps are applied as one
};

/// Reduces a Hermitian matrix of order n to tridiagonal form, A = Q T Q^H. Returns false, with
/// nothing done and a message, when memory is short.
///
/// Q is formed in `q`, n x n without gaps, unless that is NULL. What the first stage leaves in `a`
/// is overwritten where `mayUseA` allows it, which saves memory.
template <class T>
bool ReduceInTwoStages(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                       T* q, bool mayUseA, const TwoStagePlan& plan);

}  // namespace qlapack
