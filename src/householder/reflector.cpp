/*
 * Finds beta, tau and the scale of x for one elementary reflector. Larfg measures x itself,
 * enlarges tiny vectors first and overwrites alpha and x, while LarfgFromNormSq starts from a
 * known sum of squares and leaves x to its caller. Both get their numbers from ScalarsOf unless H
 * = I.
 */
#include "householder/reflector.h"

#include <cmath>
#include <limits>

#include "vectors/vector.h"

namespace qlapack {
namespace {

/// The sign of beta is such that alpha - beta has no cancellation.
template <class T>
ReflectorScalars<T> ScalarsOf(T alpha, Real<T> normOfX) {
  const Real<T> norm = std::hypot(std::abs(alpha), normOfX);
  const Real<T> beta = -std::copysign(norm, std::real(alpha));
  // For alpha = 3 and normOfX = 4, norm is 5 and beta -5, so tau = -8 / -5 = 1.6 and scale = 1 /
  // 8.
  return {beta, (beta - alpha) / beta, T(1) / (alpha - beta)};
}

}  // namespace

template <class T>
T Larfg(int n, T& alpha, T* x, int incx) {
  using R = Real<T>;
  const int count = n - 1;
  R norm = VectorNorm2(&count, x, &incx);
  // With an imaginary part in alpha, even x = 0 needs a reflector, as beta has to be real.
  if (n <= 0 || (norm == 0 && std::imag(alpha) == 0)) return 0;

  // 1 / beta must not overflow: a vector that is too small is enlarged for the computation.
  constexpr R kSmallest = 2 * std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  constexpr int kMostScalings = 20;
  int scalings = 0;
  while (std::hypot(std::abs(alpha), norm) < kSmallest && scalings < kMostScalings) {
    const T enlarge = 1 / kSmallest;
    VectorScale(&count, &enlarge, x, &incx);
    alpha *= 1 / kSmallest;
    norm = VectorNorm2(&count, x, &incx);
    ++scalings;
  }
  const ReflectorScalars<T> scalars = ScalarsOf(alpha, norm);
  VectorScale(&count, &scalars.scale, x, &incx);
  alpha = scalars.beta;
  // Beta alone still carries the enlargement: tau and v are ratios, in which it cancels.
  for (; scalings > 0; --scalings) alpha *= kSmallest;
  return scalars.tau;
}

template <class T>
ReflectorScalars<T> LarfgFromNormSq(T alpha, Real<T> sumOfSquares) {
  if (sumOfSquares == 0 && std::imag(alpha) == 0) return {std::real(alpha), 0, 0};
  return ScalarsOf(alpha, std::sqrt(sumOfSquares));
}

#define QLAPACK_DEFINE(letter, T)     \
  template T Larfg(int, T&, T*, int); \
  template ReflectorScalars<T> LarfgFromNormSq(T, Real<T>);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
