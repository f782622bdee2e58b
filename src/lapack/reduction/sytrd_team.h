#pragma once

#include "frame/options.h"

namespace qlapack {

/// How a team reduces a matrix.
struct SytrdPlan {
  int threads;
  int panelWidth;   ///< so many columns are reduced before the rest is updated
  int stripeWidth;  ///< so many neighbouring columns of the rest belong to the same thread
  int orderAlone;   ///< one thread finishes alone when no more than this is left
};

/// Reduces a Hermitian matrix of order n to tridiagonal form, with the results of ?SYTRD. Returns
/// false, with nothing done, when memory is short.
template <class T>
bool SytrdByTeam(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                 const SytrdPlan& plan);

}  // namespace qlapack
