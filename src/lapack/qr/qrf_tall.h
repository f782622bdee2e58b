#pragma once

#include "tiles/view.h"

namespace qlapack {

/// The most columns that are factored as one panel.
inline constexpr int kWidestTallPanel = 128;

/// Q R of a matrix that is much higher than wide, as one panel in its place. Returns false, with
/// nothing done, when memory is short.
template <class T>
bool QrfTall(const View<T>& a, T* tau, int threads);

}  // namespace qlapack
