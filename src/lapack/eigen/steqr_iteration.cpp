#include "lapack/eigen/steqr_iteration.h"

#include <cmath>
#include <limits>

#include "frame/lapack.h"

namespace qlapack {
namespace {

template <class R>
constexpr R kEps = std::numeric_limits<R>::epsilon() / 2;
template <class R>
constexpr R kTiny = std::numeric_limits<R>::min();

/// The power of two that brings a block with this norm where its squares neither overflow nor
/// vanish; 0 when it is there, or is not finite.
template <class R>
int ScalingExponent(R norm) {
  const R smallest = std::sqrt(kTiny<R>) / (kEps<R> * kEps<R>);
  const R largest = std::sqrt(1 / kTiny<R>) / 3;
  if (!std::isfinite(norm) || (norm >= smallest && norm <= largest)) return 0;
  return std::ilogb(norm < smallest ? smallest : largest) - std::ilogb(norm);
}

/// The rotation that turns (f, g) into (r, 0).
template <class R>
struct Turn {
  R c;
  R s;
  R r;
};

/// For any f and g. Not inlined: the usual ones would go through memory too.
template <class R>
[[gnu::noinline]] Turn<R> TurnAny(R f, R g) {
  Turn<R> turn;
  fortran::lartg<R>(&f, &g, &turn.c, &turn.s, &turn.r);
  return turn;
}

/// The iteration waits for each turn, so this is where its time goes.
template <class R>
Turn<R> TurnOf(R f, R g) {
  const R square = Fma(f, f, g * g);
  const bool isSafe = square > kTiny<R> / kEps<R> && square <= std::numeric_limits<R>::max();
  if (!isSafe) return TurnAny(f, g);
  const R root = std::sqrt(square);
  const R r = std::copysign(root, f);
  return {std::abs(f) / root, g / r, r};
}

struct NoRecorder {
  explicit operator bool() const { return true; }
  template <class R>
  void Record(R, R) {}
};

}  // namespace

template <class R>
void QlIteration<R>::Run() {
  Iterate([](int, int, int) { return NoRecorder(); });
}

template <class R>
bool QlIteration<R>::Record(RotationBatch<R>& batch) {
  return Iterate([&](int column, int direction, int length) {
    return batch.AddSweep(column, direction, length);
  });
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
  const auto isNegligible = [this](int i) {
    const R e = block_.E(i);
    return e * e <=
           kEps<R> * kEps<R> * std::abs(block_.D(i)) * std::abs(block_.D(i + 1)) + kTiny<R>;
  };
  do {
    for (; solved_ < block_.order; ++solved_) {
      int last = solved_;
      while (last + 1 < block_.order && !isNegligible(last)) ++last;
      if (last + 1 < block_.order) block_.E(last) = 0;
      if (last == solved_) continue;
      if (sweepsLeft_ == 0) return std::nullopt;
      return Piece{solved_, last};
    }
    ScaleBlock(-exponent_);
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
  R norm = std::abs(d_[first]);
  for (; last + 1 < n_; ++last) {
    const R e = std::abs(e_[last]);
    const R bound = std::sqrt(std::abs(d_[last])) * std::sqrt(std::abs(d_[last + 1])) * kEps<R>;
    if (e == 0 || e <= bound) {
      e_[last] = 0;
      break;
    }
    norm = std::max({norm, e, std::abs(d_[last + 1])});
  }
  nextBlock_ = last + 1;
  solved_ = 0;
  const int order = last - first + 1;
  block_ = std::abs(d_[last]) < std::abs(d_[first])
               ? TridiagonalView<R>{d_ + last, e_ + last - 1, -1, last, order}
               : TridiagonalView<R>{d_ + first, e_ + first, 1, first, order};
  exponent_ = order > 1 ? ScalingExponent(norm) : 0;
  ScaleBlock(exponent_);
  return true;
}

template <class R>
void QlIteration<R>::ScaleBlock(int exponent) {
  if (exponent == 0) return;
  for (int i = 0; i < block_.order; ++i) {
    block_.D(i) = std::scalbn(block_.D(i), exponent);
    if (i + 1 < block_.order) block_.E(i) = std::scalbn(block_.E(i), exponent);
  }
}

/// Two joined elements need no iteration.
template <class R>
template <class Recorder>
void QlIteration<R>::SolvePair(int first, Recorder recorder) {
  R& a = block_.D(first);
  R& b = block_.E(first);
  R& c = block_.D(first + 1);
  R larger, smaller, cosine, sine;
  fortran::laev2<R>(&a, &b, &c, &larger, &smaller, &cosine, &sine);
  a = larger;
  b = 0;
  c = smaller;
  recorder.Record(cosine, sine);
}

/// One QL step with Wilkinson's shift. It chases the bulge from the last element up to the first
/// one, whose off-diagonal element becomes small.
template <class R>
template <class Recorder>
void QlIteration<R>::Sweep(Piece piece, Recorder recorder) {
  const auto [first, last] = piece;
  const TridiagonalView<R> block = block_;
  const R top = block.D(first);
  const R half = (block.D(first + 1) - top) / (2 * block.E(first));
  const R root = std::copysign(std::hypot(half, R(1)), half);
  R g = block.D(last) - top + block.E(first) / (half + root);
  R s = 1;
  R c = 1;
  R p = 0;
  for (int i = last - 1; i >= first; --i) {
    const R b = c * block.E(i);
    const Turn<R> turn = TurnOf(g, s * block.E(i));
    if (i < last - 1) block.E(i + 1) = turn.r;
    c = turn.c;
    s = turn.s;
    g = block.D(i + 1) - p;
    const R r = Fma(block.D(i) - g, s, c * (2 * b));
    p = s * r;
    block.D(i + 1) = g + p;
    g = Fma(c, r, -b);
    recorder.Record(c, -s);
  }
  block.D(first) -= p;
  block.E(first) = g;
  // A NaN has spread to g, and would never leave.
  sweepsLeft_ = std::isnan(g) ? 0 : sweepsLeft_ - 1;
}

template class QlIteration<float>;
template class QlIteration<double>;

}  // namespace qlapack
