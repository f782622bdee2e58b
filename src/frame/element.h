// The element types of the library, and what an algorithm written once for all of them asks.
#pragma once

#include <complex>
#include <type_traits>

namespace qlapack {

/// IEEE half precision, known to the matrix product and the vector fill only.
#if defined(__aarch64__)
using Half = __fp16;
#else
using Half = _Float16;
#endif

template <class RealType, char letter>
struct TraitsOfPrecision {
  using Real = RealType;
  static constexpr char kLetter = letter;
};

template <class T>
struct ElementTraits;
template <>
struct ElementTraits<Half> : TraitsOfPrecision<Half, 'H'> {};
template <>
struct ElementTraits<float> : TraitsOfPrecision<float, 'S'> {};
template <>
struct ElementTraits<double> : TraitsOfPrecision<double, 'D'> {};
template <>
struct ElementTraits<std::complex<float>> : TraitsOfPrecision<float, 'C'> {};
template <>
struct ElementTraits<std::complex<double>> : TraitsOfPrecision<double, 'Z'> {};

/// The real type of an element: T itself, or that of its two parts.
template <class T>
using Real = typename ElementTraits<T>::Real;

template <class T>
inline constexpr bool kIsComplex = !std::is_same_v<T, Real<T>>;

/// The conjugate; a real number is its own.
template <class T>
T Conj(T x) {
  if constexpr (kIsComplex<T>) {
    return std::conj(x);
  } else {
    return x;
  }
}

/// |Re x| + |Im x|, the size by which BLAS and LAPACK choose pivots.
template <class T>
Real<T> Abs1(T x) {
  if constexpr (kIsComplex<T>) {
    return std::abs(x.real()) + std::abs(x.imag());
  } else {
    return std::abs(x);
  }
}

/// One of four things, by precision: `PerPrecision<double>(s, d, c, z)` is d.
template <class T, class S, class D, class C, class Z>
constexpr auto PerPrecision(S s, D d, C c, Z z) {
  if constexpr (std::is_same_v<T, float>) {
    return s;
  } else if constexpr (std::is_same_v<T, double>) {
    return d;
  } else if constexpr (std::is_same_v<T, std::complex<float>>) {
    return c;
  } else {
    static_assert(std::is_same_v<T, std::complex<double>>);
    return z;
  }
}

}  // namespace qlapack

/// Writes a definition once for each precision, as `define(letter, type)`: for exported symbols and
/// for explicit instantiations.
#define QLAPACK_FOR_EACH_PRECISION(define) \
  define(s, float) define(d, double) define(c, std::complex<float>) define(z, std::complex<double>)
