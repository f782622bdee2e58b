// How to multiply elements of a matrix, and add up the products.
//
// A vector of complex products takes two multiply-adds, and nothing else inside a loop: one by the
// real part of a factor, one by the imaginary part. What the latter gives has to be turned by i.
// Some processors do so on the way; for others either the vector is turned before it meets many
// factors (Addend), or the sum of many products is turned in the end (SumOfMultiples, DotProducts).
#pragma once

#include <cstdint>
#include <cstring>

#include "vectors/elements.h"

namespace qlapack {

#if defined(__ARM_FEATURE_COMPLEX)
inline constexpr bool kMultipliesPairs = true;

// Each term of a product is rounded for itself.

/// sum + conj(a) b for pairs.
inline Wide<float> AddAdjointProduct(Wide<float> a, Wide<float> b, Wide<float> sum) {
  return vcmlaq_rot270_f32(vcmlaq_f32(sum, a, b), a, b);
}
inline Wide<double> AddAdjointProduct(Wide<double> a, Wide<double> b, Wide<double> sum) {
  return vcmlaq_rot270_f64(vcmlaq_f64(sum, a, b), a, b);
}

// A factor f is the first pair of its vector: the processor takes it from there for all others.

/// sum + f x
inline Wide<float> AddMultiple(Wide<float> f, Wide<float> x, Wide<float> sum) {
  return vcmlaq_rot90_laneq_f32(vcmlaq_laneq_f32(sum, x, f, 0), x, f, 0);
}
inline Wide<double> AddMultiple(Wide<double> f, Wide<double> x, Wide<double> sum) {
  return vcmlaq_rot90_f64(vcmlaq_f64(sum, x, f), x, f);
}
/// sum - f x
inline Wide<float> SubtractMultiple(Wide<float> f, Wide<float> x, Wide<float> sum) {
  return vcmlaq_rot270_laneq_f32(vcmlaq_rot180_laneq_f32(sum, x, f, 0), x, f, 0);
}
inline Wide<double> SubtractMultiple(Wide<double> f, Wide<double> x, Wide<double> sum) {
  return vcmlaq_rot270_f64(vcmlaq_rot180_f64(sum, x, f), x, f);
}
/// f x
inline Wide<float> Multiple(Wide<float> f, Wide<float> x) {
  const Wide<float> copies = Shuffle<float>(f, f, [](int lane) { return lane % 2; });
  return vcmlaq_rot90_f32(vmulq_laneq_f32(x, f, 0), copies, x);
}
inline Wide<double> Multiple(Wide<double> f, Wide<double> x) {
  return vcmlaq_rot90_f64(vmulq_laneq_f64(x, f, 0), f, x);
}
#else
inline constexpr bool kMultipliesPairs = false;
#endif

/// How many vectors a factor takes, and a sum that is turned in the end.
template <class T>
inline constexpr int kPartsApart = kMultipliesPairs ? 1 : kParts<T>;

/// A number that multiplies whole vectors.
template <class T>
struct Factor {
  Factor() = default;
  explicit Factor(const T& factor) {
    if constexpr (kPartsApart<T> == 2) {
      parts[0] = Broadcast<Real<T>>(std::real(factor));
      parts[1] = Broadcast<Real<T>>(std::imag(factor));
    } else if constexpr (std::is_same_v<T, std::complex<float>>) {
      double pair;  // moved as one number
      std::memcpy(&pair, &factor, sizeof pair);
      parts[0] = reinterpret_cast<Wide<float>>(Wide<double>{pair});
    } else if constexpr (kIsComplex<T>) {
      parts[0] = LoadElements(&factor);
    } else {
      parts[0] = Broadcast(factor);
    }
  }
  /// Element I of a vector.
  template <int I>
  static Factor Of(Wide<Real<T>> x) {
    constexpr int kTogether = kParts<T> / kPartsApart<T>;
    Factor factor;
    Unroll<kPartsApart<T>>([&](auto part) {
      constexpr int first = I * kParts<T> + part;
      factor.parts[part] =
          Shuffle<Real<T>>(x, x, [](int lane) { return first + lane % kTogether; });
    });
    return factor;
  }

  Wide<Real<T>> parts[kPartsApart<T>];
};

/// Elements x, multiples of which are added to others.
template <class T>
class Addend {
 public:
  Addend() = default;
  explicit Addend(Wide<Real<T>> x) : parts_{x} {
    if constexpr (kPartsApart<T> == 2) parts_[1] = TimesI<Real<T>>(x);
  }
  explicit Addend(const T* x) : Addend(LoadElements(x)) {}

  Wide<Real<T>> Elements() const { return parts_[0]; }

  /// sum + f x
  Wide<Real<T>> AddTo(Wide<Real<T>> sum, const Factor<T>& f) const {
    if constexpr (kIsComplex<T> && kMultipliesPairs) {
      return AddMultiple(f.parts[0], parts_[0], sum);
    } else {
      Unroll<kParts<T>>([&](auto i) { sum = Fma(parts_[i], f.parts[i], sum); });
      return sum;
    }
  }
  /// sum - f x
  Wide<Real<T>> SubtractFrom(Wide<Real<T>> sum, const Factor<T>& f) const {
    if constexpr (kIsComplex<T> && kMultipliesPairs) {
      return SubtractMultiple(f.parts[0], parts_[0], sum);
    } else {
      Unroll<kParts<T>>([&](auto i) { sum = Fma(-parts_[i], f.parts[i], sum); });
      return sum;
    }
  }
  /// f x
  Wide<Real<T>> Times(const Factor<T>& f) const {
    if constexpr (kIsComplex<T> && kMultipliesPairs) {
      return Multiple(f.parts[0], parts_[0]);
    } else {
      Wide<Real<T>> product = parts_[0] * f.parts[0];
      if constexpr (kIsComplex<T>) product = Fma(parts_[1], f.parts[1], product);
      return product;
    }
  }

