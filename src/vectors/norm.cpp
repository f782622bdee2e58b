// The Euclidean norm: the square root of a plain sum of squares where that sum stays in the normal
// range, else a second pass that scales by the largest value seen so far. The sum is in double
// precision for singles too: theirs would lose what is added late to millions of others.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <utility>

#include "vectors/simd.h"
#include "vectors/vector.h"

namespace qlapack {
namespace {

/// Adds neighbours, then neighbouring sums, and so on.
template <int kCount, class V>
V SumInPairs(const V* values) {
  if constexpr (kCount == 1) {
    return *values;
  } else {
    return SumInPairs<kCount / 2>(values) + SumInPairs<kCount / 2>(values + kCount / 2);
  }
}

Wide<double> LoadAsDoubles(const double* x) { return Load(x); }
Wide<double> LoadAsDoubles(const float* x) {
#if defined(__aarch64__)  // The compiler would convert them one by one.
  return vcvt_f64_f32(vld1_f32(x));
#else
  return __builtin_convertvector((Load<float, kVectorBytes / 2>(x)), Wide<double>);
#endif
}

constexpr int kBlock = 16;

/// The squares of whole blocks, in sixteen independent sums: no addition waits for the one before.
template <class R>
double SumOfBlocks(std::int64_t blocks, const R* x) {
  constexpr int each = kLanes<double>;
  Wide<double> running[kBlock / each] = {};
  for (; blocks > 0; --blocks, x += kBlock) {
    Unroll<kBlock / each>([&](auto i) {
      const Wide<double> values = LoadAsDoubles(x + i * each);
      running[i] = Fma(values, values, running[i]);
    });
  }
  Vector<double> pairs[kBlock / 2];
  std::memcpy(pairs, running, sizeof pairs);
  const Vector<double> sum = SumInPairs<kBlock / 2>(pairs);
  return sum[0] + sum[1];
}

/// Adds up sumOf(first, count) for pieces of at most `few` terms, in halves: in a long sum of like
/// terms, all rounding errors have the same sign.
template <class SumOf>
auto SumInHalves(std::int64_t first, std::int64_t count, int few, const SumOf& sumOf) {
  if (count <= few) return sumOf(first, count);
  const std::int64_t half = count / 2;
  return SumInHalves(first, half, few, sumOf) + SumInHalves(first + half, count - half, few, sumOf);
}

/// So many terms are added one after the other.
constexpr int kFew = 16;

/// From the first value on, wherever it stands: so equal vectors have equal norms.
template <class R>
double SumOfContiguousSquares(std::int64_t n, const R* x) {
  const std::int64_t blocks = n / kBlock;
  const auto sumOf = [x](std::int64_t first, std::int64_t count) {
    return SumOfBlocks(count, x + first * kBlock);
  };
  double sum = blocks > 0 ? SumInHalves(0, blocks, kFew, sumOf) : 0;
  for (std::int64_t i = blocks * kBlock; i < n; ++i) sum += double{x[i]} * double{x[i]};
  return sum;
}

/// In four independent sums.
template <class R>
double SumOfStridedSquares(std::int64_t n, const R* x, std::int64_t increment) {
  double sums[4] = {};
  const auto add = [&](std::int64_t i, int to) {
    const double value = x[i * increment];
    sums[to] = Fma(value, value, sums[to]);
  };
  std::int64_t i = 0;
  for (; i + 4 <= n; i += 4) Unroll<4>([&](auto j) { add(i + j, j); });
  for (; i < n; ++i) add(i, 0);
  return SumInPairs<4>(sums);
}

/// The plain sum of the squares of n real numbers. Those of doubles may overflow.
template <class R>
double SumOfSquares(std::int64_t n, const R* x, std::int64_t increment) {
  if (increment == 1) return SumOfContiguousSquares(n, x);
  return SumInHalves(0, n, 4 * kFew, [=](std::int64_t first, std::int64_t count) {
    return SumOfStridedSquares(count, x + first * increment, increment);
  });
}

/// A sum of squares as scale^2 squares, where scale is the largest size: nothing overflows.
template <class R>
struct ScaledSum {
  R scale;
  R squares;

  R Root() const { return scale * std::sqrt(squares); }

  friend ScaledSum operator+(ScaledSum larger, ScaledSum smaller) {
    if (larger.scale < smaller.scale) std::swap(larger, smaller);
    const R ratio = larger.scale == 0 ? 0 : smaller.scale / larger.scale;
    return {larger.scale, Fma(ratio, ratio * smaller.squares, larger.squares)};
  }
};

template <class R>
ScaledSum<R> ScaledSumOfFew(std::int64_t n, const R* x, std::int64_t increment) {
  R scale = 0;
  R squares = 1;
  R inverse = 0;  // 1 / scale, or 0 where that might overflow
  for (std::int64_t i = 0; i < n; ++i) {
    const R value = x[i * increment];
    const R size = std::abs(value);
    if (value == 0) continue;
    if (size > scale) {
      const R ratio = scale / size;
      squares = Fma(ratio, ratio * squares, R(1));
      inverse = size > std::numeric_limits<R>::min() ? 1 / size : 0;
      scale = size;
    } else {
      const R ratio = inverse != 0 ? value * inverse : value / scale;
      squares = Fma(ratio, ratio, squares);
    }
  }
  return {scale, squares};
}

/// The norm is the root of this.
template <class R>
ScaledSum<R> ScaledNorm(std::int64_t n, const R* x, std::int64_t increment) {
  return SumInHalves(0, n, kFew, [=](std::int64_t first, std::int64_t count) {
    return ScaledSumOfFew(count, x + first * increment, increment);
  });
}

/// Whether no square overflowed, and what subnormal ones have lost is nothing beside the sum. Those
/// of singles do neither.
bool IsSafe(double sum) {
  using Limits = std::numeric_limits<double>;
  return sum > Limits::min() / Limits::epsilon() && sum < Limits::max();
}

}  // namespace

template <class T>
Real<T> VectorNorm2(const int* n, const T* x, const int* incx) {
  using R = Real<T>;
  const std::int64_t count = *n;
  const std::int64_t increment = *incx;
  if (count <= 0 || increment <= 0) return 0;

  // Complex numbers are twice as many real ones, or two strided vectors of them.
  const R* const parts = reinterpret_cast<const R*>(x);
  if (!kIsComplex<T> || increment == 1) {
    const std::int64_t reals = kIsComplex<T> ? 2 * count : count;
    if (reals == 1) return std::abs(*parts);
    const double sum = SumOfSquares(reals, parts, increment);
    return IsSafe(sum) ? std::sqrt(sum) : ScaledNorm(reals, parts, increment).Root();
  }
  const double sum =
      SumOfSquares(count, parts, 2 * increment) + SumOfSquares(count, parts + 1, 2 * increment);
  if (IsSafe(sum)) return std::sqrt(sum);
  return (ScaledNorm(count, parts, 2 * increment) + ScaledNorm(count, parts + 1, 2 * increment))
      .Root();
}

#define QLAPACK_DEFINE(letter, T) template Real<T> VectorNorm2(const int*, const T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
