#pragma once

#include "tiles/view.h"

namespace qlapack {

/// Puts the upper triangle of the inverse of U^H U in the place of U, on the calling thread.
/// Returns false, with U untouched, when memory is short.
template <class T>
bool InvertFactor(const View<T>& u);

}  // namespace qlapack
