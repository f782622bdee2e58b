// The pivots of a few columns, one after the other.
#pragma once

#include <type_traits>

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a strip of up to kStripWidth columns by all members of a team. Returns INFO.
///
/// A member has rows of its own from row `firstRow` on, which `strip` describes: columns that begin
/// on whole vectors and have room up to the end of the last one, where the numbers are zeros. Each
/// member receives the interchanges. A team needs as many rows as columns, and room for its
/// candidates; one thread needs neither.
template <class T>
int FactorStrip(const LuPanel<T>& strip, std::int64_t firstRow, const Team& team,
                std::type_identity_t<PivotCandidate<T>>* candidates);

}  // namespace qlapack
