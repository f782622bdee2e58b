#include "lapack/reduction/sytrd_tuning.h"

#include <algorithm>

#include "frame/element.h"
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
  const int threads = budget.threads, width = n <= 1000 ? 16 : 32;
  if (budget.policy == ThreadPolicyAll && threads > 1 && n > kLargestWithoutThreads<T>) {
    const int lastPart = n <= 1000 ? 50 : n <= 6000 ? 100 : 200;
    return {ThreadsOfWorkspace<T>(n, threads), width, kStripeWidth, lastPart, kOrderOfOwnWork};
  }
  return {std::clamp(n / kColumnsPerThread, 1, std::min(threads, kMostThreads)), width,
          kStripeWidth,
          n <= (threads == 1 ? kLargestWithoutTeam : kLargestAlone<T>) ? n : kLastPartAlone,
          kOrderOfOwnWork};
}

#define QLAPACK_DEFINE(letter, T) template SytrdPlan PlanSytrd<T>(int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
