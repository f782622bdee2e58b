// The Euclidean norm: the square root of a plain sum of squares where that sum stays in the normal
// range, else a second pass that scales by the largest value seen so far. The sum is in double
// precision for singles too: theirs would lose what is added late to millions of others.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>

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

/// Many blocks are added up in halves: in a long sum of like terms, all rounding errors have the
/// same sign.
template <class R>
double SumInHalves(std::int64_t blocks, const R* x) {
  constexpr int kFew = 16;
  if (blocks <= kFew) return SumOfBlocks(blocks, x);
  const std::int64_t half = blocks / 2;
  return SumInHalves(half, x) + SumInHalves(blocks - half, x + half * kBlock);
}

/// From the first value on, wherever it stands: so equal vectors have equal norms.
template <class R>
double SumOfContiguousSquares(std::int64_t n, const R* x) {
  const std::int64_t blocks = n / kBlock;
  double sum = blocks > 0 ? SumInHalves(blocks, x) : 0;
  for (std::int64_t i = blocks * kBlock; i < n; ++i) sum += double{x[i]} * double{x[i]};
  return sum;
}

/// The plain sum of the squares of n real numbers. Those of doubles may overflow.
template <class R>
double SumOfSquares(std::int64_t n, const R* x, std::int64_t increment) {
  if (increment == 1) return SumOfContiguousSquares(n, x);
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

/// The norm as scale sqrt(squares), where scale is the largest size so far: nothing overflows on
/// the way.
template <class R>
R ScaledNorm(std::int64_t n, const R* x, std::int64_t increment) {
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
  return scale * std::sqrt(squares);
}

/// Whether no square overflowed or vanished on the way to the sum. Those of singles never do.
bool IsSafe(double sum) {
  return sum > std::numeric_limits<double>::min() && sum < std::numeric_limits<double>::max();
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
    return IsSafe(sum) ? std::sqrt(sum) : ScaledNorm(reals, parts, increment);
  }
  const double sum =
      SumOfSquares(count, parts, 2 * increment) + SumOfSquares(count, parts + 1, 2 * increment);
  if (IsSafe(sum)) return std::sqrt(sum);
  const R norms[] = {ScaledNorm(count, parts, 2 * increment),
                     ScaledNorm(count, parts + 1, 2 * increment)};
  return ScaledNorm(2, norms, 1);
}

#define QLAPACK_DEFINE(letter, T) template Real<T> VectorNorm2(const int*, const T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
