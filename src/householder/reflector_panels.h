// The reflectors of a factorization in panels that are made ready one by one, for several threads.
#pragma once

#include "householder/reflector_product.h"

namespace qlapack {

/// H = H(0) H(1) ..., where H(p) is the product of `width` reflectors: whole groups, unless there
/// is only one panel.
template <class T>
class ReflectorPanels {
  using Product = ReflectorProduct<T>;

 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(int rows, int width, int slots, int threads) {
    return threads * Product::WorkSize(rows) +
           Product::Room(rows, slots * Product::GroupsOf(width));
  }

  /// The arguments are as for ReflectorProduct. Panel p takes the place of panel p - slots.
  ReflectorPanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                  bool isForAdjoints, int width, int slots, int threads, T* room)
      : count_((stored.columns + width - 1) / width),
        groups_(Product::GroupsOf(stored.columns)),
        groupsOfPanel_(Product::GroupsOf(width)),
        workSize_(Product::WorkSize(stored.rows)),
        work_(room),
        product_(op, stored, isBackward, tau, isForAdjoints, slots * groupsOfPanel_,
                 room + threads * workSize_) {}

  int Count() const { return count_; }
  void MakeReady(int panel) const { product_.MakeReady(GroupsOf({panel, panel + 1})); }

  /// C := op(H(panels)) C.
  void Apply(Range panels, const View<T>& c, int thread) const {
    product_.Apply(GroupsOf(panels), c, work_ + thread * workSize_);
  }

  /// Q := H(panel) times the columns unit, unit + 1, ... of the identity.
  void Form(int panel, int unit, const View<T>& q, int thread) const {
    product_.Form(GroupsOf({panel, panel + 1}), unit, q, work_ + thread * workSize_);
  }

 private:
  Range GroupsOf(Range panels) const {
    return {panels.begin * groupsOfPanel_,
            std::min<std::int64_t>(panels.end * groupsOfPanel_, groups_)};
  }

  const int count_;
  const int groups_;
  const int groupsOfPanel_;
  const std::int64_t workSize_;
  T* const work_;
  const Product product_;
};

}  // namespace qlapack
