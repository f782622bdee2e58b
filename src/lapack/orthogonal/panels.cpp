#include "lapack/orthogonal/panels.h"

#include <algorithm>

namespace qlapack {

template <class T>
ReflectorPanels<T>::ReflectorPanels(const Operand<T>& stored, bool isBackward, const T* tau,
                                    int width, int slots, bool isForAdjoints)
    : stored_(stored),
      isBackward_(isBackward),
      tau_(tau),
      width_(width),
      slots_(std::min(slots, kMostSlots)),
      isForAdjoints_(isForAdjoints),
      vectors_(std::int64_t{stored.rows} * width),
      room_(AllocateBuffer<T>(slots_ * (3 * vectors_ + std::int64_t{width} * width))) {}

template <class T>
void ReflectorPanels<T>::MakeReady(int panel) {
  const int rows = RowsOf(panel);
  const int before = panel * width_;
  const int count = std::min(width_, stored_.columns - before);
  const int first = isBackward_ ? stored_.columns - before - count : before;

  T* const v = room_.get() + panel % slots_ * (3 * vectors_ + std::int64_t{width_} * width_);
  T* const packed = v + vectors_;
  T* const t = packed + 2 * vectors_;
  WriteOutReflectors<T>(stored_.Block(FirstRowOf(panel), first, rows, count), isBackward_, v);
  FormT(rows, count, v, tau_ + first, isBackward_, t);
  ready_[panel % slots_].emplace(View<const T>{v, rows, count, rows}, t, isForAdjoints_, packed);
}

template <class T>
void ReflectorPanels<T>::Apply(int panel, Op op, const View<T>& c, T* work) const {
  ready_[panel % slots_]->Apply(op, c.Block(FirstRowOf(panel), 0, RowsOf(panel), c.columns), work);
}

#define QLAPACK_DEFINE(letter, T) template class ReflectorPanels<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
