// The Euclidean norm: the square root of a plain sum of squares where that sum stays in the normal
// range, else a second pass that scales by the largest value seen so far.
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

#include "frame/vector.h"

namespace qlapack {
namespace {

/// The norm of the values given to Add, as scale * sqrt(squares), which can't overflow on the way.
template <class R>
class ScaledNorm {
 public:
  void Add(R value) {
    if (value == 0) return;
    const R size = std::abs(value);
    if (size > scale_) {
      const R ratio = scale_ / size;
      squares_ = std::fma(ratio, ratio * squares_, R(1));
      inverse_ = size > std::numeric_limits<R>::min() ? 1 / size : 0;
      scale_ = size;
    } else {
      const R ratio = inverse_ != 0 ? value * inverse_ : value / scale_;
      squares_ = std::fma(ratio, ratio, squares_);
    }
  }

  ScaledNorm& Add(std::int64_t n, const R* x, std::int64_t increment) {
    for (std::int64_t i = 0; i < n; ++i) Add(x[i * increment]);
    return *this;
  }

  R Value() const { return scale_ * std::sqrt(squares_); }

 private:
  R scale_ = 0;
  R squares_ = 1;
  R inverse_ = 0;  // 1 / scale_, unless that may overflow
};

template <class R>
R NormOfReals(std::int64_t n, const R* x, std::int64_t increment) {
  const R sum = SumOfSquares(n, x, increment);
  const bool isNormal = sum > std::numeric_limits<R>::min() && sum < std::numeric_limits<R>::max();
  return isNormal ? std::sqrt(sum) : ScaledNorm<R>().Add(n, x, increment).Value();
}

}  // namespace

template <class R>
R SumOfSquares(std::int64_t n, const R* x, std::int64_t increment) {
  R sum = 0;
  for (std::int64_t i = 0; i < n; ++i) sum = std::fma(x[i * increment], x[i * increment], sum);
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
    constexpr int kShortest = sizeof(R) == 4 ? 4 : 1;
    if (increment == 1 && count >= kShortest) return NormOfReals(2 * count, parts, 1);

    ScaledNorm<R> norm;
    norm.Add(ScaledNorm<R>().Add(count, parts, 2 * increment).Value());
    norm.Add(ScaledNorm<R>().Add(count, parts + 1, 2 * increment).Value());
    return norm.Value();
  }
}

#define QLAPACK_INSTANTIATE(letter, T) \
  template Real<T> VectorNorm2(const int*, const T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_INSTANTIATE)
template float SumOfSquares(std::int64_t, const float*, std::int64_t);
template double SumOfSquares(std::int64_t, const double*, std::int64_t);

}  // namespace qlapack
