/*
 * Prepares the reflectors of a factorization panel by panel, then applies them or forms columns of
 * Q. MakeReady builds a panel's product in one of a few slots used in turn. Apply and Form read it
 * there unchecked, so they must come after it and before the slot's next use.
 */
#include "lapack/orthogonal/panels.h"

#include <algorithm>

namespace qlapack {
namespace {

template <class T>
void FillWithZeros(const View<T>& c) {
  // For an adjoint view, the rows as seen are the stored columns, so the bounds swap.
  const auto& [data, rows, columns, ld, isAdjoint, packed] = c;
  for (std::int64_t j = 0; j < (isAdjoint ? rows : columns); ++j) {
    std::fill_n(data + j * ld, isAdjoint ? columns : rows, T(0));
  }
}

}  // namespace

// room_ is sized from slots_ and slotSize_, so these must stay declared before it.
template <class T>
ReflectorPanels<T>::ReflectorPanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                                    bool isForAdjoints, int width, int slots, int threads)
    : op_(op),
      stored_(stored),
      isBackward_(isBackward),
      tau_(tau),
      isForAdjoints_(isForAdjoints),
      width_(width),
      slots_(std::min(slots, kMostSlots)),
      slotSize_(ReflectorProduct<T>::Room(stored.rows, width)),
      room_(AllocateBuffer<T>(slots_ * slotSize_ +
                              threads * ReflectorProduct<T>::WorkSize(stored.rows))) {}

template <class T>
void ReflectorPanels<T>::MakeReady(int panel) {
  const int before = panel * width_;
  const int count = std::min(width_, stored_.columns - before);
  // With 100 columns and a width of 32, panel 3 has 4 columns, from 96 on, or from 0 if backward.
  const int first = isBackward_ ? stored_.columns - before - count : before;
  const int slot = panel % slots_;
  ready_[slot].emplace(op_, stored_.Block(FirstRowOf(panel), first, RowsOf(panel), count),
                       isBackward_, tau_ + first, isForAdjoints_, room_.get() + slot * slotSize_);
}

template <class T>
void ReflectorPanels<T>::Apply(int panel, const View<T>& c, int thread) const {
  ready_[panel % slots_]->Apply(RowsOf(panel, c), WorkOf(thread));
}

template <class T>
void ReflectorPanels<T>::Form(int panel, int unit, const View<T>& q, int thread) const {
  // The panel's reflectors don't reach these rows, so they stay as in the identity: zero, if
  // `unit` is among the panel's own rows.
  const int others = q.rows - RowsOf(panel);
  FillWithZeros(q.Block(isBackward_ ? RowsOf(panel) : 0, 0, others, q.columns));
  ready_[panel % slots_]->Form(unit - FirstRowOf(panel), RowsOf(panel, q), WorkOf(thread));
}

#define QLAPACK_DEFINE(letter, T) template class ReflectorPanels<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
