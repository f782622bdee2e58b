// The Euclidean norm: the square root of a plain sum of squares where that sum stays in the normal
// range, else a second pass that scales by the largest value seen so far.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>

#include "vectors/simd.h"
#include "vectors/vector.h"

namespace qlapack {
namespace {

constexpr int kBlockBytes = 128;

/// How many values a vector register of 16 bytes holds.
template <class R>
constexpr int kEach = sizeof(Vector<R>) / sizeof(R);

/// How many values stand before the first one at a multiple of 16 bytes.
template <class R>
std::int64_t CountUnaligned(const R* x) {
  return -(reinterpret_cast<std::uintptr_t>(x) / sizeof(R)) % kEach<R>;
}

/// Adds neighbours, then neighbouring sums, and so on.
template <int kCount, class V>
V SumInPairs(const V* values) {
  if constexpr (kCount == 1) {
    return *values;
  } else {
    return SumInPairs<kCount / 2>(values) + SumInPairs<kCount / 2>(values + kCount / 2);
  }
}

/// `first` plus the squares of whole blocks, in sixteen independent sums: no addition waits for the
/// one before.
template <class R>
R SumOfBlocks(R first, std::int64_t blocks, const R* x) {
  constexpr int kSums = 16 / kEach<R>;
  Vector<R> sums[kSums] = {};
  sums[0][0] = first;
  for (; blocks > 0; --blocks) {
    for (int i = 0; i < kBlockBytes / 16; ++i, x += kEach<R>) {
      Vector<R> values;
      std::memcpy(&values, x, sizeof values);
      sums[i % kSums] = Fma(values, values, sums[i % kSums]);
    }
  }
  const Vector<R> sum = SumInPairs<kSums>(sums);
  if constexpr (kEach<R> == 2) {
    return sum[0] + sum[1];
  } else {
    return (sum[0] + sum[2]) + (sum[1] + sum[3]);
  }
}

template <class R>
R SumOfContiguousSquares(std::int64_t n, const R* x) {
  R sum = 0;
  const auto addSingly = [&](std::int64_t count) {
    for (n -= count; count > 0; --count, ++x) sum += *x * *x;
  };
  addSingly(std::min(n, CountUnaligned(x)));
  constexpr int kBlock = kBlockBytes / sizeof(R);
  if (const std::int64_t blocks = n / kBlock) {
    sum = SumOfBlocks(sum, blocks, x);
    x += blocks * kBlock;
    n -= blocks * kBlock;
  }
  addSingly(n);
  return sum;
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

template <class R>
R NormOfReals(std::int64_t n, const R* x, std::int64_t increment) {
  const R sum = SumOfSquares(n, x, increment);
  const bool isSafe = sum > std::numeric_limits<R>::min() && sum < std::numeric_limits<R>::max();
  return isSafe ? std::sqrt(sum) : ScaledNorm(n, x, increment);
}

}  // namespace

template <class R>
R SumOfSquares(std::int64_t n, const R* x, std::int64_t increment) {
  if (increment == 1) return SumOfContiguousSquares(n, x);
  R sum = 0;
  for (std::int64_t i = 0; i < n; ++i) sum = Fma(x[i * increment], x[i * increment], sum);
  return sum;
}

template <class T>
Real<T> VectorNorm2(const int* n, const T* x, const int* incx) {
  using R = Real<T>;
  const std::int64_t count = *n;
  const std::int64_t increment = *incx;
  if (count <= 0 || increment <= 0) return 0;
  if constexpr (!kIsComplex<T>) {
    return count == 1 ? std::abs(*x) : NormOfReals(count, x, increment);
  } else {
    const R* parts = reinterpret_cast<const R*>(x);
    constexpr int kShortest = PerPrecision<T>(0, 0, 4, 1);
    if (increment == 1 && count >= kShortest) return NormOfReals(2 * count, parts, 1);

    const R norms[] = {ScaledNorm(count, parts, 2 * increment),
                       ScaledNorm(count, parts + 1, 2 * increment)};
    return ScaledNorm(2, norms, 1);
  }
}

#define QLAPACK_DEFINE(letter, T) template Real<T> VectorNorm2(const int*, const T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
template float SumOfSquares(std::int64_t, const float*, std::int64_t);
template double SumOfSquares(std::int64_t, const double*, std::int64_t);

}  // namespace qlapack
