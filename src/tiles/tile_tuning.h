// Measured settings of the inverses: they work by tiles, with a window of columns of tiles.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>

#include "frame/tuning.h"
#include "threads/threads.h"

namespace qlapack {

/// The questions that a tuning function answers, by the numbers that all families use for them.
enum TileTuneKind {
  kInverseThreads = 1,        ///< the threads that suit the order, at most those available
  kInverseTileOrder = 5,      ///< the order of a tile
  kInverseMinimalOrder = 10,  ///< threads pay for matrices above this order
  kInverseWindow = 13         ///< how many columns of tiles are kept as copies at once
};

struct TileTuning {
  int threads;
  int tileOrder;
  int window;
};

/// The settings for orders up to this one, for each key of a list of thread counts.
template <std::size_t kKeys>
using TileTunings = UpTo<TileTuning[kKeys]>;

/// Looks up one setting in a table; 0 for a question that it has no answer to.
template <const auto& kThreads, const auto& kTable>
int TuneTiles(int n, int threads, int kind) {
  const TileTuning& found = SettingFor(kTable, n)[ThresholdIndex(kThreads, threads)];
  switch (kind) {
    case kInverseThreads:
      return std::min(threads, found.threads);
    case kInverseTileOrder:
      return found.tileOrder;
    case kInverseWindow:
      return found.window;
    default:
      return 0;
  }
}

/// The settings for a call; none where the reference routine serves better. With every thread asked
/// for, the tiles serve for any order.
template <class Tune>
std::optional<TileTuning> PlanTiles(int n, Tune tune) {
  const ThreadBudget budget = AskThreadBudget();
  const int threads = TunedThreadRule(budget, tune(n, budget.threads, kInverseThreads));
  const bool pays = threads > 1 && n > tune(n, threads, kInverseMinimalOrder);
  if (threads < 1 || (!pays && budget.policy != ThreadPolicyAll)) return std::nullopt;
  return TileTuning{threads, tune(n, threads, kInverseTileOrder), tune(n, threads, kInverseWindow)};
}

/// The tiles to work with under a plan: a few threads want larger ones than the tables have, which
/// were made for many, and fewer columns of tiles in work. Measured on 8 x86-64 cores on orders
/// from 64 to 5000, by `make tune ARGS="getri potri"`; `most` are the limits for the routine.
inline TileTuning TilesToUse(int n, TileTuning plan, const TileTuning& most) {
  if (plan.threads > 1 && plan.threads <= most.threads) {
    plan.tileOrder = std::max(plan.tileOrder, std::min(16 * (n / 128 + 2), most.tileOrder));
    plan.window = std::min(plan.window, most.window);
  }
  plan.window = std::min(plan.window, (n + plan.tileOrder - 1) / plan.tileOrder);
  return plan;
}

}  // namespace qlapack
