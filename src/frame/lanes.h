/*
 * Keeps Count numbers in vectors so that one operation advances them all. Load gathers strided
 * elements, Multiply and Subtract work on every lane, loaded or not, and Store scatters results
 * back. Only Load and Store take a range, which must lie within 0 to Count.
 */
#pragma once

#include <cstdint>

#include "frame/element.h"

namespace qlapack {

/// Numbers that go through the same steps side by side, in vectors of the compiler's. Those of
/// complex numbers hold the real and the imaginary parts apart.
template <class T, int Count>
class Lanes {
 public:
  static constexpr int kCount = Count;

  /// Number i comes from, and goes to, x[i * step].
  void Load(const T* x, std::int64_t step, int begin, int end) {
    // Lanes outside begin to end become zero, and x isn't read for them.
    Vector values = {};
    for (int i = begin; i < end; ++i) values[i] = x[i * step];
    values_ = values;
  }
  void Store(T* x, std::int64_t step, int begin, int end) const {
    for (int i = begin; i < end; ++i) x[i * step] = values_[i];
  }

  T operator[](int i) const { return values_[i]; }
  void Set(int i, T value) { values_[i] = value; }
  void Multiply(T factor) { values_ *= factor; }
  void Subtract(T factor, const Lanes& other) { values_ -= factor * other.values_; }

 private:
  using Vector [[gnu::vector_size(Count * sizeof(T))]] = T;
  Vector values_ = {};
};

template <class R, int Count>
class Lanes<std::complex<R>, Count> {
 public:
  using T = std::complex<R>;
  static constexpr int kCount = Count;

  void Load(const T* x, std::int64_t step, int begin, int end) {
    Vector real = {};
    Vector imag = {};
    for (int i = begin; i < end; ++i) {
      real[i] = x[i * step].real();
      imag[i] = x[i * step].imag();
    }
    real_ = real;
    imag_ = imag;
  }
  void Store(T* x, std::int64_t step, int begin, int end) const {
    for (int i = begin; i < end; ++i) x[i * step] = (*this)[i];
  }

  T operator[](int i) const { return {real_[i], imag_[i]}; }
  void Set(int i, T value) {
    real_[i] = value.real();
    imag_[i] = value.imag();
  }
  void Multiply(T factor) {
    // The imaginary part needs the old real part: (1 + 2i) times i is -2 + i, but would be -2 - 2i
    // with the new one.
    const Vector old = real_;
    real_ = factor.real() * real_ - factor.imag() * imag_;
    imag_ = factor.real() * imag_ + factor.imag() * old;
  }
  void Subtract(T factor, const Lanes& other) {
    // `other` must be a different object: real_ changes here before the next line reads
    // other.real_.
    real_ += factor.imag() * other.imag_ - factor.real() * other.real_;
    imag_ -= factor.real() * other.imag_ + factor.imag() * other.real_;
  }

 private:
  using Vector [[gnu::vector_size(Count * sizeof(R))]] = R;
  Vector real_ = {};
  Vector imag_ = {};
};

}  // namespace qlapack
