// The pivots of a few short columns, one after the other.
#pragma once

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a strip of up to kColumnUnit columns on the calling thread. They begin on whole vectors
/// and have room up to the end of the last one, where the numbers are zeros. Returns INFO.
template <class T>
int FactorShortStrip(const LuPanel<T>& strip);

}  // namespace qlapack
