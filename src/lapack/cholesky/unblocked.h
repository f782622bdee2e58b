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

/// U(i,j) = (A(i,j) - sum of conj(U(k,i)) U(k,j)) scale, over k < i.
///
/// Complex products are added up apart from A, those by real parts in one sum, those by imaginary
/// parts in another: so few sums are rounded at the size of A's elements, and only one is turned.
template <class T>
[[gnu::always_inline]] inline void PutElementOfFactor(const UpperElements<T>& u, int i, int j,
                                                      Real<T> scale) {
  using R = Real<T>;
  if constexpr (kIsComplex<T>) {
    using Pair = Vector<R>;
    Pair byReal = {}, byImag = {};
    for (int k = 0; k < i; ++k) {
      const Pair factor = PairOf(u(k, i)), x = PairOf(u(k, j));
      byReal = Fma(Shuffle<R, 16>(factor, factor, [](int) { return 0; }), x, byReal);
      byImag = Fma(Shuffle<R, 16>(factor, factor, [](int) { return 1; }), x, byImag);
    }
    const Pair swapped = Shuffle<R, 16>(byImag, byImag, [](int lane) { return lane ^ 1; });
    const Pair reduced = Fma(Pair{-1, 1}, swapped, PairOf(u(i, j)) - byReal);
    const Pair result = reduced * scale;
    std::memcpy(static_cast<void*>(&u(i, j)), &result, sizeof(T));
  } else {
    R reduced = u(i, j);
    for (int k = 0; k < i; ++k) reduced = Fma(-u(k, i), u(k, j), reduced);
    u(i, j) = reduced * scale;
  }
}

/// The Cholesky factor U of U^H U in the place of its upper triangle. Returns INFO.
template <class T>
int FactorUnblocked(const View<T>& a) {
  using R = Real<T>;
  const int n = a.rows;
  const UpperElements<T> u(a);
  for (int i = 0; i < n; ++i) {
    PutElementOfFactor(u, i, i, R(1));
    const R pivot = std::real(u(i, i));
    if (!(pivot > 0)) return i + 1;
    const R root = std::sqrt(pivot), reciprocal = 1 / root;
    u(i, i) = root;
    for (int j = i + 1; j < n; ++j) PutElementOfFactor(u, i, j, reciprocal);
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
