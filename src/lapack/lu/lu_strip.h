// The pivots of a few columns, one after the other.
#pragma once

#include <type_traits>

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a strip of up to kStripWidth columns by all members of a team, each of which has the
/// rows `mine`. Returns INFO. Each member receives the interchanges.
///
/// The rows of the pivots all belong to one member. A team needs room for its candidates, one
/// thread doesn't.
template <class T>
int FactorStrip(const LuPanel<T>& strip, Range mine, const Team& team,
                std::type_identity_t<PivotCandidate<T>>* candidates);

}  // namespace qlapack
