// The innermost part of a panel's factorization: some columns that are not split any further.
#pragma once

#include "frame/buffer.h"
#include "frame/element.h"
#include "threads/team.h"

namespace qlapack {

/// A matrix to factor, or a block of one.
template <class T>
struct LuPanel {
  int rows;
  int columns;
  T* a;
  int lda;
  int* ipiv;  ///< receives the interchanges, 1-based and relative to the panel's first row
};

/// The most columns that a leaf may have.
inline constexpr int kWidestLeaf = 16;

/// Where the members of a team tell each other which rows could be the next one of U.
template <class T>
class PivotSlots {
 public:
  struct alignas(128) Slot {
    Real<T> size;  ///< of the element that would be the pivot; -1 without one
    int row;
    T values[kWidestLeaf];
  };

  explicit PivotSlots(int members)
      : perColumn_(members + 1), slots_(AllocateBuffer<Slot>(2 * perColumn_)) {}

  bool IsAllocated() const { return slots_ != nullptr; }

  // Neighbouring columns have different slots: a member may be one column ahead of the others.

  /// The row on the diagonal, which makes room for the pivot's.
  Slot& Diagonal(int column) const { return Candidate(column, perColumn_ - 1); }
  Slot& Candidate(int column, int member) const { return slots_[column % 2 * perColumn_ + member]; }

 private:
  const int perColumn_;
  const Buffer<Slot> slots_;
};

/// Factors the columns first, ..., end - 1 of a panel from row `first` down, where they are up to
/// date. Interchanges rows in these columns only. Returns INFO for the panel. A team of one needs
/// no slots.
///
/// There is no closing barrier.
template <class T>
int Getf2Team(const LuPanel<T>& panel, int first, int end, const Team& team,
              const PivotSlots<T>* slots);

}  // namespace qlapack
