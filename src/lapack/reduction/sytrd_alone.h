#pragma once

#include "lapack/reduction/tridiagonal_form.h"

namespace qlapack {

/// The elements that ReduceAlone needs.
template <class T>
constexpr std::int64_t RoomToReduceAlone(std::int64_t order) {
  return 5 * RoundUp(order, 128 / sizeof(T));
}

/// Reduces the leading part of that order on the calling thread. It should fit into the caches.
template <class T>
void ReduceAlone(const PackedTriangle<T>& a, int order, Real<T> unit,
                 const TridiagonalForm<T>& result, T* room);

}  // namespace qlapack
