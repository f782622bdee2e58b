// What a tile of the matrix product holds in registers: rows of A and of C, and the numbers of B
// that multiply them.
#pragma once

#include <cstring>

#include "vectors/simd.h"

namespace qlapack {

/// The numbers of one step of B, each of which multiplies whole vectors. Processors differ in where
/// such a factor comes from at no cost: a lane of a register, or memory. Of several vectors of them
/// the last is read as a whole.
template <class E, int Count>
class Factors {
 public:
#if defined(__aarch64__)
  explicit Factors(const E* numbers) {
    if constexpr (Count < kLanes<E>) {
      using Bits = std::conditional_t<Count * sizeof(E) == 8, double, float>;
      Bits bits;
      std::memcpy(&bits, numbers, sizeof bits);
      vectors_[0] = reinterpret_cast<Wide<E>>(Wide<Bits>{bits});
    } else {
      Unroll<kVectors>([&](auto i) { vectors_[i] = Load(numbers + i * kLanes<E>); });
    }
  }

  /// sum + x f, f being factor I.
  template <int I>
  E AddProduct(E sum, E x) const {
    return Fma(x, vectors_[I / kLanes<E>][I % kLanes<E>], sum);
  }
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
  template <int I, class V>
  V AddProduct(V sum, V x) const {
    return Fma(x, Broadcast<E, sizeof(V)>(numbers_[I]), sum);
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

/// A few consecutive rows of one column, in registers of so many bytes.
template <class T, int Bytes = sizeof(Wide<Real<T>>)>
struct Rows {
  static constexpr int kCount = Bytes / sizeof(T);
  static constexpr int kFusedSteps = 1;

  // The first product is added to -0, and so keeps its sign if it is 0.
  Vector<T, Bytes> values = Broadcast<T, Bytes>(T(-0.0));

  static Rows Zero() { return {Vector<T, Bytes>{}}; }
  static Rows From(const T* x) { return {Load<T, Bytes>(x)}; }
  /// The first `Count` rows from x, the others from y. Reads a whole vector up to where these end
  /// and from where those begin.
  template <int Count>
  static Rows From(const T* x, const T* y) {
    return {Shuffle<T>(Load(x), Load(y - Count), [](int i) { return i < Count ? i : kCount + i; })};
  }
  void To(T* x) const { Store<T, Bytes>(x, values); }
  void Conjugate() {}

  /// Adds x f, f being factor I.
  template <int I, int Step, bool ConjugateX, class Factors>
  void AddProduct(const Rows& x, const Factors& factors) {
    values = factors.template AddProduct<I>(values, x.values);
  }
};

#if defined(__ARM_FEATURE_COMPLEX)
template <class E>
struct Rows<std::complex<E>, sizeof(Wide<E>)> {
  static constexpr int kCount = kLanes<E> / 2;
  static constexpr int kFusedSteps = 2;

  Wide<E> pairs = {};

  static Rows Zero() { return {}; }
  static Rows From(const std::complex<E>* x) { return {Load(reinterpret_cast<const E*>(x))}; }
  void To(std::complex<E>* x) const { Store(reinterpret_cast<E*>(x), pairs); }
  void Conjugate() {
    for (int i = 1; i < kLanes<E>; i += 2) pairs[i] = -pairs[i];
  }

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
#endif

template <class E, int Bytes>
struct Rows<std::complex<E>, Bytes> {
  static constexpr int kCount = Bytes / sizeof(E);
  static constexpr int kFusedSteps = 2;

  // Apart, so that a factor's parts multiply whole vectors. The rows are in the order that
  // separates and joins them at the least cost: within 16 bytes.
  using V = Vector<E, Bytes>;
  V real = {};
  V imag = {};

  static Rows Zero() { return {}; }
  static Rows From(const std::complex<E>* x) {
    if constexpr (kCount == 1) {
      return {x->real(), x->imag()};
    } else {
      return From<kCount / 2>(x, x + kCount / 2);
    }
  }
  template <int Count>
  static Rows From(const std::complex<E>* x, const std::complex<E>* y) {
    static_assert(Count == kCount / 2);
    const V low = Load<E, Bytes>(reinterpret_cast<const E*>(x));
    const V high = Load<E, Bytes>(reinterpret_cast<const E*>(y));
    return {Separate<0>(low, high), Separate<1>(low, high)};
  }
  void To(std::complex<E>* x) const {
    if constexpr (kCount == 1) {
      *x = {real, imag};
    } else {
      Store<E, Bytes>(reinterpret_cast<E*>(x), Join<0>(real, imag));
      Store<E, Bytes>(reinterpret_cast<E*>(x) + kCount, Join<1>(real, imag));
    }
  }
  void Conjugate() { imag = -imag; }

  /// The first step adds Re(x) f, the second the rest of x f or of conj(x) f.
  template <int I, int Step, bool ConjugateX, class Factors>
  void AddProduct(const Rows& x, const Factors& factors) {
    if constexpr (Step == 0) {
      real = factors.template AddProduct<2 * I>(real, x.real);
      imag = factors.template AddProduct<2 * I + 1>(imag, x.real);
    } else {
      const V signedImag = ConjugateX ? -x.imag : x.imag;
      real = factors.template AddProduct<2 * I + 1>(real, -signedImag);
      imag = factors.template AddProduct<2 * I>(imag, signedImag);
    }
  }

 private:
  static constexpr int kUnit = 16 / sizeof(E);

  template <int Part>
  static V Separate(V low, V high) {
    return Shuffle<E, Bytes>(low, high, [](int i) {
      const int fromHigh = i % kUnit / (kUnit / 2);
      return i / kUnit * kUnit + fromHigh * kCount + i % (kUnit / 2) * 2 + Part;
    });
  }
  template <int Half>
  static V Join(V real, V imag) {
    return Shuffle<E, Bytes>(real, imag, [](int i) {
      return i / kUnit * kUnit + i % 2 * kCount + i % kUnit / 2 + Half * (kUnit / 2);
    });
  }
};

}  // namespace qlapack
