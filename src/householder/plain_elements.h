#pragma once

#include <cstdint>

#include "tiles/view.h"
#include "vectors/elements.h"

namespace qlapack {

/// The elements of a small matrix for plain loops, the fastest way for a few numbers. From the far
/// end, a backward factorization is a forward one. An adjoint view's elements come as they are
/// stored, as if A^T were factored: its reflectors are the conjugate ones, and so is TAU.
template <class T>
class PlainElements {
 public:
  PlainElements(const View<T>& a, bool isBackward)
      : down_((isBackward ? -1 : 1) * std::int64_t{a.isAdjoint ? a.ld : 1}),
        right_((isBackward ? -1 : 1) * std::int64_t{a.isAdjoint ? 1 : a.ld}),
        first_(isBackward ? a.data - (a.rows - 1) * down_ - (a.columns - 1) * right_ : a.data) {}

  T& operator()(std::int64_t i, std::int64_t j) const { return first_[i * down_ + j * right_]; }

 private:
  const std::int64_t down_, right_;
  T* const first_;
};

/// x := x + factor v v^H x for column j, where v is zero above row i, 1 there, and v(l) below.
template <class T, class V>
[[gnu::always_inline]] inline void AddReflection(const T& factor, int i, int rows, const V& v,
                                                 const PlainElements<T>& x, int j) {
  T product = x(i, j);
  for (int l = i + 1; l < rows; ++l) product = Fma(Conj(v(l)), x(l, j), product);
  product = Fma(factor, product, T(0));
  x(i, j) += product;
  for (int l = i + 1; l < rows; ++l) x(l, j) = Fma(v(l), product, x(l, j));
}

}  // namespace qlapack
