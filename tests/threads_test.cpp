#include "threads/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cfenv>

#include "support/probes.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

// Whoever is called from a region of the library may ask for threads: the library's own product,
// the BLAS, a routine that the program brings. Regions within regions would then start a multitude.
TEST(OnTeam, LeavesItsMembersNoFurtherThreads) {
  const probes::Threads scope(3);
  omp_set_max_active_levels(3);
  const int available = omp_get_max_threads();
  std::atomic<int> members = 0, threadsOfMembers = 0, threadsOfRegions = 0;
#pragma omp parallel num_threads(2)  // the program's own, which may open others
  OnTeam(OrvGetMaxThreads(), [&](int, int) {
    ++members;
    threadsOfMembers += OrvGetMaxThreads() + omp_get_max_threads();
#pragma omp parallel num_threads(2)
    ++threadsOfRegions;
  });
  EXPECT_EQ(members, 2 * 3);
  EXPECT_EQ(threadsOfMembers, 2 * members);
  EXPECT_EQ(threadsOfRegions, members);

  EXPECT_EQ(omp_get_max_threads(), available);
  EXPECT_EQ(omp_get_max_active_levels(), 3);
  omp_set_max_active_levels(1);
}

/// A program chooses the direction for the thread that calls, and keeps it there.
TEST(OnTeam, RoundsAsTheCallerDoes) {
  const auto membersThatRoundUpward = [] {
    std::atomic<int> count = 0;
#pragma omp parallel num_threads(4)
    if (std::fegetround() == FE_UPWARD) ++count;
    return count.load();
  };
  EXPECT_EQ(membersThatRoundUpward(), 0);
  std::fesetround(FE_UPWARD);
  OnTeam(4, [](int, int) { EXPECT_EQ(std::fegetround(), FE_UPWARD); });
  EXPECT_EQ(membersThatRoundUpward(), 1);
  std::fesetround(FE_TONEAREST);
}

/// What the call does between its regions, it does by itself, as if there were no region yet.
TEST(InOneRegion, JoinsTheRegionsOfACall) {
  constexpr int kThreads = 4;
  const probes::Threads scope(kThreads);
  for (const int levels : {1, 2}) {
    omp_set_max_active_levels(levels);
    probes::TakeRegions();
    std::atomic<int> calls = 0;
    InOneRegion(true, [&] {
      for (const int threads : {kThreads, 2, kThreads}) {
        EXPECT_EQ(OrvGetMaxThreads(), kThreads);
        std::atomic<int> sum = 0;
        OnTeam(threads, [&](int member, int) {
          EXPECT_EQ(OrvGetMaxThreads(), 1);
          sum += 1 + member;
        });
        EXPECT_EQ(sum, threads * (threads + 1) / 2);
      }
      InOneRegion(true, [&] { OnWorkers(3, [&](int, int) { ++calls; }); });
    });
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(probes::TakeRegions(), 1);
    EXPECT_EQ(omp_get_max_active_levels(), levels);
    EXPECT_EQ(OrvGetMaxThreads(), kThreads);
  }
  omp_set_max_active_levels(1);
}

}  // namespace
}  // namespace qlapack
