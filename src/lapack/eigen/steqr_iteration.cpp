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

/// A block is scaled to a norm near this power of two: sums of squares of its large elements don't
/// overflow, and the squares of elements as small as can be don't vanish.
template <class R>
constexpr int kExponent = std::is_same_v<R, float> ? 58 : 500;

/// Half the difference of the eigenvalues of | a b | and its sign, plus half of a - c: the first
///                                           | b c |
/// eigenvalue is a + b^2 / h, with the vector (h, b), the second one c - b^2 / h.
double HalfGap(double a, double square, double c) {
  const double half = (a - c) / 2 + 0.0;  // a difference of -0 becomes 0
  return half + std::copysign(std::sqrt(Fma(half, half, square)), half);
}

struct Givens {
  double c, s, r;
};

/// The rotation of ?LARTG: c g + s f = r and c f - s g = 0, with c >= 0. The square of f has to be
/// a normal number, as that of an element is which isn't negligible.
Givens GivensFor(double g, double f) {
  const double r = std::copysign(std::sqrt(Fma(g, g, f * f)), g);
  return {g / r, f / r, r};
}

/// The same for f = s e. If that product vanished among small elements, the shift would never reach
/// the large ones behind them. But g has the factor s, too, and it can be taken out of both.
Givens GivensFor(double g, double s, double e) {
  constexpr double kRootOfLeast = 0x1p-511;
  if (std::abs(s * e) >= kRootOfLeast) return GivensFor(g, s * e);
  const Givens rotation = GivensFor(g / s, e);
  return {rotation.c, rotation.s, rotation.r * s};
}

struct NoRecorder {
  explicit operator bool() const { return true; }
  void Record(double, double) {}
};

}  // namespace

template <class R, Beside beside>
void QlIteration<R, beside>::Run() {
  Iterate([](int, int, int) { return NoRecorder(); });
}

template <class R, Beside beside>
bool QlIteration<R, beside>::Record(RotationBatch<R>& batch) requires(beside == Beside::Elements) {
  return Iterate([&](int column, int direction, int length) {
    return batch.AddSweep(column, direction, length);
  });
}

/// Sweeps through one piece after the other, until there is no room for the next sweep's rotations.
template <class R, Beside beside>
template <class BeginSweep>
bool QlIteration<R, beside>::Iterate(BeginSweep beginSweep) {
  while (const auto piece = NextPiece()) {
    const auto [first, last] = *piece;
    const auto recorder = beginSweep(block_.Column(last), -block_.direction, last - first);
    if (!recorder) return true;
    if (last == first + 1) {
      SolvePair(first, recorder);
      continue;
    }
    beside == Beside::Squares ? SweepWithSquares(*piece) : Sweep(*piece, recorder);
    --sweepsLeft_;
  }
  return false;
}

/// The first elements that are still joined; none when all are eigenvalues, or when the sweeps are
/// used up.
template <class R, Beside beside>
std::optional<typename QlIteration<R, beside>::Piece> QlIteration<R, beside>::NextPiece() {
  constexpr R kTiny = std::numeric_limits<R>::min();
  const auto isNegligible = [this](int i) {
    const R bound = kEps<R> * block_.D(i) * (kEps<R> * block_.D(i + 1));
    return Square(i) <= std::abs(bound) + kTiny;
  };
  do {
    for (; solved_ < block_.order; ++solved_) {
      int last = solved_;
      while (last + 1 < block_.order && !isNegligible(last)) ++last;
      if (last + 1 < block_.order) block_.E(last) = 0;
      if (last == solved_) continue;
      if (sweepsLeft_ > 0) return Piece{solved_, last};
      ScaleBack();
      return std::nullopt;
    }
    ScaleBack();
  } while (BeginBlock());
  return std::nullopt;
}

/// Takes the elements up to the next negligible one between them. Looks at them from the side on
/// which the smaller ones lie.
template <class R, Beside beside>
bool QlIteration<R, beside>::BeginBlock() {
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
  if (order > 1) Scale();
  return true;
}

/// Scales the block by a power of two, and squares its off-diagonal elements if those are wanted.
template <class R, Beside beside>
void QlIteration<R, beside>::Scale() {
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
    block_.E(i) = beside == Beside::Squares ? e * e : e;
  }
}

/// Squares stay as they are: all that counts of them is whether they are zero.
template <class R, Beside beside>
void QlIteration<R, beside>::ScaleBack() {
  if (block_.order < 2) return;
  const double factor = std::scalbn(1.0, -exponent_);
  for (int i = 0; i < block_.order; ++i) {
    block_.D(i) *= factor;
    if (beside == Beside::Elements && i + 1 < block_.order) block_.E(i) *= factor;
  }
}

