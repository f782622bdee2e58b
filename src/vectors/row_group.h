/*
 * Keeps a run of column elements in registers, so that a kernel can load it once, scale it,
 * subtract multiples of other runs from it, and write it back only at the end.
 */
#pragma once

#include "vectors/products.h"

namespace qlapack {

/// Consecutive elements of a column, in registers.
template <class T, int Vectors>
class RowGroup {
  using R = Real<T>;

 public:
  static constexpr int kCount = Vectors * kElements<T>;

  // Leaves the registers unset; assign a loaded group before using them.
  RowGroup() = default;
  explicit RowGroup(const T* x) {
    for (int i = 0; i < Vectors; ++i) vectors_[i] = LoadElements(x + i * kElements<T>);
  }
  void To(T* x) const {
    for (int i = 0; i < Vectors; ++i) StoreElements(x + i * kElements<T>, vectors_[i]);
  }

  void Multiply(const T& factor) {
    for (Wide<R>& x : vectors_) x = Addend<T>(x).Times(Factor<T>(factor));
  }
  void SubtractProduct(const T& factor, const RowGroup& other) {
    for (int i = 0; i < Vectors; ++i) {
      vectors_[i] = Addend<T>(other.vectors_[i]).SubtractFrom(vectors_[i], Factor<T>(factor));
    }
  }

 private:
  Wide<R> vectors_[Vectors];
};

}  // namespace qlapack
