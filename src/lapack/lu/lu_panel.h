// P L U of a panel, with partial pivoting, by one thread or a team: what every LU is made of.
#pragma once

#include <algorithm>

#include "frame/buffer.h"
#include "frame/element.h"
#include "threads/team.h"
#include "vectors/elements.h"

namespace qlapack {

/// A matrix to factor, or a block of one.
template <class T>
struct LuPanel {
  int rows;
  int columns;
  T* a;
  int lda;
  int* ipiv;  ///< receives the interchanges, 1-based and relative to the panel's first row

  int Pivots() const { return std::min(rows, columns); }
};

/// So many columns are factored together.
template <class T>
inline constexpr int kStripWidth = kIsComplex<T> ? 4 : 8;

/// Blocks of columns begin after a multiple of so many: whole strips, and whole vectors of rows.
template <class T>
inline constexpr int kColumnUnit = std::max(kElements<T>, kStripWidth<T>);

/// What the members of a team tell each other: the row of theirs that could be the next one of U.
template <class T>
struct alignas(128) PivotCandidate {
  Real<T> size;  ///< of the element that would be the pivot; -1 without one
  int row;
  T values[kStripWidth<T>];
};

/// Room for the candidates of two columns: a member may be one ahead of the others. Who is alone
/// needs none.
template <class T>
Buffer<PivotCandidate<T>> AllocateCandidates(int members) {
  return AllocateBuffer<PivotCandidate<T>>(2 * (members + 1));
}

/// Factors a panel by all members of a team. Returns INFO.
///
/// There is no closing barrier: members that go on to read the panel wait first.
template <class T>
int FactorLuPanel(const LuPanel<T>& panel, const Team& team, PivotCandidate<T>* candidates);

}  // namespace qlapack
