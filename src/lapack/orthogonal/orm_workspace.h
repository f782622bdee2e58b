#pragma once

#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// The elements of workspace that ?ORMxx tells for a matrix C with so many lines: its columns, or
/// from the right its rows. Programs may rely on these sizes: room for a factor T of each panel of
/// reflectors and for a product with C. The routines themselves are content with less.
template <class T>
std::int64_t OrmWorkspace(int lines, int reflectors, ThreadBudget budget);

}  // namespace qlapack
