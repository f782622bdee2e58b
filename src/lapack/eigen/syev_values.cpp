// The eigenvalues of a tridiagonal matrix T by bisection: as many of them are below x as there are
// negative pivots when T - x is eliminated,
//
//     p(0) = d(0) - x,   p(i) = d(i) - x - e(i-1)^2 / p(i-1).
//
// The intervals are halved by the count of numbers in them, so each eigenvalue is found to its last
// digits, however small it is beside the others.
//
// A pivot may be zero: the next one is infinite then, and the one behind that is right again. Where
// the program rounds downward, that zero is negative, and the infinity positive. So signs are
// counted, not numbers below zero: one of the two is negative either way.
//
// That takes more operations than the QL iteration of ?STERF, where each one waits for the last.
// But many x can be tried at once, in the lanes of vectors and by all threads.

#include "lapack/eigen/syev_values.h"

#include <algorithm>
#include <bit>
#include <cfenv>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "frame/buffer.h"
#include "lapack/eigen/eigenpairs.h"
#include "lapack/eigen/steqr.h"
#include "threads/shared_steps.h"
#include "vectors/simd.h"

namespace qlapack {
namespace {

/// How many x are tried at once: while some vectors wait for their division, others divide.
constexpr int kVectors = 4;
template <class R>
constexpr int kBatch = kVectors* kLanes<R>;

/// Numbers by their places in the order of all of them, and back.
template <class R>
using Place = std::conditional_t<sizeof(R) == 4, std::int32_t, std::int64_t>;
template <class R>
Place<R> PlaceOf(R x) {
  const auto bits = std::bit_cast<Place<R>>(x);
  return bits < 0 ? std::numeric_limits<Place<R>>::min() - bits : bits;
}
template <class R>
R NumberAt(Place<R> place) {
  return std::bit_cast<R>(place < 0 ? std::numeric_limits<Place<R>>::min() - place : place);
}

/// A scope in which infinities are no fault. Programs may forbid divisions by zero and overflows.
class WithInfinities {
 public:
  WithInfinities() { std::feholdexcept(&environment_); }
  ~WithInfinities() { std::fesetenv(&environment_); }
  WithInfinities(const WithInfinities&) = delete;

 private:
  std::fenv_t environment_;
};

template <class R>
class Bisection {
 public:
  /// Takes the squares of e, of which none is zero.
  Bisection(int n, const R* d, const R* squares) : n_(n), d_(d), squares_(squares) {
    low_ = high_ = d[0];
    for (int i = 0; i < n; ++i) {
      const R besides =
          (i > 0 ? std::sqrt(squares[i - 1]) : 0) + (i < n - 1 ? std::sqrt(squares[i]) : 0);
      low_ = std::min(low_, d[i] - besides);
      high_ = std::max(high_, d[i] + besides);
    }
  }

  /// The values are tried and found in so many batches.
  static int Batches(int cells) { return (cells + kBatch<R> - 1) / kBatch<R>; }

  /// Cuts the range of all eigenvalues into `cells`, a power of two, and counts those below the end
  /// of each cell. Then, looks for each eigenvalue in its own cell.
  void FindValues(int cells, int* counts, R* values, SharedSteps& batches, int threads) {
    cells_ = cells;
    counts_ = counts;
    OnWorkers(std::min(threads, Batches(cells)), [&](int member, int members) {
      const WithInfinities scope;
      auto next = batches.For(member, members);
      next([&](int batch) { CountBatch(batch * kBatch<R>); });
      next([&](int batch) { FindBatch(batch * kBatch<R>, values); });
    });
  }

 private:
  /// The sum would round a small `high_` away beside a large `low_`.
  R EndOfCell(int cell) const {
    return cell == cells_ - 1 ? high_ : low_ + (high_ - low_) / cells_ * (cell + 1);
  }

  void CountBatch(int first) const {
    R ends[kBatch<R>];
    int below[kBatch<R>];
    for (int k = 0; k < kBatch<R>; ++k) ends[k] = EndOfCell(first + k);
    CountBelow(ends, below);
    std::copy_n(below, std::min(kBatch<R>, cells_ - first), counts_ + first);
  }

