// Q R of some neighbouring columns: those of a panel, of a matrix much higher than wide, or of one
// that fits the cache.
#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/team.h"
#include "tiles/view.h"

namespace qlapack {

/// The elements of work memory that a team needs to factor so many columns.
template <class T>
std::int64_t QrRoom(std::int64_t rows, int columns, int members);

/// Factors A = Q R where it is stored, and leaves R, the reflectors and TAU as LAPACK does. All
/// members of the team call this, and each works on rows of its own.
///
/// There is no closing barrier: members that go on to read the factors wait first.
template <class T>
void FactorByTeam(const Team& team, const View<T>& a, int reflectors, T* tau, T* room);

/// A panel to factor, and where its factors go: Q = H(1) H(2) ... = I - V T V^H is made ready to be
/// applied to other blocks. It has no more columns than rows.
template <class T>
struct QrPanel {
  int rows;
  int columns;
  T* v;  ///< holds the panel; receives V, with its unit diagonal and the zeros above written out
  int ldv;
  T* r;  ///< columns x columns without gaps; receives R, with zeros below the diagonal
  T* t;  ///< likewise for T; its diagonal is TAU
};

/// The elements of work memory that a team needs for a panel.
template <class T>
std::int64_t QrPanelRoom(std::int64_t rows, int columns, int members);

/// Factors a panel in the same way.
template <class T>
void GeqrtTeam(const Team& team, const QrPanel<T>& panel, T* room);

}  // namespace qlapack
