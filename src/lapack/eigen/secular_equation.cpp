#include "lapack/eigen/secular_equation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "vectors/simd.h"

namespace qlapack {
namespace {

template <class R>
Wide<R> SquareRoot(Wide<R> x) {
  R numbers[kLanes<R>];
  Store(numbers, x);
  for (R& number : numbers) number = std::sqrt(number);
  return Load(numbers);
}

/// Neighbouring roots, one in each lane. Each is sought as its distance from one end of its
/// interval, the nearer one, so that its differences to all D(i) are exact but for rounding.
template <class R>
class Roots {
 public:
  Roots(const SecularEquation<R>& equation, int first) : equation_(equation) {
    const auto [n, d, z, rho] = equation;
    for (int lane = 0; lane < kLanes<R>; ++lane) {
      const int j = std::min(first + lane, n - 1);
      const bool isLast = j == n - 1;
      begin_[lane] = d[j];
      end_[lane] = isLast ? d[j] + rho * R(1.25) : d[j + 1];  // the last root is nearer
      squareOfBegin_[lane] = z[j] * z[j];
      squareOfEnd_[lane] = isLast ? 0 : z[j + 1] * z[j + 1];
    }
  }

  bool Find() {
    Guess();
    for (int steps = 0; steps < kMostSteps; ++steps) {
      if (Improve()) return true;
    }
    return false;
  }

  R Value(int lane) const { return origin_[lane] + distance_[lane]; }
  void Differences(int lane, R* differences) const {
    const R origin = origin_[lane], distance = distance_[lane];
    for (int i = 0; i < equation_.n; ++i) differences[i] = (equation_.d[i] - origin) - distance;
  }

 private:
  static constexpr int kMostSteps = 60;

  /// The equation's left side and its slope, apart for the D(i) below and above the root.
  struct Sums {
    Wide<R> sum;
    Wide<R> slopeBelow;
    Wide<R> slopeAbove;
    Wide<R> error;  ///< of the sum, in units of rounding
  };

  Sums Evaluate(Wide<R> distance) const {
    const auto [n, d, z, rho] = equation_;
    const Wide<R> zero = {};
    Sums s = {Broadcast(1 / rho), zero, zero, Broadcast(2 / rho)};
    for (int i = 0; i < n; ++i) {
      const Wide<R> difference = (d[i] - origin_) - distance;
      const Wide<R> quotient = z[i] / difference;
      const Wide<R> term = z[i] * quotient;
      const Wide<R> slope = quotient * quotient;
      s.sum += term;
      s.slopeBelow += difference < 0 ? slope : zero;
      s.slopeAbove += difference < 0 ? zero : slope;
      s.error += AbsoluteValues<R>(s.sum) + 8 * AbsoluteValues<R>(term);
    }
    s.error += AbsoluteValues<R>(distance) * (s.slopeBelow + s.slopeAbove);
    return s;
  }

  /// The solution of c x^2 - a x + b = 0 that lies between the ends of the interval.
  static Wide<R> Solve(Wide<R> a, Wide<R> b, Wide<R> c) {
    const Wide<R> root = SquareRoot<R>(AbsoluteValues<R>(a * a - 4 * b * c));
    return (a > 0 ? 2 * b : a - root) / (a > 0 ? a + root : 2 * c);
  }

  /// The sum in the middle of the interval tells which half the root is in. The ends' own terms
  /// count most there: the others are taken for a constant.
  void Guess() {
    const Wide<R> width = end_ - begin_, half = width / 2, zero = {};
    origin_ = begin_;
    const Wide<R> sum = Evaluate(half).sum;
    const Wide<R> others = sum + (squareOfBegin_ - squareOfEnd_) / half;
    const auto isBelow = sum > 0;
    origin_ = isBelow ? begin_ : end_;
    low_ = isBelow ? zero : -half;
    high_ = isBelow ? half : zero;
    const Wide<R> squares = squareOfBegin_ + squareOfEnd_;
    distance_ = Solve((isBelow ? width : -width) * others + squares,
                      isBelow ? squareOfBegin_ * width : -squareOfEnd_ * width, others);
    KeepBetween(low_, high_);
  }

  void KeepBetween(Wide<R> low, Wide<R> high) {
    const auto isBetween = (distance_ > low) & (distance_ < high);
    distance_ = isBetween ? distance_ : (low + high) / 2;
  }

  /// One step with c + s / (begin - x) + t / (end - x) in the place of the sum, which has the same
  /// value and slopes. Returns whether all roots are found.
  bool Improve() {
    constexpr R kRounding = std::numeric_limits<R>::epsilon() / 2;
    const Sums f = Evaluate(distance_);
    isFound_ |= AbsoluteValues<R>(f.sum) <= kRounding * f.error;
    low_ = f.sum < 0 ? distance_ : low_;
    high_ = f.sum < 0 ? high_ : distance_;

    const Wide<R> toBegin = (begin_ - origin_) - distance_;
    const Wide<R> toEnd = (end_ - origin_) - distance_;
    const Wide<R> product = toBegin * toEnd;
    const Wide<R> c = f.sum - toBegin * f.slopeBelow - toEnd * f.slopeAbove;
    const Wide<R> a = (toBegin + toEnd) * f.sum - product * (f.slopeBelow + f.slopeAbove);
    const Wide<R> step = Solve(a, product * f.sum, c);
    const Wide<R> before = distance_;
    distance_ += step;
    KeepBetween(low_, high_);
    distance_ = isFound_ ? before : distance_;
    isFound_ |= AbsoluteValues<R>(distance_ - before) <= 2 * kRounding * AbsoluteValues<R>(before);
    for (int lane = 0; lane < kLanes<R>; ++lane) {
      if (!isFound_[lane]) return false;
    }
    return true;
  }

  using Lanes = decltype(Wide<R>() < Wide<R>());  // -1 where true

  const SecularEquation<R> equation_;
  Wide<R> begin_, end_, squareOfBegin_, squareOfEnd_;
  Wide<R> origin_, distance_;  // the root is their sum
  Wide<R> low_, high_;         // limits of the distance
  Lanes isFound_ = {};         // such a root stays where it is, whatever its neighbours do
};

}  // namespace

template <class R>
bool SecularEquation<R>::FindRoots(Range roots, R* lambda, R* differences, std::int64_t ld) const {
  bool hasFound = true;
  for (std::int64_t first = roots.begin; first < roots.end; first += kLanes<R>) {
    Roots<R> found(*this, first);
    hasFound &= found.Find();
    for (std::int64_t j = first; j < std::min(first + kLanes<R>, roots.end); ++j) {
      lambda[j] = found.Value(j - first);
      found.Differences(j - first, differences + j * ld);
    }
  }
  return hasFound;
}

template struct SecularEquation<float>;
template struct SecularEquation<double>;

}  // namespace qlapack
