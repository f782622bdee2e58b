// The arithmetic of the tridiagonal solvers: recurrences in which every step waits for the one
// before, so what counts is how soon a result is there.
#pragma once

#include <algorithm>
#include <limits>

#include "vectors/simd.h"

namespace qlapack {

/// u - a v; between real numbers rounded once.
template <class T>
T SubtractProduct(T u, T a, T v) {
  if constexpr (kIsComplex<T>) {
    return u - a * v;
  } else {
    return Fma(-a, v, u);
  }
}

template <class R>
R Quotient(R x, R y) {
  return x / y;
}

/// x / y = x conj(y) / |y|^2, for operands whose products neither overflow nor vanish. The others
/// take the compiler's division, which copes with all and takes its time.
template <class R>
std::complex<R> Quotient(std::complex<R> x, std::complex<R> y) {
  constexpr R kMost = sizeof(R) == 4 ? 0x1p50 : 0x1p500;
  const auto isModerate = [](R size) { return size >= 1 / kMost && size <= kMost; };
  if (!isModerate(Abs1(x)) || !isModerate(Abs1(y))) return x / y;
  const R a = x.real(), b = x.imag(), c = y.real(), d = y.imag();
  const R norm = c * c + d * d;
  return {(a * c + b * d) / norm, (b * c - a * d) / norm};
}

/// A number that others are divided by: they are multiplied by its reciprocal, unless that is no
/// normal number.
template <class T>
class Divisor {
 public:
  explicit Divisor(T value) : value_(value), reciprocal_(Quotient(T(1), value)) {
    constexpr Real<T> kLeast = std::numeric_limits<Real<T>>::min();
    const Real<T> size = Abs1(value);
    hasReciprocal_ = size >= kLeast && size <= 1 / kLeast;
  }

  template <class X>
  friend X operator/(X x, const Divisor& divisor) {
    return divisor.hasReciprocal_ ? x * divisor.reciprocal_ : x / divisor.value_;
  }

 private:
  T value_;
  T reciprocal_;
  bool hasReciprocal_;
};

}  // namespace qlapack