/// Of the element between i and i + 1.
template <class R, Beside beside>
double QlIteration<R, beside>::Square(int i) const {
  const double e = block_.E(i);
  return beside == Beside::Squares ? e : e * e;
}

/// What D(first) lacks of the nearer eigenvalue of the 2 x 2 matrix that begins with it. That
/// eigenvalue is Wilkinson's shift. Of two that are equally near it is the smaller one, as in
/// ?STEQR: the signs of the vectors depend on it.
template <class R, Beside beside>
double QlIteration<R, beside>::Correction(int first) const {
  return -Square(first) / HalfGap(block_.D(first + 1), Square(first), block_.D(first));
}

/// Two joined elements need no iteration. Their vectors get the order and the signs of ?LAEV2,
/// which users know from other libraries: the eigenvalue of the larger size stands first in the
/// matrix, from whichever side the block is seen.
template <class R, Beside beside>
template <class Recorder>
void QlIteration<R, beside>::SolvePair(int first, Recorder recorder) {
  R& upper = block_.D(block_.direction > 0 ? first : first + 1);
  R& lower = block_.D(block_.direction > 0 ? first + 1 : first);
  const double gap = HalfGap(upper, Square(first), lower);
  const bool isUpperLarger = (upper + lower >= 0) == (upper >= lower);
  if constexpr (beside == Beside::Elements) {
    const Givens vector = GivensFor(gap, block_.E(first));
    const bool isDiagonalEqual = static_cast<R>(std::abs(gap)) <= std::abs(block_.E(first));
    const double sign = isDiagonalEqual && vector.s > 0 ? 1 : -1;
    const double c = sign * vector.c, s = sign * vector.s;
    recorder.Record(isUpperLarger ? c : s, (isUpperLarger ? s : -c) * block_.direction);
  }
  const double correction = Square(first) / gap;
  upper += correction;
  lower -= correction;
  if (!isUpperLarger) std::swap(upper, lower);
  block_.E(first) = 0;
}

/// One QL step, T - shift = Q L and T := L Q + shift, from the last element up to the first one,
/// whose off-diagonal element becomes small. The letters are those of ?STEQR.
///
/// Only the first rotation knows of the shift. It leaves an element f outside the three diagonals,
/// which each of the others moves up by a row. A rotation takes p from one diagonal element and
/// gives it to the next, so small elements aren't rounded to the last digit of a large shift.
template <class R, Beside beside>
template <class Recorder>
void QlIteration<R, beside>::Sweep(Piece piece, Recorder recorder) {
  const auto [first, last] = piece;
  const TridiagonalView<R> block = block_;
  double g = double{block.D(last)} - block.D(first) - Correction(first);
  double c = 1, s = 1, p = 0;
  for (int i = last - 1; i >= first; --i) {
    const double b = c * block.E(i);
    const Givens rotation = GivensFor(g, s, block.E(i));
    c = rotation.c;
    s = rotation.s;
    recorder.Record(c, -s);
    if (i < last - 1) block.E(i + 1) = rotation.r;

    g = block.D(i + 1) - p;
    const double r = Fma(block.D(i) - g, s, c * (2 * b));
    p = s * r;
    block.D(i + 1) = g + p;
    g = Fma(c, r, -b);
  }
  block.D(first) -= p;
  block.E(first) = g;
}

/// The same step as ?STERF does it; a doubled letter is a square.
///
/// Each rotation makes the off-diagonal element e zero with what the one before has made of a
/// diagonal element: c = p / r and s = e / r, r^2 = p^2 + e^2. Then c p belongs to the new
/// diagonal.
template <class R, Beside beside>
void QlIteration<R, beside>::SweepWithSquares(Piece piece) {
  const auto [first, last] = piece;
  const TridiagonalView<R> block = block_;
  const double shift = block.D(first) + Correction(first);
  double cp = block.D(last) - shift;
  double pp = cp * cp;
  double cc = 1, ss = 0;
  for (int i = last - 1; i >= first; --i) {
    const double d = block.D(i);
    const double ee = block.E(i);
    const double rr = pp + ee;
    if (i < last - 1) block.E(i + 1) = ss * rr;
    const double ccBefore = cc;
    cc = pp / rr;
    ss = ee / rr;

    const double next = Fma(cc, d - shift, -(ss * cp));
    block.D(i + 1) = cp + (d - next);
    cp = next;
    // Where c^2 has lost digits it counts as zero. And (c p)^2 would vanish long before p^2 does.
    pp = cc >= std::numeric_limits<double>::min() ? cp / cc * cp : ccBefore * ee;
  }
  block.E(first) = ss * pp;
  block.D(first) = shift + cp;
}

template class QlIteration<float>;
template class QlIteration<double>;
template class QlIteration<float, Beside::Squares>;
template class QlIteration<double, Beside::Squares>;

}  // namespace qlapack