 private:
  Wide<Real<T>> parts_[kPartsApart<T>];
};

/// A sum of products a f, where each a meets few factors.
template <class T>
class SumOfMultiples {
 public:
  SumOfMultiples() = default;
  explicit SumOfMultiples(Wide<Real<T>> start) : sums_{start} {}

  void Add(Wide<Real<T>> a, const Factor<T>& f) {
    if constexpr (kIsComplex<T> && kMultipliesPairs) {
      sums_[0] = AddMultiple(f.parts[0], a, sums_[0]);
    } else {
      Unroll<kParts<T>>([&](auto i) { sums_[i] = Fma(a, f.parts[i], sums_[i]); });
    }
  }
  void Add(const SumOfMultiples& other) {
    Unroll<kPartsApart<T>>([&](auto i) { sums_[i] += other.sums_[i]; });
  }
  Wide<Real<T>> Total() const {
    if constexpr (kPartsApart<T> == 2) {
      return sums_[0] + TimesI<Real<T>>(sums_[1]);
    } else {
      return sums_[0];
    }
  }

 private:
  Wide<Real<T>> sums_[kPartsApart<T>] = {};
};

/// So many elements are multiplied and added up one after the other; longer sums are made of such
/// ones. Where terms are alike, as in constant columns, all rounding errors have the same sign, and
/// they would grow with the length of a sum.
template <class T>
inline constexpr int kElementsOfSum = 16 * kElements<T>;

/// Products a^H x of `Count` vectors a with one x.
template <class T, int Count>
class DotProducts {
  using R = Real<T>;

 public:
  /// The part of x that the next elements of each a meet.
  struct Partner {
    explicit Partner(Wide<R> x) : parts{x} {
      if constexpr (kPartsApart<T> == 2) parts[1] = -TimesI<R>(x);
    }
    Wide<R> parts[kPartsApart<T>];
  };

  template <int I>
  void Add(Wide<R> a, const Partner& x) {
    if constexpr (kIsComplex<T> && kMultipliesPairs) {
      sums_[I] = AddAdjointProduct(a, x.parts[0], sums_[I]);
    } else {
      Unroll<kParts<T>>([&](auto part) {
        Wide<R>& sum = sums_[kParts<T> * I + part];
        sum = Fma(a, x.parts[part], sum);
      });
    }
  }

  void Add(const DotProducts& other) {
    Unroll<kSums>([&](auto i) { sums_[i] += other.sums_[i]; });
  }

  /// Puts the products where whole vectors have room.
  void StoreTo(T* to) const {
    DotProducts totals = *this;
    totals.AddLanes();
    constexpr int kFilled = (Count + kElements<T> - 1) / kElements<T>;
    Unroll<kFilled>([&](auto i) { StoreElements(to + i * kElements<T>, totals.sums_[i]); });
  }

  /// Adds the products to `Count` numbers.
  void AddTo(T* to) const {
    DotProducts totals = *this;
    totals.AddLanes();
    R* const parts = reinterpret_cast<R*>(to);
    Unroll<Count * kParts<T>>(
        [&](auto i) { parts[i] += totals.sums_[i / kLanes<R>][i % kLanes<R>]; });
  }

 private:
  static constexpr int kSums = Count * kPartsApart<T>;
  static constexpr int kUnit = kParts<T> / kPartsApart<T>;  ///< lanes that belong together

  /// Sums of neighbours, of two vectors in one, until each one is that of a whole vector. Unrolled
  /// by hand: g++ 14 leaves such short loops as they stand, with a division in each round.
  template <int Lanes = kLanes<R>, int Sums = kSums>
  void AddLanes() {
    if constexpr (Lanes > kUnit) {
      constexpr int kHalf = (Sums + 1) / 2;
      Unroll<kHalf>([&](auto i) {
        sums_[i] = SumsOfNeighbours(sums_[2 * i % Sums], sums_[(2 * i + 1) % Sums]);
      });
      AddLanes<Lanes / 2, kHalf>();
    }
  }

  static Wide<R> SumsOfNeighbours(Wide<R> x, Wide<R> y) {
    return Shuffle<R>(x, y, [](int i) { return i / kUnit * 2 * kUnit + i % kUnit; }) +
           Shuffle<R>(x, y, [](int i) { return (i / kUnit * 2 + 1) * kUnit + i % kUnit; });
  }

  Wide<R> sums_[kSums] = {};
};

/// x^H y for whole vectors.
template <class T>
T DotProduct(std::int64_t count, const T* x, const T* y) {
  DotProducts<T, 1> product;
  for (std::int64_t i = 0; i < count; i += kElements<T>) {
    const typename DotProducts<T, 1>::Partner partner(LoadElements(y + i));
    product.template Add<0>(LoadElements(x + i), partner);
  }
  T result = 0;
  product.AddTo(&result);
  return result;
}

}  // namespace qlapack
