#include "lapack/qr/tiny.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "householder/plain_elements.h"
#include "householder/reflector.h"
#include "lapack/qr/qrf_tuning.h"

namespace qlapack {
namespace {

/// A single reflector needs no loops over columns.
template <class T>
void FactorColumn(const View<T>& a, bool isBackward, T* tau) {
  const int step = a.isAdjoint ? a.ld : 1;
  T* const last = a.data + (a.rows - 1) * std::int64_t{step};
  const T own =
      Larfg(a.rows, isBackward ? *last : *a.data, isBackward ? a.data : a.data + step, step);
  *tau = a.isAdjoint ? Conj(own) : own;
}

}  // namespace

template <class T>
bool FactorTiny(const View<T>& a, bool isBackward, T* tau) {
  using R = Real<T>;
  if (a.columns == 1 && a.rows > kTinyRows) return FactorColumn(a, isBackward, tau), true;
  const PlainElements<T> at(a, isBackward);
  const int order = std::min(a.rows, a.columns);
  R largest = 0;
  for (int j = 0; j < order; ++j) {
    for (int i = 0; i < a.rows; ++i) largest = std::max(largest, Abs1(at(i, j)));
  }
  constexpr R kLargest = std::is_same_v<R, float> ? 0x1p48 : 0x1p496;
  if (!(largest <= kLargest)) return false;

  for (int i = 0; i < order; ++i) {
    T& alpha = at(i, i);
    R squareOfX = 0;
    for (int l = i + 1; l < a.rows; ++l) squareOfX += std::norm(at(l, i));
    const R square = std::norm(alpha) + squareOfX;
    T own = 0;
    const bool hasX = i + 1 < a.rows;
    if (square < 1 / kLargest || (hasX && squareOfX < 1 / kLargest)) {  // terms may be lost
      const int last = a.rows - 1, step = a.isAdjoint ? a.ld : 1;
      own = Larfg(a.rows - i, alpha, &at(isBackward ? last : i + 1, i), step);
    } else if (hasX || std::imag(alpha) != 0) {
      const ReflectorScalars<T> scalars = ReflectorFromSquares(alpha, squareOfX);
      for (int l = i + 1; l < a.rows; ++l) at(l, i) = Fma(scalars.scale, at(l, i), T(0));
      own = scalars.tau;
      alpha = scalars.beta;
    }
    const auto v = [&](int l) { return at(l, i); };
    for (int j = i + 1; j < a.columns && own != T(0); ++j) {
      AddReflection(-Conj(own), i, a.rows, v, at, j);
    }
    tau[isBackward ? order - 1 - i : i] = a.isAdjoint ? Conj(own) : own;
  }
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool FactorTiny(const View<T>&, bool, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
