#include "lapack/reduction/sytrd_tuning.h"

#include <algorithm>

#include "frame/element.h"
#include "frame/tuning.h"
#include "lapack/reduction/sytrd_workspace.h"

namespace qlapack {

template <class T>
SytrdPlan PlanSytrd(int n, ThreadBudget budget) {
  constexpr int kColumnsPerThread = 125;  // with fewer it waits more than it works
  constexpr int kMostThreads = 48;
  constexpr int kStripeWidth = 16;
  constexpr int kOrderOfOwnWork = 1500;  // smaller ones lie in the caches, which are equally fast
  // A single thread that the call has works like that for longer.
  constexpr int kLargestWithoutTeam = PerPrecision<T>(1000, 1000, 500, 350);
  constexpr int kLastPartAlone = PerPrecision<T>(400, 400, 250, 200);
  constexpr UpTo<int> kLastPartOfAll[] = {{1000, 50}, {6000, 100}, {kAnySize, 200}};
  const int several = std::min({n / kColumnsPerThread, budget.threads, kMostThreads});
  const int tuned = n <= kLargestAlone<T> ? 1 : several;
  const int threads = n <= kLargestWithoutThreads<T> ? 1 : TunedThreadRule(budget, tuned);
  const bool usesAll = threads > 1 && budget.policy == ThreadPolicyAll;
  const int lastPart = usesAll ? SettingFor(kLastPartOfAll, n) : kLastPartAlone;
  const bool isForCaller = threads == 1 && n <= kLargestWithoutTeam;
  return {threads, n <= 1000 ? 16 : 32, kStripeWidth, isForCaller ? n : lastPart, kOrderOfOwnWork};
}

#define QLAPACK_DEFINE(letter, T) template SytrdPlan PlanSytrd<T>(int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
