// The arithmetic of the tridiagonal solvers: recurrences in which every step waits for the one
// before, so what counts is how soon a result is there.
#pragma once

#include <bit>
#include <cstdint>
#include <limits>

#include "vectors/elements.h"

namespace qlapack {

/// u - a v; each product of real numbers is rounded with the sum.
template <class R>
[[gnu::always_inline]] inline R SubtractProduct(R u, R a, R v) {
  return Fma(-a, v, u);
}
template <class R>
[[gnu::always_inline]] inline std::complex<R> SubtractProduct(std::complex<R> u, std::complex<R> a,
                                                              std::complex<R> v) {
  return {Fma(a.imag(), v.imag(), Fma(-a.real(), v.real(), u.real())),
          Fma(-a.imag(), v.real(), Fma(-a.real(), v.imag(), u.imag()))};
}

/// x / y, where x isn't larger than y.
template <class R>
R Quotient(R x, R y) {
  return x / y;
}

/// x / y = x conj(y) / |y|^2, for operands whose products neither overflow nor vanish. The others
/// take the compiler's division, which copes with all and takes its time.
template <class R>
std::complex<R> Quotient(std::complex<R> x, std::complex<R> y) {
  constexpr R kMost = sizeof(R) == 4 ? 0x1p50 : 0x1p500;
  if (!(Abs1(x) >= 1 / kMost && Abs1(y) <= kMost)) return x / y;
  const R a = x.real(), b = x.imag(), c = y.real(), d = y.imag();
  const R norm = Fma(c, c, d * d);
  return {Fma(a, c, b * d) / norm, Fma(b, c, -a * d) / norm};
}

/// 1 / 2^k for a normal number x between 2^k and 2^(k + 1).
inline double InversePowerOfTwo(double x) {
  return std::bit_cast<double>(0x7fe0000000000000u -
                               (std::bit_cast<std::uint64_t>(x) & 0x7ff0000000000000u));
}

/// A pivot that unknowns are divided by.
template <class T>
class Divisor {
 public:
  explicit Divisor(T value) : value_(value) {}

  template <class X>
  [[gnu::always_inline]] friend X operator/(X x, const Divisor& divisor) {
    return x / divisor.value_;
  }

 private:
  T value_;
};

/// x / y = x conj(y) / |y|^2, where both factors of y are brought near 1 by a power of two,
/// exactly: nothing overflows on the way, whatever x is. Very small and very large y take the
/// compiler's division.
template <>
class Divisor<std::complex<double>> {
  using T = std::complex<double>;

 public:
  explicit Divisor(T value) : value_(value) {
    constexpr double kMost = 0x1p500;
    const double size = Abs1(value);
    isModerate_ = size >= 1 / kMost && size <= kMost;
    const double scale = InversePowerOfTwo(size);
    const T near1 = value * scale;
    norm_ = Fma(near1.real(), near1.real(), near1.imag() * near1.imag());
    factor_ = near1 * scale;
  }

  [[gnu::always_inline]] friend T operator/(T x, const Divisor& y) {
    if (!y.isModerate_) [[unlikely]]
      return x / y.value_;
    const double a = x.real(), b = x.imag(), c = y.factor_.real(), d = y.factor_.imag();
    return {Fma(a, c, b * d) / y.norm_, Fma(b, c, -a * d) / y.norm_};
  }

 private:
  T value_;
  T factor_;     ///< conj(y) / 4^k, conjugated
  double norm_;  ///< |y|^2 / 4^k
  bool isModerate_;
};

/// Computed in double precision, nothing overflows or vanishes, and the product with the reciprocal
/// is rounded to the quotient.
template <>
class Divisor<std::complex<float>> {
  using T = std::complex<float>;

 public:
  explicit Divisor(T value) {
    const double real = value.real(), imag = value.imag();
    const double norm = Fma(real, real, imag * imag);
    const bool isInfinite = norm > std::numeric_limits<double>::max();
    const double scale = 1 / norm;
    real_ = isInfinite ? 0 : real * scale;
    imag_ = isInfinite ? 0 : imag * scale;
  }

  [[gnu::always_inline]] friend T operator/(T x, const Divisor& y) {
    const double a = x.real(), b = x.imag();
    return {static_cast<float>(Fma(a, y.real_, b * y.imag_)),
            static_cast<float>(Fma(b, y.real_, -a * y.imag_))};
  }

 private:
  double real_, imag_;  ///< of the reciprocal, conjugated
};

/// A pivot for the unknowns of many columns: they are multiplied by its reciprocal, unless that is
/// no normal number.
template <class T>
class SharedDivisor {
 public:
  explicit SharedDivisor(T value) : value_(value), reciprocal_(Reciprocal(value)) {
    constexpr Real<T> kLeast = std::numeric_limits<Real<T>>::min();
    const Real<T> size = Abs1(value);
    hasReciprocal_ = size >= kLeast && size <= 1 / kLeast;
  }

  template <class X>
  [[gnu::always_inline]] friend X operator/(X x, const SharedDivisor& divisor) {
    return divisor.hasReciprocal_ ? x * divisor.reciprocal_ : x / divisor.value_;
  }

 private:
  T value_;
  T reciprocal_;
  bool hasReciprocal_;
};

}  // namespace qlapack
