// How the four factorizations are run. Measured on 8 x86-64 cores with AVX-512.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "frame/element.h"
#include "householder/wide_panels.h"
#include "threads/threads.h"

namespace qlapack {

/// How a matrix is factored by block columns.
struct QrfPlan {
  int threads;
  int width;   ///< of a block column
  int window;  ///< how many panels are in use at once
};

/// Wide panels suit the products with them, narrow ones the single thread that factors each while
/// the others may wait for it. The more panels are in use, the less often each block column passes
/// by, until they outgrow the last cache. Up to some size, waking threads takes longer than they
/// save.
template <class T>
QrfPlan PlanQrf(std::int64_t m, std::int64_t n, ThreadBudget budget) {
  constexpr int kLargestForOne = 250 * 250;
  const int threads = TunedThreadRule(budget, m * n <= kLargestForOne ? 1 : budget.threads);
  const int order = std::min(m, n);
  using Wide = WidePanels<T>;
  // With fewer columns, threads would wait too often for the one that factors a wide panel.
  const bool isWideEnough = order >= 5 * Wide::kWidth * threads;
  if (Wide::AreFor(m) && Wide::AreWorthTheirRoom(order) && isWideEnough) {
    return {threads, Wide::kWidth, Wide::Slots(order, 6)};
  }
  const int width = order <= (threads == 1 ? 600 : 6000) ? 32 : 64;
  const int panels = (order + width - 1) / width;
  constexpr std::int64_t kBytesOfPanels = 20 << 20;
  const int most = std::max<std::int64_t>(4, kBytesOfPanels / (sizeof(T) * width * m));
  return {threads, width, std::min({panels, most, threads == 1 ? 8 : 32})};
}

/// Whether plain loops are the fastest way to factor a matrix. They are for few rows, also with
/// several times as many columns.
inline bool IsTiny(std::int64_t m, std::int64_t n) { return m <= 10 && n <= 30; }

/// Whether one thread does best to factor a matrix as a single panel.
inline bool IsOnePanel(std::int64_t m, std::int64_t n) { return m * n <= 100 * 100; }

/// Whether a matrix is so much higher than wide that it is factored best in its place, each thread
/// in rows of its own. A single thread does better by block columns, but in single precision.
template <class T>
bool IsTall(std::int64_t m, std::int64_t n, int threads) {
  constexpr int kWidest = 128;
  return m / 4 >= n && n <= kWidest && (threads > 1 || std::is_same_v<T, float>);
}

}  // namespace qlapack
