/*
 * Checks the options, the allocator and the error reports of the service library, above all with
 * input at or beyond its limits. Options outlast the test that sets them, so tests that change the
 * thread settings put them back. Functions that the test program replaces are reached through
 * ORIGINAL.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <omp.h>
#include <unistd.h>

#include <cstdint>
#include <limits>

#include "service/service.h"

namespace {

/// The service library's own function, which the test program replaces by a probe.
template <class Function>
Function* Original(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}
// The name is looked up as it is spelled, which takes a function with C linkage.
#define ORIGINAL(function) Original(&function, #function)

TEST(Settings, ThreadsAreThoseOfTheRuntimeUnlessSet) {
  EXPECT_EQ(OrvGetMaxThreads(), omp_get_max_threads());
  OrvSetMaxThreads(7);
  EXPECT_EQ(OrvGetMaxThreads(), 7);
  OrvSetMaxThreads(-3);
  EXPECT_EQ(OrvGetMaxThreads(), omp_get_max_threads());
}

TEST(Settings, OneThreadInsideARegionThatCanNotNest) {
  OrvSetMaxThreads(4);
  for (const int levels : {1, 2}) {
    omp_set_max_active_levels(levels);
    int seen = 0;
#pragma omp parallel num_threads(2) reduction(+ : seen)
    seen += OrvGetMaxThreads();
    // With one level each of the two members sees 1 thread, 2 in all; with two levels each sees
    // the 4 that were set, 8 in all.
    EXPECT_EQ(seen, levels == 1 ? 2 : 8);
  }
  omp_set_max_active_levels(1);
  OrvSetMaxThreads(0);
}

int RegionSize() {
  int size = 0;
#pragma omp parallel num_threads(4) reduction(+ : size)
  ++size;
  return size;
}

/// Whoever opens it: the program or the BLAS may do so before it calls this library.
TEST(Settings, OneThreadInTheRegionsOfAForkedProcess) {
  EXPECT_EQ(RegionSize(), 4);
  // The exit code carries the size of the region. A child that hangs is ended by the alarm's
  // signal, which does not count as an exit with code 1.
  EXPECT_EXIT((alarm(10), _exit(RegionSize())), testing::ExitedWithCode(1), "");
}

TEST(Settings, AnOptionOutOfRangeActsAsItsDefault) {
  OrvSetThreadUsingPolicy(ThreadPolicyAll);
  EXPECT_EQ(OrvGetThreadUsingPolicy(), ThreadPolicyAll);
  for (const int value : {-1, 3}) {
    // The first bad value meets ThreadPolicyAll, so a setter that merely ignored it would fail.
    OrvSetThreadUsingPolicy(value);
    EXPECT_EQ(OrvGetThreadUsingPolicy(), ThreadPolicyTuned);
  }
  OrvSetCfmaAccelerationOption(1);
  EXPECT_EQ(OrvGetCfmaAccelerationOption(), 1);
  OrvSetCfmaAccelerationOption(2);
  EXPECT_EQ(OrvGetCfmaAccelerationOption(), 0);
}

TEST(Settings, LettersAreTheSameInEitherCase) {
  EXPECT_TRUE(Lsame("U", "U") && Lsame("upper", "U") && Lsame("L", "l"));
  // The last two pairs differ by 32 in ASCII, as the two cases of a letter do, but are no letters.
  EXPECT_FALSE(Lsame("U", "L") || Lsame("@", "`") || Lsame("1", "Q"));
}

TEST(Memory, GivesAlignedBlocksOrNull) {
  const auto allocate = ORIGINAL(OrvAllocate);
  const auto release = ORIGINAL(OrvTypedFree);
  for (const std::size_t bytes : {0, 1, 5000}) {
    void* block = allocate(bytes, 128);
    ASSERT_NE(block, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 128, 0u);
    release(block);
  }
  release(nullptr);
  // The product of number and size is beyond the range of size_t.
  EXPECT_EQ(ORIGINAL(OrvCalloc)(std::numeric_limits<std::size_t>::max() / 2, 4, 128), nullptr);
}

// It takes the block from the program's own allocator, which here fills it with no numbers.
TEST(Memory, ClearsABlockForWhoAsksForZeros) {
  auto* const block = static_cast<std::uint64_t*>(ORIGINAL(OrvCalloc)(100, 8, 128));
  EXPECT_EQ(std::vector(block, block + 100), std::vector<std::uint64_t>(100));
  OrvTypedFree(block);
}

TEST(Messages, ReportsTellWhatIsWrongWithTheArgument) {
  const int null = 100004, value = 3;
  testing::internal::CaptureStderr();
  // The length of 5 ends the name after DGESV, and 100004 is reported as parameter 4 being NULL.
  ORIGINAL(Xerbla)("DGESV and more", &null, 5);
  ORIGINAL(Xerbla)("DGETRF", &value, 6);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            " ** On entry to DGESV parameter number 4 was NULL\n"
            " ** On entry to DGETRF parameter number 3 had an illegal value\n");
}

}  // namespace
