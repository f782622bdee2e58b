#include "lapack/eigen/steqr_iteration.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

namespace qlapack {
namespace {

template <class R>
constexpr R kEps = std::numeric_limits<R>::epsilon() / 2;

/// A block is scaled to a norm near this power of two: the sixth powers of its elements fit into a
/// double, the squares into R, and the squares of elements as small as can be don't vanish.
template <class R>
constexpr int kExponent = std::is_same_v<R, float> ? 58 : 150;

/// Half the difference of the eigenvalues of | a b | and its sign, plus half of a - c: the first
///                                           | b c |
/// eigenvalue is a + b^2 / h, with the vector (h, b), the second one c - b^2 / h.
double HalfGap(double a, double square, double c) {
  const double half = (a - c) / 2;
  return half + std::copysign(std::sqrt(Fma(half, half, square)), half);
}

struct NoRecorder {
  explicit operator bool() const { return true; }
  void Record(double, double) {}
};

}  // namespace

template <class R>
void QlIteration<R>::Run() {
  Iterate([](int, int, int) { return NoRecorder(); });
}

template <class R>
bool QlIteration<R>::Record(RotationBatch<R>& batch) {
  const bool isLeft = Iterate([&](int column, int direction, int length) {
    return batch.AddSweep(column, direction, length);
  });
  batch.TakeRoots();
  return isLeft;
}

/// Sweeps through one piece after the other, until there is no room for the next sweep's rotations.
template <class R>
template <class BeginSweep>
bool QlIteration<R>::Iterate(BeginSweep beginSweep) {
  while (const auto piece = NextPiece()) {
    const auto [first, last] = *piece;
    const auto recorder = beginSweep(block_.Column(last), -block_.direction, last - first);
    if (!recorder) return true;
    if (last == first + 1) {
      SolvePair(first, recorder);
    } else {
      Sweep(*piece, recorder);
    }
  }
  return false;
}

/// The first elements that are still joined; none when all are eigenvalues, or when the sweeps are
/// used up.
template <class R>
std::optional<typename QlIteration<R>::Piece> QlIteration<R>::NextPiece() {
  constexpr R kTiny = std::numeric_limits<R>::min();
  const auto isNegligible = [this](int i) {
    const R bound = kEps<R> * block_.D(i) * (kEps<R> * block_.D(i + 1));
    return std::abs(block_.E(i)) <= std::abs(bound) + kTiny;
  };
  do {
    for (; solved_ < block_.order; ++solved_) {
      int last = solved_;
      while (last + 1 < block_.order && !isNegligible(last)) ++last;
      if (last + 1 < block_.order) block_.E(last) = 0;
      if (last == solved_) continue;
      if (sweepsLeft_ > 0) return Piece{solved_, last};
      TakeRoots();
      return std::nullopt;
    }
    TakeRoots();
  } while (BeginBlock());
  return std::nullopt;
}

/// Takes the elements up to the next negligible one between them. Looks at them from the side on
/// which the smaller ones lie.
template <class R>
bool QlIteration<R>::BeginBlock() {
  const int first = nextBlock_;
  if (first == n_) return false;
  int last = first;
  for (; last + 1 < n_; ++last) {
    const R e = std::abs(e_[last]);
    const R here = std::abs(d_[last]);
    const R next = std::abs(d_[last + 1]);
    if (e == 0 ||
        (e <= kEps<R> * std::max(here, next) && e <= kEps<R> * std::sqrt(here) * std::sqrt(next))) {
      e_[last] = 0;
      break;
    }
  }
  nextBlock_ = last + 1;
  solved_ = 0;
  const int order = last - first + 1;
  block_ = std::abs(d_[last]) < std::abs(d_[first])
               ? TridiagonalView<R>{d_ + last, e_ + last - 1, -1, last, order}
               : TridiagonalView<R>{d_ + first, e_ + first, 1, first, order};
  if (order > 1) Square();
  return true;
}

/// Scales the block by a power of two, and squares its off-diagonal elements.
template <class R>
void QlIteration<R>::Square() {
  R norm = 0;
  R nothing = 0;
  for (int i = 0; i < block_.order; ++i) {
    const R d = block_.D(i);
    const R e = i + 1 < block_.order ? block_.E(i) : 0;
    norm = std::max({norm, std::abs(d), std::abs(e)});
    nothing += (d - d) + (e - e);  // NaN if one of them isn't finite
  }
  const bool isFinite = nothing == 0;
  if (!isFinite) sweepsLeft_ = 0;
  exponent_ = isFinite ? std::min(kExponent<R> - std::ilogb(norm), 1000) : 0;
  const double factor = isFinite ? std::scalbn(1.0, exponent_) : nothing;
  for (int i = 0; i < block_.order; ++i) {
    block_.D(i) *= factor;
    if (i + 1 == block_.order) break;
    const double e = block_.E(i) * factor;
    block_.E(i) = e * std::abs(e);
  }
}

template <class R>
void QlIteration<R>::TakeRoots() {
  if (block_.order < 2) return;
  const double factor = std::scalbn(1.0, -exponent_);
  for (int i = 0; i < block_.order; ++i) {
    block_.D(i) *= factor;
    if (i + 1 == block_.order) break;
    R& e = block_.E(i);
    if (e != 0) e = std::copysign(std::sqrt(std::abs(e)) * factor, e);
  }
}

/// Two joined elements need no iteration.
template <class R>
template <class Recorder>
void QlIteration<R>::SolvePair(int first, Recorder recorder) {
  R& a = block_.D(first);
  R& b = block_.E(first);
  R& c = block_.D(first + 1);
  const double square = std::abs(b);
  const double h = HalfGap(a, square, c);
  const double difference = square / h;
  const double length = Fma(h, h, square);
  recorder.Record(h * h / length, std::copysign(square / length, b * h));
  a += difference;
  c -= difference;
  b = 0;
}

/// One QL step with Wilkinson's shift, T - shift = Q L and T := L Q + shift, from the last element
/// up to the first one, whose off-diagonal element becomes small.
///
/// Each rotation makes the off-diagonal element e zero with what the one before has made of a
/// diagonal element: c = p / r and s = e / r, r^2 = p^2 + e^2. Then c p belongs to the new
/// diagonal.
template <class R>
template <class Recorder>
void QlIteration<R>::Sweep(Piece piece, Recorder recorder) {
  const auto [first, last] = piece;
  const TridiagonalView<R> block = block_;
  const double top = block.D(first);
  const double topSquare = std::abs(block.E(first));
  const double shift = top + topSquare / HalfGap(top, topSquare, block.D(first + 1));

  double cp = block.D(last) - shift;
  double pp = cp * cp;
  double sign = std::copysign(1.0, cp);  // of p and c
  double cc = 1, signBefore = 1, ss = 0;
  for (int i = last - 1; i >= first; --i) {
    const double d = block.D(i);
    const double e = block.E(i);
    const double ee = std::abs(e);
    const double rr = pp + ee;
    const double inverse = 1 / rr;
    if (i < last - 1) block.E(i + 1) = std::copysign(ss * rr, block.E(i + 1));

    const double ccBefore = cc;
    cc = pp * inverse;
    ss = ee * inverse;
    recorder.Record(sign * cc, std::copysign(ss, -e));

    const double product = Fma(pp, d - shift, -(ee * cp));  // the next c p, times r^2
    const double next = product * inverse;
    block.D(i + 1) = cp + (d - next);
    cp = next;
    const double divisor = pp * rr;
    if (divisor > std::numeric_limits<double>::min()) {
      pp = product * product / divisor;
      signBefore = std::exchange(sign, sign * std::copysign(1.0, product));
    } else {  // c is zero
      pp = ccBefore * ee;
      signBefore = std::exchange(sign, -signBefore);
    }
  }
  block.E(first) = std::copysign(ss * pp, sign * block.E(first));
  block.D(first) = shift + cp;
  --sweepsLeft_;
}

template class QlIteration<float>;
template class QlIteration<double>;

}  // namespace qlapack
