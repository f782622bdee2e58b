// The reflectors of a factorization in panels that are made ready one by one, for several threads.
#pragma once

#include <algorithm>

#include "householder/reflector_product.h"
#include "householder/wide_panels.h"

namespace qlapack {

/// H = H(0) H(1) ..., where H(p) is the product of `width` reflectors: whole groups, unless there
/// is only one panel.
template <class T>
class ReflectorPanels {
  using Product = ReflectorProduct<T>;

 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(int rows, int width, int slots, int threads) {
    if (AreWide(rows, width)) return WidePanels<T>::Room(rows, width, slots, threads);
    return threads * Product::WorkSize(rows) +
           Product::Room(rows, slots * Product::GroupsOf(width));
  }

  /// The arguments are as for ReflectorProduct. Panel p takes the place of panel p - slots.
  ReflectorPanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                  bool isForAdjoints, int width, int slots, int threads, T* room)
      : areWide_(AreWide(stored.rows, width)),
        count_((stored.columns + width - 1) / width),
        groups_(Product::GroupsOf(stored.columns)),
        groupsOfPanel_(Product::GroupsOf(width)),
        workSize_(Product::WorkSize(stored.rows)),
        work_(room),
        product_(op, stored, isBackward, tau, isForAdjoints, slots * groupsOfPanel_,
                 room + threads * workSize_),
        wide_(op, stored, isBackward, tau, isForAdjoints, width, slots, threads, room) {}

  int Count() const { return count_; }
  void MakeReady(int panel) const {
    areWide_ ? wide_.MakeReady(panel) : product_.MakeReady(GroupsOf({panel, panel + 1}));
  }

  /// Whether all numbers of a ready panel are.
  bool IsFinite(int panel) const {
    return areWide_ ? wide_.IsFinite(panel) : product_.AreFinite(GroupsOf({panel, panel + 1}));
  }

  /// C := op(H(panels)) C.
  void Apply(Range panels, const View<T>& c, int thread) const {
    areWide_ ? wide_.Apply(panels, c, thread)
             : product_.Apply(GroupsOf(panels), c, work_ + thread * workSize_);
  }

  /// Q := H(panel) times the columns unit, unit + 1, ... of the identity.
  void Form(int panel, int unit, const View<T>& q, int thread) const {
    areWide_ ? wide_.Form(panel, unit, q, thread)
             : product_.Form(GroupsOf({panel, panel + 1}), unit, q, work_ + thread * workSize_);
  }

 private:
  static bool AreWide(int rows, int width) {
    return width == WidePanels<T>::kWidth && WidePanels<T>::AreFor(rows);
  }

  Range GroupsOf(Range panels) const {
    return {panels.begin * groupsOfPanel_,
            std::min<std::int64_t>(panels.end * groupsOfPanel_, groups_)};
  }

  const bool areWide_;
  const int count_;
  const int groups_;
  const int groupsOfPanel_;
  const std::int64_t workSize_;
  T* const work_;
  const Product product_;
  const WidePanels<T> wide_;
};

}  // namespace qlapack
