// P L U of a panel, with partial pivoting, by one thread or a team: what every LU is made of.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/buffer.h"
#include "frame/element.h"
#include "frame/units.h"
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

/// So many columns are factored together. They begin on whole vectors of rows.
template <class T>
inline constexpr int kStripWidth = std::max(kElements<T>, kIsComplex<T> ? 4 : 8);

/// The distance of columns of so many rows where a thread works on them: an odd number of vectors
/// keeps them apart in the cache.
template <class T>
constexpr std::int64_t StripDistance(std::int64_t rows) {
  return RoundUpToOdd(rows, kElements<T>);
}
/// The elements that this takes.
template <class T>
constexpr std::int64_t StripSize(std::int64_t rows) {
  return StripDistance<T>(rows) * kStripWidth<T>;
}

/// What the members of a team tell each other: the row of theirs that could be the next one of U.
template <class T>
struct alignas(128) PivotCandidate {
  Real<T> size;  ///< of the element that would be the pivot; -1 without one
  int row;
  T values[kStripWidth<T>];
};

/// The room of one member, for a strip, and that of all to choose pivots. Who is alone needs none
/// for that.
template <class T>
struct PanelRoom {
  T* strip;
  PivotCandidate<T>* candidates;  ///< of two columns: a member may be one ahead of the others
};

/// Room for a team of so many members, or for a smaller one.
template <class T>
class LuRoom {
 public:
  LuRoom(int members, int rows, int columns)
      : rows_(rows),
        columns_(columns),
        strips_(AllocateBuffer<T>(members * StripSize<T>(RowsOfMember(members)))),
        candidates_(AllocateBuffer<PivotCandidate<T>>(2 * (members + 1))) {}

  bool IsAllocated() const { return strips_ != nullptr && candidates_ != nullptr; }

  PanelRoom<T> Of(const Team& team) const {
    return {strips_.get() + team.rank * StripSize<T>(RowsOfMember(team.members)),
            candidates_.get()};
  }

 private:
  /// Those of U, and its own, which are whole units but for the last ones.
  std::int64_t RowsOfMember(int members) const {
    return members == 1 ? rows_ : columns_ + rows_ / members + 128 / sizeof(T);
  }

  const int rows_;
  const int columns_;
  const Buffer<T> strips_;
  const Buffer<PivotCandidate<T>> candidates_;
};

/// Factors a panel, which has no more columns than rows, by all members of a team. Returns INFO. A
/// team counts a pivot that isn't a number as none.
///
/// There is no closing barrier: members that go on to read the panel wait first.
template <class T>
int FactorPanel(const LuPanel<T>& panel, const Team& team, const PanelRoom<T>& room);

}  // namespace qlapack
