// How the four factorizations are run. Measured on 8 x86-64 cores with AVX-512. What is for more
// threads was found by simulation of 12 to 128 such cores.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <type_traits>

#include "frame/element.h"
#include "householder/wide_panels.h"
#include "threads/threads.h"

namespace qlapack {

/// The most rows of a matrix for which plain loops are fast.
inline constexpr int kTinyRows = 10;

/// The ways to factor a matrix.
enum class QrfWay {
  Tiny,      ///< by plain loops where it is
  OnePanel,  ///< as a copy that fits the cache
  Tall,      ///< each thread has rows of its own
  Wide,      ///< the square part first; then each thread has columns of its own
  Graph,     ///< by block columns, the tasks of a graph
};

/// How a matrix is factored by block columns.
struct QrfPlan {
  int threads;
  int width;   ///< of a block column
  int window;  ///< how many panels are in use at once
};

/// Up to some size, waking threads takes longer than they save.
inline constexpr int kLargestForOne = 250 * 250;

/// Each thread more saves less work than the one before, but makes the others wait as long: so the
/// best number grows as the root of what there is to share, the columns or the rows of a tall
/// matrix.
template <class T>
int ThreadsForQrf(std::int64_t m, std::int64_t n, ThreadBudget budget) {
  constexpr int kColumns = PerPrecision<T>(4, 2, 2, 2), kRows = 50;
  const int best = std::sqrt(std::max(n / kColumns, m / kRows));
  const int several = best < 12 ? kMeasuredThreads : best;  // a few more gain nothing
  return TunedThreadRule(budget, m * n <= kLargestForOne ? 1 : std::min(budget.threads, several));
}

template <class T>
QrfWay WayOfQrf(std::int64_t m, std::int64_t n, bool isRow, int threads) {
  const bool areFewRows = m <= kTinyRows && (m * n <= (isRow ? 600 : 300) || (isRow && m <= 6));
  if (m == 1 || (threads == 1 && (n == 1 || areFewRows))) return QrfWay::Tiny;
  const bool isSmall = threads == 1 && m * n <= kLargestForOne;
  if (n >= (isSmall ? 2 : 20) * m) return QrfWay::Wide;
  if (threads == 1 && m * n <= 100 * 100) return QrfWay::OnePanel;
  const int tall = threads > 1 && !kIsComplex<T> ? 4 : 6;  // times as many rows
  return m >= tall * n ? QrfWay::Tall : QrfWay::Graph;
}

/// The width of panels for many threads, of which each has so many columns on average: the fewer
/// these are, the longer the others wait for the one that factors a panel.
template <class T>
int WidthForManyThreads(std::int64_t columns) {
  constexpr int kFew = std::is_same_v<Real<T>, float> ? 60 : 110;
  return columns <= kFew ? 8 : columns <= 250 ? 16 : 32;
}

/// Wide panels suit the products with them, narrow ones the single thread that factors each while
/// the others may wait for it. The more panels are in use, the less often each block column passes
/// by, until they outgrow the last cache, or half of a matrix that isn't small.
template <class T>
QrfPlan PlanQrfGraph(std::int64_t m, std::int64_t n, int threads) {
  const int order = std::min(m, n);
  using Wide = WidePanels<T>;
  // With fewer columns, threads would wait too often for the one that factors a wide panel.
  const bool isWideEnough = order >= 5 * Wide::kWidth * threads;
  if (Wide::AreFor(m) && Wide::AreWorthTheirRoom(order) && isWideEnough) {
    return {threads, Wide::kWidth, Wide::Slots(order, 6)};
  }
  const int width = threads > kMeasuredThreads             ? WidthForManyThreads<T>(n / threads)
                    : order <= (threads == 1 ? 600 : 6000) ? 32
                                                           : 64;
  const int panels = (order + width - 1) / width;
  constexpr std::int64_t kBytesOfPanels = 20 << 20;
  const int fitting = kBytesOfPanels / (sizeof(T) * width * m);
  const int most = std::max(4, std::min(fitting, std::max(8, panels / 2)));
  return {threads, width, std::min({panels, most, threads == 1 ? 8 : 32})};
}

/// The columns of a tall matrix that are factored together. Copies of two such panels are kept, or
/// of one if there are only two. Together they take no more than half of the memory that a large
/// matrix has.
template <class T>
int WidthOfTallPanel(std::int64_t m, int n) {
  constexpr int kBest = 48;
  constexpr std::int64_t kLargeBytes = 4 << 20;
  constexpr int kFew = 7;  // where a second panel would cost too much
  if (m * n * static_cast<std::int64_t>(sizeof(T)) <= kLargeBytes || n <= kFew) {
    return std::min(n, kBest);
  }
  return std::min(n < 64 ? (n + 1) / 2 : n / 4 / 8 * 8, kBest);
}

/// Whether a matrix of so few columns is factored where it is stored, if that's by columns.
template <class T>
bool IsFactoredInPlace(std::int64_t m, int n) {
  constexpr std::int64_t kLargeBytes = 4 << 20;
  return n <= 10 || (n <= 48 && m * n * static_cast<std::int64_t>(sizeof(T)) > kLargeBytes);
}

}  // namespace qlapack
