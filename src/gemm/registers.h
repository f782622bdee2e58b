// What a tile of the matrix product holds in registers: rows of A and of C, and the numbers of B
// that multiply them.
#pragma once

#include "vectors/simd.h"

namespace qlapack {

/// The numbers of one step of B, each of which multiplies whole vectors. Processors differ in where
/// such a factor comes from at no cost: a lane of a register, or memory. Whole vectors are read.
template <class E, int Count>
class Factors {
 public:
#if defined(__aarch64__)
  explicit Factors(const E* numbers) {
    Unroll<kVectors>([&](auto i) { vectors_[i] = Load(numbers + i * kLanes<E>); });
  }

  /// sum + x f, f being factor I.
  template <int I>
  Wide<E> AddProduct(Wide<E> sum, Wide<E> x) const {
    constexpr int lane = I % kLanes<E>;
    const Wide<E> factors = vectors_[I / kLanes<E>];
#if defined(__ARM_FEATURE_FP16_VECTOR_ARITHMETIC)
    if constexpr (std::is_same_v<E, Half>) {  // The compiler would copy the lane to all others.
      asm("fmla %0.8h, %1.8h, %2.h[%3]" : "+w"(sum) : "w"(x), "x"(factors), "i"(lane));
      return sum;
    }
#endif
    return Fma(x, Broadcast<E>(factors[lane]), sum);
  }
  /// Factor I in all lanes.
  template <int I>
  Wide<E> Get() const {
    return Broadcast<E>(vectors_[I / kLanes<E>][I % kLanes<E>]);
  }

#if defined(__ARM_FEATURE_COMPLEX)
  /// The complex numbers sum + Re(x) f, f being complex factor I.
  template <int I>
  Wide<E> AddRealPart(Wide<E> sum, Wide<E> x) const {
    if constexpr (std::is_same_v<E, double>) {
      return vcmlaq_f64(sum, x, vectors_[I]);
    } else {
      return vcmlaq_laneq_f32(sum, x, vectors_[I / 2], I % 2);
    }
  }

  /// The complex numbers sum + i Im(x) f, or sum - i Im(x) f if x is conjugated.
  template <int I, bool ConjugateX>
  Wide<E> AddImaginaryPart(Wide<E> sum, Wide<E> x) const {
    if constexpr (std::is_same_v<E, double>) {
      return ConjugateX ? vcmlaq_rot270_f64(sum, x, vectors_[I])
                        : vcmlaq_rot90_f64(sum, x, vectors_[I]);
    } else {
      return ConjugateX ? vcmlaq_rot270_laneq_f32(sum, x, vectors_[I / 2], I % 2)
                        : vcmlaq_rot90_laneq_f32(sum, x, vectors_[I / 2], I % 2);
    }
  }
#endif

 private:
  static constexpr int kVectors = (Count + kLanes<E> - 1) / kLanes<E>;
  Wide<E> vectors_[kVectors];
#else
  explicit Factors(const E* numbers) : numbers_(numbers) {}

  /// sum + x f, f being factor I.
  template <int I>
  Wide<E> AddProduct(Wide<E> sum, Wide<E> x) const {
    return Fma(x, Get<I>(), sum);
  }
  /// Factor I in all lanes.
  template <int I>
  Wide<E> Get() const {
    return Broadcast(numbers_[I]);
  }

 private:
  const E* numbers_;
#endif
};

/// A few consecutive rows of one column, in registers.
template <class T>
struct Rows {
  static constexpr int kCount = kLanes<T>;
  static constexpr int kFusedSteps = 1;

  // The first product is added to -0, and so keeps its sign if it is 0.
  Wide<T> values = Broadcast(T(-0.0));

  static Rows From(const T* x) { return {Load(x)}; }
  /// The first `Count` rows from x, the others from y. Reads a whole vector up to where these end
  /// and from where those begin.
  template <int Count>
  static Rows From(const T* x, const T* y) {
    return {Shuffle<T>(Load(x), Load(y - Count), [](int i) { return i < Count ? i : kCount + i; })};
  }
  void To(T* x) const { Store(x, values); }

  /// Adds x f, f being factor I.
  template <int I, int Step, bool ConjugateX, class Factors>
  void AddProduct(const Rows& x, const Factors& factors) {
    values = factors.template AddProduct<I>(values, x.values);
  }
};

#if defined(__ARM_FEATURE_COMPLEX)
template <class E>
struct Rows<std::complex<E>> {
  static constexpr int kCount = kLanes<E> / 2;
  static constexpr int kFusedSteps = 2;

  Wide<E> pairs = {};

  static Rows From(const std::complex<E>* x) { return {Load(reinterpret_cast<const E*>(x))}; }
  void To(std::complex<E>* x) const { Store(reinterpret_cast<E*>(x), pairs); }

  /// The first step adds Re(x) f, the second the rest of x f or of conj(x) f.
  template <int I, int Step, bool ConjugateX, class Factors>
  void AddProduct(const Rows& x, const Factors& factors) {
    if constexpr (Step == 0) {
      pairs = factors.template AddRealPart<I>(pairs, x.pairs);
    } else {
      pairs = factors.template AddImaginaryPart<I, ConjugateX>(pairs, x.pairs);
    }
  }
};
#else
template <class E>
struct Rows<std::complex<E>> {
  static constexpr int kCount = kLanes<E>;
  static constexpr int kFusedSteps = 2;

  // Apart, so that a factor's parts multiply whole vectors. The rows are in the order that
  // separates and joins them at the least cost: within 16 bytes.
  Wide<E> real = {};
  Wide<E> imag = {};

  static Rows From(const std::complex<E>* x) { return From<kCount / 2>(x, x + kCount / 2); }
  template <int Count>
  static Rows From(const std::complex<E>* x, const std::complex<E>* y) {
    static_assert(Count == kCount / 2);
    const Wide<E> low = Load(reinterpret_cast<const E*>(x));
    const Wide<E> high = Load(reinterpret_cast<const E*>(y));
    return {Separate<0>(low, high), Separate<1>(low, high)};
  }
  void To(std::complex<E>* x) const {
    Store(reinterpret_cast<E*>(x), Join<0>(real, imag));
    Store(reinterpret_cast<E*>(x) + kCount, Join<1>(real, imag));
  }

  /// The first step adds Re(x) f, the second the rest of x f or of conj(x) f.
  template <int I, int Step, bool ConjugateX, class Factors>
  void AddProduct(const Rows& x, const Factors& factors) {
    if constexpr (Step == 0) {
      real = factors.template AddProduct<2 * I>(real, x.real);
      imag = factors.template AddProduct<2 * I + 1>(imag, x.real);
    } else {
      const Wide<E> signedImag = ConjugateX ? -x.imag : x.imag;
      real = factors.template AddProduct<2 * I + 1>(real, -signedImag);
      imag = factors.template AddProduct<2 * I>(imag, signedImag);
    }
  }

 private:
  static constexpr int kUnit = 16 / sizeof(E);

  template <int Part>
  static Wide<E> Separate(Wide<E> low, Wide<E> high) {
    return Shuffle<E>(low, high, [](int i) {
      const int fromHigh = i % kUnit / (kUnit / 2);
      return i / kUnit * kUnit + fromHigh * kCount + i % (kUnit / 2) * 2 + Part;
    });
  }
  template <int Half>
  static Wide<E> Join(Wide<E> real, Wide<E> imag) {
    return Shuffle<E>(real, imag, [](int i) {
      return i / kUnit * kUnit + i % 2 * kCount + i % kUnit / 2 + Half * (kUnit / 2);
    });
  }
};
#endif

}  // namespace qlapack
