// What a reduction to tridiagonal form returns, and the size of the numbers it works with.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "lapack/reduction/packed_triangle.h"

namespace qlapack {

/// Where the results of a reduction go.
template <class T>
struct TridiagonalForm {
  StoredTriangle<T> stored;  ///< takes the reflectors
  Real<T>* d;
  Real<T>* e;
  T* tau;

  void SetDiagonal(std::int64_t c, T diagonal, Real<T> unit) const {
    const Real<T> value = std::real(diagonal) * unit;
    stored.At(c, c) = value;
    d[stored.Place(stored.n, c)] = value;
  }
  /// The element beside the diagonal in column c, and the reflector that has left it alone there.
  void SetBeside(std::int64_t c, T beside, T tauOfReflector, Real<T> unit) const {
    const Real<T> value = std::real(beside) * unit;
    const std::int64_t place = stored.Place(stored.n - 1, c - 1);
    stored.At(c - 1, c) = value;
    e[place] = value;
    tau[place] = tauOfReflector;
  }
};

/// What 1 has to stand for, so that no sum of squares overflows where `largest` is the largest
/// number of a matrix. It is a power of 2, and 1 but for extreme matrices. A large one is scaled no
/// further than that needs: its small elements would vanish.
template <class R>
R UnitFor(R largest) {
  using Limits = std::numeric_limits<R>;
  constexpr R kLarge = std::is_same_v<R, float> ? 0x1p44 : 0x1p490;
  constexpr R kTiny = std::is_same_v<R, float> ? 0x1p-32 : 0x1p-256;
  if (largest > kLarge && largest <= Limits::max()) {
    return std::ldexp(R(1), std::ilogb(largest / kLarge));
  }
  if (largest > 0 && largest < kTiny) {
    return std::ldexp(R(1), std::max(std::ilogb(largest), Limits::min_exponent));
  }
  return 1;
}

}  // namespace qlapack
