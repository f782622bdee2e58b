// The arithmetic of the tridiagonal solvers: recurrences in which every step waits for the one
// before, so what counts is how soon a result is there.
#pragma once

#include <algorithm>
#include <limits>

#include "frame/simd.h"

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
  const auto isModerate = [](std::complex<R> z) {
    const double size = Abs1(std::complex<double>(z));
    return size >= 0x1p-500 && size <= 0x1p500;
  };
  if (!isModerate(x) || !isModerate(y)) return x / y;
  const double a = x.real(), b = x.imag(), c = y.real(), d = y.imag();
  const double norm = c * c + d * d;
  return {static_cast<R>((a * c + b * d) / norm), static_cast<R>((b * c - a * d) / norm)};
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