  /// Eigenvalue number j is below x if more than j are.
  void FindBatch(int first, R* values) const {
    if (first >= n_) return;
    Place<R> low[kBatch<R>], high[kBatch<R>];
    Place<R> widest = 0;
    for (int k = 0; k < kBatch<R>; ++k) {
      const int cell = std::upper_bound(counts_, counts_ + cells_ - 1, first + k) - counts_;
      low[k] = PlaceOf(EndOfCell(cell - 1));
      high[k] = PlaceOf(EndOfCell(cell));
      widest = std::max(widest, high[k] / 2 - low[k] / 2);
    }
    for (; widest > 0; widest /= 2) {
      R middle[kBatch<R>];
      int below[kBatch<R>];
      const auto middleOf = [&](int k) { return low[k] + (high[k] / 2 - low[k] / 2); };
      for (int k = 0; k < kBatch<R>; ++k) middle[k] = NumberAt<R>(middleOf(k));
      CountBelow(middle, below);
      for (int k = 0; k < kBatch<R>; ++k) (below[k] > first + k ? high : low)[k] = middleOf(k);
    }
    for (int k = 0; k < std::min(kBatch<R>, n_ - first); ++k)
      values[first + k] = NumberAt<R>(high[k]);
  }

  void CountBelow(const R* x, int* below) const {
    using Lanes = decltype(Wide<R>() < Wide<R>());  // -1 where true
    Wide<R> points[kVectors], pivots[kVectors];
    Lanes counts[kVectors] = {};
    for (int v = 0; v < kVectors; ++v) {
      points[v] = Load(x + v * kLanes<R>);
      pivots[v] = Broadcast(R(1));
    }
    for (int i = 0; i < n_; ++i) {
      const Wide<R> d = Broadcast(d_[i]);
      const Wide<R> square = Broadcast(i == 0 ? R(0) : squares_[i - 1]);
      Unroll<kVectors>([&](auto v) {
        pivots[v] = d - points[v] - square / pivots[v];
        counts[v] += reinterpret_cast<Lanes>(pivots[v]) < 0;
      });
    }
    for (int k = 0; k < kBatch<R>; ++k) below[k] = -counts[k / kLanes<R>][k % kLanes<R>];
  }

  const int n_;
  const R* const d_;
  const R* const squares_;
  R low_;
  R high_;
  int cells_ = 0;
  int* counts_ = nullptr;
};

/// Scales the matrix by a power of two, lest the squares of small entries vanish, and squares e.
/// None may become zero. Returns the factor that scales back.
template <class R>
R SquareForBisection(int n, R* d, R* e) {
  constexpr int kExponent = std::numeric_limits<R>::max_exponent / 2 - 4;
  R norm = std::abs(d[n - 1]);
  for (int i = 0; i < n - 1; ++i) norm = std::max({norm, std::abs(d[i]), std::abs(e[i])});
  const int exponent = std::clamp(kExponent - std::ilogb(norm), -kExponent, kExponent);
  const R factor = std::scalbn(R(1), exponent);
  for (int i = 0; i < n; ++i) d[i] *= factor;
  for (int i = 0; i < n - 1; ++i) {
    e[i] = std::max((e[i] * factor) * (e[i] * factor), std::numeric_limits<R>::min());
  }
  return 1 / factor;
}

/// Whether the matrix is one block of finite numbers.
template <class R>
bool IsUnreduced(int n, const R* d, const R* e) {
  const R rounding = std::numeric_limits<R>::epsilon();
  for (int i = 0; i < n - 1; ++i) {
    const R negligible = rounding * (std::abs(d[i]) + std::abs(d[i + 1]));
    if (!(std::abs(e[i]) > negligible) || std::isinf(e[i])) return false;
  }
  return true;
}

}  // namespace

template <class R>
int FindEigenvalues(int n, R* d, R* e) {
  constexpr int kFewestThreads = 4;
  const int threads = n < kSmallestToShareValues ? 1 : AskThreads();
  if (threads >= kFewestThreads && IsUnreduced(n, d, e)) {
    const int cells = std::bit_ceil(static_cast<unsigned>(n));
    const Buffer<int> counts = AllocateBuffer<int>(cells);
    const Buffer<R> values = AllocateBuffer<R>(n);
    SharedSteps batches(Bisection<R>::Batches(cells));
    if (counts && values && batches.IsAllocated()) {
      const R back = SquareForBisection(n, d, e);
      Bisection<R>(n, d, e).FindValues(cells, counts.get(), values.get(), batches, threads);
      for (int i = 0; i < n; ++i) d[i] = values[i] * back;
      if (!std::is_sorted(d, d + n)) SortValues(n, d);  // close ones may differ by rounding
      return 0;
    }
  }
  return Sterf(n, d, e);
}

template int FindEigenvalues(int, float*, float*);
template int FindEigenvalues(int, double*, double*);

}  // namespace qlapack
