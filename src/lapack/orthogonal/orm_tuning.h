// Measured settings for applying Q to a matrix C. Its lines are the columns, or from the right the
// rows: they are independent of each other.
#pragma once

#include "threads/threads.h"

namespace qlapack {

/// The threads that suit so many lines.
template <class T>
int OrmThreads(int lines, ThreadBudget budget);

/// The reflectors of a panel. They decide the answer to a workspace query.
template <class T>
int OrmBlockSize(int lines, int threads);

}  // namespace qlapack
