#pragma once

#include <cstdint>

#include "vectors/simd.h"

namespace qlapack {

/// Consecutive elements of a column, in registers. Complex numbers stay as they lie in memory, in
/// pairs.
template <class T, int Vectors>
class RowGroup {
  using R = Real<T>;
  static constexpr int kEach = kLanes<R> / (sizeof(T) / sizeof(R));

 public:
  static constexpr int kCount = Vectors * kEach;

  RowGroup() = default;
  explicit RowGroup(const T* x) {
    for (int i = 0; i < Vectors; ++i) vectors_[i] = Load(reinterpret_cast<const R*>(x + i * kEach));
  }
  void To(T* x) const {
    for (int i = 0; i < Vectors; ++i) Store(reinterpret_cast<R*>(x + i * kEach), vectors_[i]);
  }

  void Multiply(T factor) {
    const RowGroup old = *this;
    for (Wide<R>& x : vectors_) x *= Broadcast(std::real(factor));
    if constexpr (kIsComplex<T>) AddTurned(factor.imag(), old);
  }
  void AddProduct(T factor, const RowGroup& other) {
    const Wide<R> real = Broadcast(std::real(factor));
    for (int i = 0; i < Vectors; ++i) vectors_[i] = Fma(other.vectors_[i], real, vectors_[i]);
    if constexpr (kIsComplex<T>) AddTurned(factor.imag(), other);
  }

  /// Raises each lane of `sizes` to that of the group's elements: |Re| + |Im|. NaN counts nothing.
  void RaiseToSizes(Wide<R>& sizes) const {
    for (const Wide<R>& x : vectors_) {
      Wide<R> size = x < 0 ? -x : x;
      if constexpr (kIsComplex<T>) size += Swapped(size);
      sizes = size > sizes ? size : sizes;
    }
  }

 private:
  static Wide<R> Swapped(Wide<R> x) {
    return Shuffle<R>(x, x, [](int i) { return i ^ 1; });
  }
  /// i x: the pairs (-Im x, Re x).
  static Wide<R> Turned(Wide<R> x) {
    return Shuffle<R>(x, -x, [](int i) { return i % 2 == 0 ? kLanes<R> + i + 1 : i - 1; });
  }
  void AddTurned(R factor, const RowGroup& x) {
    const Wide<R> factors = Broadcast(factor);
    for (int i = 0; i < Vectors; ++i) {
      vectors_[i] = Fma(Turned(x.vectors_[i]), factors, vectors_[i]);
    }
  }

  Wide<R> vectors_[Vectors];
};

}  // namespace qlapack
