// Elementary reflectors H = I - tau v v^H with v = (1, x): they take a vector (alpha, x) to
// H^H (alpha, x) = (beta, 0) with a real beta.
#pragma once

#include <cmath>

#include "frame/element.h"

namespace qlapack {

/// Makes the reflector of order n for the vector of `alpha` and the n - 1 elements x. Overwrites
/// alpha with beta and x with that of v, and returns tau. It is 0, and H = I, where nothing is to
/// be done: x = 0 and alpha real.
template <class T>
T Larfg(int n, T& alpha, T* x, int incx);

/// What is left to do when the norm of x is known already.
template <class T>
struct ReflectorScalars {
  Real<T> beta;
  T tau;
  T scale;  ///< turns x into that of v
};

/// What follows from the sum of the squares of x, where the squares of both are exact enough: the
/// sign of beta is such that alpha - beta has no cancellation.
template <class T>
[[gnu::always_inline]] inline ReflectorScalars<T> ReflectorFromSquares(T alpha,
                                                                       Real<T> sumOfSquares) {
  const Real<T> norm = std::sqrt(std::norm(alpha) + sumOfSquares);
  const Real<T> beta = -std::copysign(norm, std::real(alpha));
  const T difference = alpha - beta;
  if constexpr (kIsComplex<T>) {
    return {beta, -difference * (1 / beta), std::conj(difference) * (1 / std::norm(difference))};
  } else {
    return {beta, -difference / beta, 1 / difference};
  }
}

/// The same without touching x, from the sum of its squares. That has to be exactly 0 or a normal
/// number: one that was rounded on the way to zero or infinity says nothing about x.
template <class T>
ReflectorScalars<T> LarfgFromNormSq(T alpha, Real<T> sumOfSquares);

}  // namespace qlapack
