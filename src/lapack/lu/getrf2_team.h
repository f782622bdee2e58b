// P L U of a tall block, with partial pivoting: by a team of threads, by one thread, and by as many
// as suit the block.
#pragma once

#include "lapack/lu/getrf2_leaf.h"
#include "threads/threads.h"

namespace qlapack {

/// Factors the panel with all members of a team in an open parallel region. Blocks of up to
/// `leafWidth` columns are not split any further. Returns INFO, to the leader only.
///
/// There is no closing barrier: members that go on to read the panel wait first.
template <class T>
int Getrf2TeamRecursive(const LuPanel<T>& panel, int leafWidth, const Team& team,
                        const PivotSlots<T>& slots);

/// The same on the calling thread alone, for panels of any shape.
template <class T>
int Getrf2Alone(const LuPanel<T>& panel);

/// The same in a parallel region of its own, with a team that suits the panel. Panels that are not
/// taller than wide are factored by the reference routine. Returns INFO.
template <class T>
int Getrf2TeamThread(const LuPanel<T>& panel, ThreadBudget budget);

/// The same with the arguments of ?GETRF, unchecked, and all that a call may use.
template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info);

}  // namespace qlapack
