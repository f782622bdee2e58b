// The textbook loops, in place: for some rows nothing is faster.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "tiles/view.h"
#include "vectors/elements.h"

namespace qlapack {

/// A complex number as a vector.
template <class T>
Vector<Real<T>> PairOf(const T& x) {
  if constexpr (sizeof x == 16) {
    return Load<Real<T>, 16>(reinterpret_cast<const Real<T>*>(&x));
  } else {
    return reinterpret_cast<Vector<Real<T>>>(Vector<double>{std::bit_cast<double>(x)});
  }
}

/// y := y + a x. Complex numbers are multiplied as vectors, in half as many operations.
template <class T>
void AddMultiple(const T& a, const T& x, T& y) {
  if constexpr (kIsComplex<T>) {
    using Pair = Vector<Real<T>>;
    const Pair pair = PairOf(x);
    const Pair swapped = Shuffle<Real<T>, 16>(pair, pair, [](int lane) { return lane ^ 1; });
    const Pair part = Fma(Pair{a.real(), a.real()}, pair, PairOf(y));
    const Pair sum = Fma(Pair{-a.imag(), a.imag()}, swapped, part);
    std::memcpy(static_cast<void*>(&y), &sum, sizeof y);
  } else {
    y = Fma(a, x, y);
  }
}

/// The elements of a block that is seen as an upper triangle.
template <class T>
class UpperElements {
 public:
  explicit UpperElements(const View<T>& a)
      : data_(a.data), toNextRow_(a.isAdjoint ? a.ld : 1), toNextColumn_(a.isAdjoint ? 1 : a.ld) {}
  /// Those of an adjoint are not conjugated: what holds for a matrix holds for its conjugate.
  T& operator()(int i, int j) const { return data_[i * toNextRow_ + j * toNextColumn_]; }

 private:
  T* const data_;
  const std::int64_t toNextRow_;
  const std::int64_t toNextColumn_;
};

/// The Cholesky factor U of U^H U in the place of its upper triangle. Returns INFO.
template <class T>
int FactorUnblocked(const View<T>& a) {
  using R = Real<T>;
  const int n = a.rows;
  const UpperElements<T> u(a);
  for (int k = 0; k < n; ++k) {
    const R pivot = std::real(u(k, k));
    if (!(pivot > 0)) return k + 1;
    const R root = std::sqrt(pivot), reciprocal = 1 / root;
    u(k, k) = root;
    for (int j = k + 1; j < n; ++j) u(k, j) *= reciprocal;
    for (int i = k + 1; i < n; ++i) {
      const T factor = -Conj(u(k, i));
      for (int j = i; j < n; ++j) AddMultiple(factor, u(k, j), u(i, j));
    }
  }
  return 0;
}

/// The upper triangle of the inverse of U^H U in the place of U.
template <class T>
void InvertUnblocked(const View<T>& a) {
  const int n = a.rows;
  const UpperElements<T> x(a);
  for (int i = n - 1; i >= 0; --i) {  // U X = I. With X U = I, errors of X X^H grow faster.
    const Real<T> reciprocal = 1 / std::real(x(i, i));
    for (int j = n - 1; j > i; --j) {
      T sum = 0;
      for (int k = i + 1; k <= j; ++k) sum = Fma(x(i, k), x(k, j), sum);
      x(i, j) = -sum * reciprocal;
    }
    x(i, i) = reciprocal;
  }
  for (int i = 0; i < n; ++i) {  // X X^H
    for (int j = i; j < n; ++j) {
      T sum = 0;
      for (int k = j; k < n; ++k) sum = Fma(Conj(x(j, k)), x(i, k), sum);
      x(i, j) = sum;
    }
    x(i, i) = std::real(x(i, i));  // rounding may leave an imaginary part
  }
}

}  // namespace qlapack
