#include "threads/threads.h"

#include <gtest/gtest.h>

#include <atomic>

#include "support/probes.h"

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

}  // namespace
}  // namespace qlapack
