// The eigenvalues of a tridiagonal matrix T by bisection: as many of them are below x as there are
// negative pivots when T - x is eliminated,
//
//     p(0) = d(0) - x,   p(i) = d(i) - x - e(i-1)^2 / p(i-1).
//
// That takes more operations than the QL iteration of ?STERF, where each one waits for the last.
// But many x can be tried at once, in the lanes of vectors and by all threads.

#include "lapack/eigen/syev_values.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "frame/buffer.h"
#include "lapack/eigen/steqr.h"
#include "threads/threads.h"
#include "vectors/simd.h"

namespace qlapack {
namespace {

/// How many x are tried at once: while some vectors wait for their division, others divide.
constexpr int kVectors = 4;
template <class R>
constexpr int kBatch = kVectors* kLanes<R>;

template <class R>
class Bisection {
 public:
  /// Squares the entries of e.
  Bisection(int n, R* d, R* e) : n_(n), d_(d), squares_(e) {
    low_ = high_ = d[0];
    R largestSquare = 0;
    for (int i = 0; i < n; ++i) {
      const R besides = (i > 0 ? std::abs(e[i - 1]) : 0) + (i < n - 1 ? std::abs(e[i]) : 0);
      low_ = std::min(low_, d[i] - besides);
      high_ = std::max(high_, d[i] + besides);
    }
    for (int i = 0; i < n - 1; ++i) largestSquare = std::max(largestSquare, e[i] *= e[i]);
    least_ = std::numeric_limits<R>::min() * std::max(R(1), largestSquare);
  }

  /// Cuts the range of all eigenvalues into `cells`, a power of two, and counts those below the end
  /// of each cell.
  void CountInCells(int cells, int* counts, int threads) {
    cells_ = cells;
    counts_ = counts;
    ShareBatches(cells, threads, [this](int first) {
      R ends[kBatch<R>];
      for (int k = 0; k < kBatch<R>; ++k) ends[k] = EndOfCell(first + k);
      int below[kBatch<R>];
      CountBelow(ends, below);
      std::copy_n(below, std::min(kBatch<R>, cells_ - first), counts_ + first);
    });
  }

  void FindValues(R* values, int threads) const {
    ShareBatches(n_, threads, [&](int first) { FindBatch(first, values); });
  }

 private:
  template <class Work>
  static void ShareBatches(int count, int threads, Work work) {
    OnWorkers(threads, [&](int member, int members) {
      for (int first = member * kBatch<R>; first < count; first += members * kBatch<R>) work(first);
    });
  }

  R EndOfCell(int cell) const { return low_ + (high_ - low_) / cells_ * (cell + 1); }

  /// Eigenvalue number j is below x if more than j are.
  void FindBatch(int first, R* values) const {
    constexpr int kDigits = std::numeric_limits<R>::digits;
    R low[kBatch<R>], high[kBatch<R>], middle[kBatch<R>];
    int below[kBatch<R>];
    for (int k = 0; k < kBatch<R>; ++k) {
      const int cell = std::upper_bound(counts_, counts_ + cells_ - 1, first + k) - counts_;
      low[k] = EndOfCell(cell - 1);
      high[k] = EndOfCell(cell);
    }
    for (int bit = std::bit_width(static_cast<unsigned>(cells_)); bit <= kDigits + 2; ++bit) {
      for (int k = 0; k < kBatch<R>; ++k) middle[k] = (low[k] + high[k]) / 2;
      CountBelow(middle, below);
      for (int k = 0; k < kBatch<R>; ++k) (below[k] > first + k ? high : low)[k] = middle[k];
    }
    for (int k = 0; k < std::min(kBatch<R>, n_ - first); ++k) {
      values[first + k] = (low[k] + high[k]) / 2;
    }
  }

  void CountBelow(const R* x, int* below) const {
    using Lanes = decltype(Wide<R>() < Wide<R>());  // -1 where true
    Wide<R> points[kVectors], pivots[kVectors];
    Lanes counts[kVectors] = {};
    const Wide<R> zero = {}, least = Broadcast(least_);
    for (int v = 0; v < kVectors; ++v) {
      points[v] = Load(x + v * kLanes<R>);
      pivots[v] = zero + 1;
    }
    for (int i = 0; i < n_; ++i) {
      const Wide<R> d = Broadcast(d_[i]);
      const Wide<R> square = Broadcast(i == 0 ? R(0) : squares_[i - 1]);
      Unroll<kVectors>([&](auto v) {
        const Wide<R> pivot = d - points[v] - square / pivots[v];
        const Lanes isTiny = (pivot < least) & (pivot > -least);
        pivots[v] = isTiny ? -least : pivot;
        counts[v] += pivots[v] < zero;
      });
    }
    for (int k = 0; k < kBatch<R>; ++k) below[k] = -counts[k / kLanes<R>][k % kLanes<R>];
  }

  const int n_;
  const R* const d_;
  const R* const squares_;
  R low_;
  R high_;
  R least_;  ///< of all sizes a pivot may have, lest a quotient overflows
  int cells_ = 0;
  int* counts_ = nullptr;
};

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
  constexpr int kFewestThreads = 4, kLeastOrder = 100;
  const int threads = OrvGetMaxThreads();
  if (threads >= kFewestThreads && n >= kLeastOrder && IsUnreduced(n, d, e)) {
    const int cells = std::bit_ceil(static_cast<unsigned>(n));
    const Buffer<int> counts = AllocateBuffer<int>(cells);
    const Buffer<R> values = AllocateBuffer<R>(n);
    if (counts && values) {
      Bisection<R> bisection(n, d, e);
      bisection.CountInCells(cells, counts.get(), threads);
      bisection.FindValues(values.get(), threads);
      std::copy_n(values.get(), n, d);
      return 0;
    }
  }
  return SteqrValuesOnly(n, d, e);
}

template int FindEigenvalues(int, float*, float*);
template int FindEigenvalues(int, double*, double*);

}  // namespace qlapack
