/*
 * Tests the barrier, the atomic operations and the messages of the service library. The first two
 * are run by several threads at once, whose results are checked after they have ended; the
 * messages are read back from stderr.
 */
#include "service/service.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "support/threads.h"

namespace {

using qlapack::OnThreads;

TEST(Barrier, ShowsEveryMemberWhatTheOthersWrote) {
  constexpr int kMembers = 5;
  // Rounds 50, 100, 150 and 200 have a late member, 1 to 4 in turn.
  constexpr int kRounds = 200;
  TeamBarrierArea barrier;
  BarrierInit(&barrier, 2);
  // The number of members given last must count, not the 2 from before.
  BarrierReinit(&barrier, kMembers);
  int written[kMembers] = {};
  int wrong[kMembers] = {};

  OnThreads(kMembers, [&](int member) {
    for (int round = 1; round <= kRounds; ++round) {
      // Now and then the others have to wait long.
      if (round % 50 == 0 && member == round / 50) usleep(5000);
      written[member] = round;
      BarrierWait(&barrier, member);
      for (const int value : written) wrong[member] += value != round;
      // Without this second wait, a fast member could write the next round while others still read
      // this one.
      BarrierWait(&barrier, member);
    }
  });

  for (const int count : wrong) EXPECT_EQ(count, 0);
}

TEST(Atomics, LoseNothingBetweenThreads) {
  constexpr int kThreads = 4;
  constexpr int kSteps = 2000;
  int counter = 0;
  int exchanged = 0;
  // This needs more than 32 bits, so a sum cut to an int shows.
  constexpr std::int64_t kLarge = std::int64_t{1} << 40;
  std::int64_t sum = 0;
  AtomicStoreInt64(&sum, kLarge);

  OnThreads(kThreads, [&](int) {
    for (int i = 0; i < kSteps; ++i) {
      AtomicInc(&counter);
      AtomicAddInt64(&sum, 2);
      AtomicIncInt64(&sum);
      int expected = AtomicLoad(&exchanged);
      // The loop counts on a failed exchange to put the current value into expected.
      while (!AtomicCmpxchg(&exchanged, &expected, expected + 1)) {
      }
    }
  });

  EXPECT_EQ(counter, kThreads * kSteps);
  EXPECT_EQ(exchanged, kThreads * kSteps);
  EXPECT_EQ(sum, kLarge + 3 * kThreads * kSteps);
  // The result is the new value: 7999 after 8000.
  EXPECT_EQ(AtomicDec(&counter), kThreads * kSteps - 1);
  EXPECT_EQ(AtomicAddInt64(&sum, -3), kLarge + 3 * kThreads * kSteps - 3);
  EXPECT_EQ(AtomicIncInt64(&sum), kLarge + 3 * kThreads * kSteps - 2);
}

/// The next definition: this program has one of its own.
const auto kInform = reinterpret_cast<decltype(&OrvInform)>(dlsym(RTLD_NEXT, "OrvInform"));

TEST(Messages, EachHaveLinesOfTheirOwn) {
  testing::internal::CaptureStderr();
  kInform("BLAS: Invalid OrvGemmPackParam");
  kInform("GetOptimalSquare: one of array parameters is NULL\n");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "BLAS: Invalid OrvGemmPackParam\n"
            "GetOptimalSquare: one of array parameters is NULL\n");
}

}  // namespace
