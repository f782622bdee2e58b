#include "threads/shared_steps.h"

#include <gtest/gtest.h>

#include <atomic>

#include "support/threads.h"

namespace qlapack {
namespace {

/// Members that come late, or never, hold nobody up; each share is done once, and no step begins
/// before the last one is over.
TEST(SharedSteps, AreDoneInOrderWhoeverComes) {
  constexpr int kShares = 4, kSteps = 5;
  for (const int coming : {1, 3, kShares}) {
    HoldEachTaskOnce([&](const auto& hold) {
      SharedSteps steps(kShares);
      ASSERT_TRUE(steps.IsAllocated());
      std::atomic<int> done = 0;
      OnThreads(coming, [&](int member) {
        auto next = steps.For(member, kShares);
        for (int step = 0; step < kSteps; ++step) {
          next([&](int) {
            EXPECT_EQ(done / kShares, step);
            hold();
            ++done;
          });
          EXPECT_GE(done, (step + 1) * kShares);
        }
      });
      EXPECT_EQ(done, kShares * kSteps);
    });
  }
}

}  // namespace
}  // namespace qlapack
