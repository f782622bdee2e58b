// P L U of a tall block, with partial pivoting: by a team of threads, by one thread, and by as many
// as suit the block.
#pragma once

#include "frame/buffer.h"
#include "frame/element.h"
#include "frame/threads.h"
#include "teams/team.h"

namespace qlapack {

/// The block to factor.
template <class T>
struct LuPanel {
  int rows;
  int columns;
  T* a;
  int lda;
  int* ipiv;  ///< receives the interchanges, 1-based and relative to the panel's first row
};

/// Where the members of a team tell each other their candidates for a pivot.
template <class T>
class PivotSlots {
 public:
  explicit PivotSlots(int members) : slots_(AllocateBuffer<Slot>(members)) {}

  bool IsAllocated() const { return slots_ != nullptr; }

 private:
  struct alignas(64) Slot {
    Real<T> magnitude;
    int row;
  };

  const Buffer<Slot> slots_;
};

/// Factors the panel with all members of a team in an open parallel region. Blocks of up to
/// `leafWidth` columns are not split any further. Returns INFO, to the leader only.
///
/// There is no closing barrier: members that go on to read the panel wait first.
template <class T>
int Getrf2TeamRecursive(const LuPanel<T>& panel, int leafWidth, const Team& team,
                        PivotSlots<T>& slots);

/// The same on the calling thread alone.
template <class T>
int Getrf2Alone(const LuPanel<T>& panel);

/// The same in a parallel region of its own, with a team that suits the panel. Panels that are not
/// taller than wide are factored by the reference routine. Returns INFO.
template <class T>
int Getrf2TeamThread(const LuPanel<T>& panel, ThreadBudget budget);

}  // namespace qlapack
