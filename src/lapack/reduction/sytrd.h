#pragma once

#include "frame/options.h"

namespace qlapack {

/// How a matrix is reduced.
struct SytrdPlan {
  int threads;
  /// So many columns are reduced before the rest is updated: 8, 16, 24 or 32.
  int panelWidth;
  /// So many neighbouring columns belong to the same thread: a multiple of 16.
  int stripeWidth;
  /// The calling thread reduces what is left by itself when that is no more than this.
  int orderAlone;
  /// As long as more than this is left, members take over work of others.
  int orderOfOwnWork;
};

/// Reduces a Hermitian matrix of order n to tridiagonal form, with the results of ?SYTRD. Returns
/// false, with nothing done, when memory is short.
template <class T>
bool ReduceToTridiagonal(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                         const SytrdPlan& plan);

}  // namespace qlapack
