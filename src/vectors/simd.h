// The compiler's vectors, and the fused multiply-adds that each processor names in its way. They
// are written out: the compiler may not choose what is rounded once.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include "frame/element.h"

#if defined(__aarch64__)
#include <arm_neon.h>
#elif defined(__FMA__)
#include <immintrin.h>
#endif

namespace qlapack {

template <class R, int Bytes, bool IsNumber = Bytes == sizeof(R)>
struct VectorOf {
  typedef R Type __attribute__((vector_size(Bytes)));
  typedef R Stored __attribute__((vector_size(Bytes), aligned(alignof(R)), may_alias));
};
template <class R, int Bytes>
struct VectorOf<R, Bytes, true> {
  typedef R Type;
  typedef R Stored __attribute__((may_alias));
};

/// Real numbers with the operators of R lane by lane; a single one is a plain number.
template <class R, int Bytes = 16>
using Vector = typename VectorOf<R, Bytes>::Type;

/// The longest vectors that a processor with multiply-adds works on at full rate. Zen 4 takes those
/// of 64 bytes in halves, Zen 5 whole. Older compilers take both for Zen 3; only Zen 5 has
/// AVX-VNNI.
#if defined(__AVX512F__) && (defined(__AVXVNNI__) || !(defined(__znver3__) || defined(__znver4__)))
inline constexpr int kVectorBytes = 64;
#elif defined(__FMA__)
inline constexpr int kVectorBytes = 32;
#else
inline constexpr int kVectorBytes = 16;
#endif

/// Calls f(0), ..., f(Count - 1) with the number as a constant of the compiler.
template <int Count, class F>
[[gnu::always_inline]] inline void Unroll(F f) {
  [&]<int... I>(std::integer_sequence<int, I...>) __attribute__((always_inline)) {
    (f(std::integral_constant<int, I>()), ...);
  }
  (std::make_integer_sequence<int, Count>());
}

/// The same until f gives false.
template <int Count, class F>
[[gnu::always_inline]] inline void UnrollWhile(F f) {
  [&]<int... I>(std::integer_sequence<int, I...>) __attribute__((always_inline)) {
    static_cast<void>((f(std::integral_constant<int, I>()) && ...));
  }
  (std::make_integer_sequence<int, Count>());
}

/// How many numbers the longest vectors hold; for half, those of 16 bytes are the only ones.
template <class R>
inline constexpr int kLanes = (std::is_same_v<R, Half> ? 16 : kVectorBytes) / sizeof(R);
template <class R>
using Wide = Vector<R, kLanes<R> * sizeof(R)>;

// The longest vectors, or shorter ones.

template <class R, int Bytes = sizeof(Wide<R>)>
Vector<R, Bytes> Load(const R* from) {
  return *reinterpret_cast<const typename VectorOf<R, Bytes>::Stored*>(from);
}

/// The same from columns that may be long and lie anywhere. Where a load of 64 bytes takes parts of
/// two lines that aren't in a near cache, it has to wait twice as long as its halves.
template <class R>
Wide<R> LoadInHalves(const R* from) {
  if constexpr (kVectorBytes < 64) {
    return Load(from);
  } else {
    constexpr int kHalf = kVectorBytes / 2, kLanesOfHalf = kHalf / sizeof(R);
    return [ low = Load<R, kHalf>(from), high = Load<R, kHalf>(from + kLanesOfHalf) ]<int... I>(
        std::integer_sequence<int, I...>) {
      return __builtin_shufflevector(low, high, I...);
    }
    (std::make_integer_sequence<int, kLanes<R>>());
  }
}

template <class R, int Bytes = sizeof(Wide<R>)>
void Store(R* to, Vector<R, Bytes> x) {
  *reinterpret_cast<typename VectorOf<R, Bytes>::Stored*>(to) = x;
}

/// Begins to fetch a block of a matrix that is going to be changed, and may lie far away.
template <class T>
[[gnu::always_inline]] inline void FetchBlock(int rows, int columns, const T* block,
                                              std::int64_t ld) {
  constexpr int kLine = 64 / sizeof(T);
  for (int j = 0; j < columns; ++j) {
    for (int i = rows - 1; i >= 0; i -= kLine) __builtin_prefetch(block + i + j * ld, 1);
  }
}

/// The first `count` numbers, at most a vector, and 0 in the other lanes. Nothing behind them is
/// read.
template <class R>
Wide<R> LoadLanes(const R* from, int count) {
#if defined(__AVX512F__)
  const int lanes = (1 << count) - 1;
  if constexpr (std::is_same_v<R, double> && kLanes<R> == 8)
    return _mm512_maskz_loadu_pd(lanes, from);
  if constexpr (std::is_same_v<R, float> && kLanes<R> == 16)
    return _mm512_maskz_loadu_ps(lanes, from);
#endif
  Wide<R> x = {};
  Unroll<kLanes<R>>([&](int i) {
    if (i < count) x[i] = from[i];
  });
  return x;
}

/// Writes the first `count` numbers of a vector.
template <class R>
void StoreLanes(R* to, int count, Wide<R> x) {
#if defined(__AVX512F__)
  const int lanes = (1 << count) - 1;
  if constexpr (std::is_same_v<R, double> && kLanes<R> == 8)
    return _mm512_mask_storeu_pd(to, lanes, x);
  if constexpr (std::is_same_v<R, float> && kLanes<R> == 16)
    return _mm512_mask_storeu_ps(to, lanes, x);
#endif
  Unroll<kLanes<R>>([&](int i) {
    if (i < count) to[i] = x[i];
  });
}

template <class R, int Bytes = sizeof(Wide<R>)>
Vector<R, Bytes> Broadcast(R x) {
  return [&]<int... I>(std::integer_sequence<int, I...>) {
    return Vector<R, Bytes>{(static_cast<void>(I), x)...};
  }
  (std::make_integer_sequence<int, Bytes / sizeof(R)>());
}

/// Lane i of the result is lane pick(i) of x and y, counted through both.
template <class R, int Bytes = sizeof(Wide<R>), class Pick>
Vector<R, Bytes> Shuffle(Vector<R, Bytes> x, Vector<R, Bytes> y, Pick pick) {
  return [&]<int... I>(std::integer_sequence<int, I...>) {
    return __builtin_shufflevector(x, y, pick(I)...);
  }
  (std::make_integer_sequence<int, Bytes / sizeof(R)>());
}

/// a b + c, rounded once.
inline float Fma(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
inline double Fma(double a, double b, double c) { return __builtin_fma(a, b, c); }
inline Half Fma(Half a, Half b, Half c) {
#if defined(__ARM_FEATURE_FP16_SCALAR_ARITHMETIC)
  return vfmah_f16(c, a, b);
#else
  // The exact sum lies so close to its double that both round to the same half.
  return static_cast<Half>(__builtin_fma(double(a), double(b), double(c)));
#endif
}

#if defined(__aarch64__)
inline Vector<float> Fma(Vector<float> a, Vector<float> b, Vector<float> c) {
  return vfmaq_f32(c, a, b);
}
inline Vector<double> Fma(Vector<double> a, Vector<double> b, Vector<double> c) {
  return vfmaq_f64(c, a, b);
}
#elif defined(__FMA__)
inline Vector<float> Fma(Vector<float> a, Vector<float> b, Vector<float> c) {
  return _mm_fmadd_ps(a, b, c);
}
inline Vector<double> Fma(Vector<double> a, Vector<double> b, Vector<double> c) {
  return _mm_fmadd_pd(a, b, c);
}
inline Vector<float, 32> Fma(Vector<float, 32> a, Vector<float, 32> b, Vector<float, 32> c) {
  return _mm256_fmadd_ps(a, b, c);
}
inline Vector<double, 32> Fma(Vector<double, 32> a, Vector<double, 32> b, Vector<double, 32> c) {
  return _mm256_fmadd_pd(a, b, c);
}
#if defined(__AVX512F__)
inline Vector<float, 64> Fma(Vector<float, 64> a, Vector<float, 64> b, Vector<float, 64> c) {
  return _mm512_fmadd_ps(a, b, c);
}
inline Vector<double, 64> Fma(Vector<double, 64> a, Vector<double, 64> b, Vector<double, 64> c) {
  return _mm512_fmadd_pd(a, b, c);
}
#endif
#else
inline Vector<float> Fma(Vector<float> a, Vector<float> b, Vector<float> c) {
  for (int i = 0; i < 4; ++i) c[i] = Fma(a[i], b[i], c[i]);
  return c;
}
inline Vector<double> Fma(Vector<double> a, Vector<double> b, Vector<double> c) {
  for (int i = 0; i < 2; ++i) c[i] = Fma(a[i], b[i], c[i]);
  return c;
}
#endif

inline Vector<Half> Fma(Vector<Half> a, Vector<Half> b, Vector<Half> c) {
#if defined(__ARM_FEATURE_FP16_VECTOR_ARITHMETIC)
  return vfmaq_f16(c, a, b);
#else
  for (int i = 0; i < 8; ++i) c[i] = Fma(a[i], b[i], c[i]);
  return c;
#endif
}

/// |x|
template <class R>
Wide<R> AbsoluteValues(Wide<R> x) {
#if defined(__aarch64__)
  if constexpr (std::is_same_v<R, double>) {
    return vabsq_f64(x);
  } else {
    return vabsq_f32(x);
  }
#else
  using Bits = decltype(x == x);
  const Bits sign = reinterpret_cast<Bits>(Broadcast(R(-0.0)));
  return reinterpret_cast<Wide<R>>(reinterpret_cast<Bits>(x) & ~sign);
#endif
}

/// The larger one of two numbers, lane by lane; y where x is none.
template <class R>
Wide<R> Larger(Wide<R> x, Wide<R> y) {
#if defined(__aarch64__)
  // A signalling NaN would come out as a NaN. Multiplied by 1 it is a quiet one, which doesn't.
  if constexpr (std::is_same_v<R, double>) return vmaxnmq_f64(vmulxq_f64(x, Broadcast(1.0)), y);
  if constexpr (std::is_same_v<R, float>) return vmaxnmq_f32(vmulxq_f32(x, Broadcast(1.0f)), y);
#elif defined(__AVX512F__)
  // g++ 12 warns of what the forms without a mask leave undefined.
  if constexpr (sizeof(x) == 64 && sizeof(R) == 8) return _mm512_maskz_max_pd(-1, x, y);
  if constexpr (sizeof(x) == 64 && sizeof(R) == 4) return _mm512_maskz_max_ps(-1, x, y);
#endif
  return x > y ? x : y;
}

/// The largest lane, in all lanes.
template <class R>
Wide<R> LargestLane(Wide<R> x) {
  const auto compare = [&](auto distance) {
    if constexpr (distance < kLanes<R>) {
      x = Larger<R>(x, Shuffle<R>(x, x, [](int i) { return i ^ decltype(distance)::value; }));
    }
  };
  compare(std::integral_constant<int, 8>());
  compare(std::integral_constant<int, 4>());
  compare(std::integral_constant<int, 2>());
  compare(std::integral_constant<int, 1>());
  return x;
}

/// A bit for each lane, set where x and y are equal.
template <class R>
unsigned EqualLanes(Wide<R> x, Wide<R> y) {
#if defined(__AVX512F__)
  if constexpr (sizeof(x) == 64) {
    if constexpr (sizeof(R) == 8) {
      return _mm512_cmp_pd_mask(x, y, _CMP_EQ_OQ);
    } else {
      return _mm512_cmp_ps_mask(x, y, _CMP_EQ_OQ);
    }
  }
#endif
  const auto isEqual = x == y;
  unsigned bits = 0;
  Unroll<kLanes<R>>([&](int i) { bits |= isEqual[i] & 1u << i; });
  return bits;
}

}  // namespace qlapack
