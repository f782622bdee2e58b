// Measured settings of the inverses: they work by tiles, with a window of block columns.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <type_traits>

#include "frame/element.h"
#include "frame/tuning.h"
#include "threads/threads.h"

namespace qlapack {

struct TileTuning {
  int threads;    ///< that suit the order
  int tileOrder;  ///< the order of a tile
  int window;     ///< how many block columns are in work at once, and have copies
};

/// The settings for orders up to this one, for each key of a list of thread counts.
template <std::size_t kKeys>
using TileTunings = UpTo<TileTuning[kKeys]>;

/// Looks up the settings for a matrix of order n when so many threads are there.
template <const auto& kThreads, const auto& kTable>
TileTuning TuneTiles(int n, int threads) {
  TileTuning found = SettingFor(kTable, n)[ThresholdIndex(kThreads, threads)];
  found.threads = std::min(threads, found.threads);
  return found;
}

/// The settings for a call; none where one thread serves better, as it does up to `orderOfOne`.
/// With every thread asked for, the tiles serve for any order.
template <class Tune>
std::optional<TileTuning> PlanTiles(int n, int orderOfOne, Tune tune) {
  const ThreadBudget budget = AskThreadBudget();
  const int threads = TunedThreadRule(budget, tune(n, budget.threads).threads);
  const bool pays = threads > 1 && n > orderOfOne;
  if (!pays && budget.policy != ThreadPolicyAll) return std::nullopt;
  TileTuning plan = tune(n, threads);
  plan.threads = threads;
  return plan;
}

/// The plan for the inverse of a matrix; none where one thread serves better. `tune` has tiles for
/// many threads. A few want larger ones, and fewer copies, as measured on 8 x86-64 cores on orders
/// from 500 to 10000. Single numbers are multiplied so fast that their tiles have to be larger.
template <class T, class Tune>
std::optional<TileTuning> PlanInverse(int n, Tune tune) {
  constexpr int kOrderOfOne = PerPrecision<T>(320, 275, 200, 165);
  static constexpr UpTo<int> kMostOfSingle[] = {{2500, 240}, {4500, 336}, {kAnySize, 480}};
  static constexpr UpTo<int> kMostOfOthers[] = {{2200, 192}, {4000, 240}, {kAnySize, 480}};
  std::optional<TileTuning> plan = PlanTiles(n, kOrderOfOne, tune);
  if (!plan || plan->threads > kMeasuredThreads) return plan;
  if (plan->threads > 1) {
    const int most = SettingFor(std::is_same_v<T, float> ? kMostOfSingle : kMostOfOthers, n);
    const int suitable = 16 * (n / 128 + PerPrecision<T>(2, 2, 2, 1));
    plan->tileOrder = std::max(plan->tileOrder, std::min(suitable, most));
  }
  plan->window = std::min(plan->window, n <= 1000 ? 8 : 4);
  return plan;
}

}  // namespace qlapack
