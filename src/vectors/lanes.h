/*
 * Gathers strided numbers into vectors, scales them or adds multiples of another set lane by lane,
 * and scatters them back. The range from begin to end lets a partly filled set take the same
 * arithmetic as a full one. The complex form rests on two real ones, so its products need no
 * shuffling inside a vector.
 */
#pragma once

#include <algorithm>
#include <cstdint>

#include "vectors/simd.h"

namespace qlapack {

/// Real numbers that go through the same steps side by side.
template <class T, int Count>
class Lanes {
 public:
  static constexpr int kCount = Count;

  /// Number i comes from, and goes to, x[i * step].
  void Load(const T* x, std::int64_t step, int begin, int end) {
    // Starts from zeros, so lanes outside the range hold 0 afterwards, not their old values.
    Lanes loaded;
    for (int i = begin; i < end; ++i) loaded.Set(i, x[i * step]);
    *this = loaded;
  }
  void Store(T* x, std::int64_t step, int begin, int end) const {
    for (int i = begin; i < end; ++i) x[i * step] = (*this)[i];
  }

  T operator[](int i) const { return parts_[i / kEach][i % kEach]; }
  void Set(int i, T value) { parts_[i / kEach][i % kEach] = value; }

  void Multiply(T factor) {
    for (Part& part : parts_) part *= factor;
  }
  void Subtract(T factor, const Lanes& other) { Add(-factor, other); }
  void Add(T factor, const Lanes& other) {
    // Spreads the factor over all lanes; subtracting zero, unlike adding it, keeps a factor of -0.
    const Part factors = factor - Part{};
    for (int i = 0; i < kParts; ++i) parts_[i] = Fma(factors, other.parts_[i], parts_[i]);
  }

 private:
  static constexpr int kBytes = std::min<int>(Count * sizeof(T), kVectorBytes);
  static constexpr int kEach = kBytes / sizeof(T);
  // Count must be a multiple of kEach, or the last numbers would have no part: 8 doubles in
  // 16-byte vectors give kEach = 2 and four parts.
  static constexpr int kParts = Count / kEach;
  using Part = Vector<T, kBytes>;

  Part parts_[kParts] = {};
};

/// Complex ones: the real and the imaginary parts lie apart.
template <class R, int Count>
class Lanes<std::complex<R>, Count> {
 public:
  using T = std::complex<R>;
  static constexpr int kCount = Count;

  void Load(const T* x, std::int64_t step, int begin, int end) {
    const R* const parts = reinterpret_cast<const R*>(x);
    real_.Load(parts, 2 * step, begin, end);
    imag_.Load(parts + 1, 2 * step, begin, end);
  }
  void Store(T* x, std::int64_t step, int begin, int end) const {
    R* const parts = reinterpret_cast<R*>(x);
    real_.Store(parts, 2 * step, begin, end);
    imag_.Store(parts + 1, 2 * step, begin, end);
  }

  T operator[](int i) const { return {real_[i], imag_[i]}; }
  void Set(int i, T value) {
    real_.Set(i, value.real());
    imag_.Set(i, value.imag());
  }

  void Multiply(T factor) {
    // The imaginary part still needs the real part from before the next line overwrites it.
    const Lanes<R, Count> old = real_;
    real_.Multiply(factor.real());
    real_.Add(-factor.imag(), imag_);
    imag_.Multiply(factor.real());
    imag_.Add(factor.imag(), old);
  }
  void Subtract(T factor, const Lanes& other) {
    // `other` must be a different object, since its real part is read again after this one's has
    // changed.
    real_.Subtract(factor.real(), other.real_);
    real_.Add(factor.imag(), other.imag_);
    imag_.Subtract(factor.real(), other.imag_);
    imag_.Subtract(factor.imag(), other.real_);
  }

 private:
  Lanes<R, Count> real_;
  Lanes<R, Count> imag_;
};

}  // namespace qlapack
