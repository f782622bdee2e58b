// The reflectors that a factorization left, in panels that are made ready one by one.
#pragma once

#include <array>
#include <optional>

#include "frame/buffer.h"
#include "householder/block_reflector.h"

namespace qlapack {

/// H = H(0) H(1) ..., where H(p) is the product of `width` reflectors. The first panel holds the
/// longest ones: for a backward factorization, those in the last columns.
template <class T>
class ReflectorPanels {
 public:
  static constexpr int kMostSlots = 16;

  /// `stored` holds the reflectors as columns: for a row factorization, the adjoint view of A.
  /// `isForAdjoints` is as for BlockReflector. Panel p is kept in slot p mod `slots`.
  ReflectorPanels(const Operand<T>& stored, bool isBackward, const T* tau, int width, int slots,
                  bool isForAdjoints);
  bool IsAllocated() const { return room_ != nullptr; }

  int Count() const { return (stored_.columns + width_ - 1) / width_; }
  void MakeReady(int panel);

  /// C := op(H(panel)) C, for as many rows as the longest reflectors have. `work` has room for
  /// 2 * width elements for each column of C.
  void Apply(int panel, Op op, const View<T>& c, T* work) const;

 private:
  int RowsOf(int panel) const { return stored_.rows - panel * width_; }
  std::int64_t FirstRowOf(int panel) const {
    return isBackward_ ? 0 : std::int64_t{panel} * width_;
  }

  const View<const T> stored_;
  const bool isBackward_;
  const T* const tau_;
  const int width_;
  const int slots_;
  const bool isForAdjoints_;
  const std::int64_t vectors_;  // the elements of V in the longest panel
  const Buffer<T> room_;        // for each slot V, its packed form, and T
  std::array<std::optional<BlockReflector<T>>, kMostSlots> ready_;
};

}  // namespace qlapack
