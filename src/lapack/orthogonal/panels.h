// The reflectors that a factorization left, in panels that are made ready one by one.
#pragma once

#include <array>
#include <optional>

#include "frame/buffer.h"
#include "gemm/worker.h"
#include "householder/reflector_product.h"

namespace qlapack {

/// H = H(0) H(1) ..., where H(p) is the product of `width` reflectors. The first panel holds the
/// longest ones: for a backward factorization, those in the last columns.
template <class T>
class ReflectorPanels {
 public:
  static constexpr int kMostSlots = 16;

  /// To apply H or H^H, by so many threads. The arguments are as for ReflectorProduct, and panel p
  /// is kept in slot p mod `slots`.
  ReflectorPanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                  bool isForAdjoints, int width, int slots, int threads);
  bool IsAllocated() const { return room_ != nullptr; }

  int Count() const { return (stored_.columns + width_ - 1) / width_; }
  void MakeReady(int panel);

  /// C := op(H(panel)) C, for as many rows as the longest reflectors have.
  void Apply(int panel, const View<T>& c, int thread) const;

  /// Q := H(panel) times the columns unit, unit + 1, ... of the identity.
  void Form(int panel, int unit, const View<T>& q, int thread) const;

 private:
  int RowsOf(int panel) const { return stored_.rows - panel * width_; }
  int FirstRowOf(int panel) const { return isBackward_ ? 0 : panel * width_; }
  View<T> RowsOf(int panel, const View<T>& c) const {
    return c.Block(FirstRowOf(panel), 0, RowsOf(panel), c.columns);
  }
  T* WorkOf(int thread) const {
    return room_.get() + slots_ * slotSize_ + thread * ReflectorProduct<T>::WorkSize(stored_.rows);
  }

  const Op op_;
  const View<const T> stored_;
  const bool isBackward_;
  const T* const tau_;
  const bool isForAdjoints_;
  const int width_;
  const int slots_;
  const std::int64_t slotSize_;
  const Buffer<T> room_;
  std::array<std::optional<ReflectorProduct<T>>, kMostSlots> ready_;
};

/// Whether the reflectors, all in one panel, and the work with them find room on the stack.
template <class T>
bool FitsStack(int order, int reflectors) {
  const std::int64_t size =
      ReflectorProduct<T>::Room(order, reflectors) + ReflectorProduct<T>::WorkSize(order);
  return size * static_cast<std::int64_t>(sizeof(T)) <= kStackBytes;
}

}  // namespace qlapack
