#pragma once

#include <cstdint>

#include "tiles/view.h"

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

}  // namespace qlapack
