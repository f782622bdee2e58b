#pragma once

#include <cstdint>

namespace qlapack {

/// The elements of workspace that ?ORGxx tells for Q with `columns` columns (of a row
/// factorization: rows) of the given length. Programs may rely on these sizes: room for the factors
/// T of panels, for a block of each work step, and for the panels that are ready at once. The
/// routines themselves are content with less.
template <class T>
std::int64_t OrgWorkspace(bool isRow, int length, int columns, int reflectors, int threads);

}  // namespace qlapack
