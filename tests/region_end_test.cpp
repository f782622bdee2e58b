// Runs with several BLAS libraries and settings, see CMakeLists.txt.
#include "threads/region_end.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <thread>

#include "threads/threads.h"

namespace qlapack {
namespace {

/// The processor time, in milliseconds, that its threads take in the 50 ms after a region. Left to
/// themselves, each of them takes some.
double TimeOfIdleThreads() {
  OnTeam(omp_get_num_procs(), [](int, int) {});
  const std::clock_t begin = std::clock();
  usleep(50000);
  return (std::clock() - begin) * 1e3 / CLOCKS_PER_SEC;
}

/// One member has a core that another thread keeps busy.
void OpenRegionsThatEndLate() {
  cpu_set_t all, shared;
  sched_getaffinity(0, sizeof all, &all);
  CPU_ZERO(&shared);
  CPU_SET(sched_getcpu(), &shared);
  std::atomic<bool> isOver = false;
  std::thread other([&] {
    sched_setaffinity(0, sizeof shared, &shared);
    while (!isOver) {
    }
  });
  for (int i = 0; i < 10; ++i) {
    OnTeam(omp_get_num_procs(), [&](int member, int) {
      if (member != 1) return;
      sched_setaffinity(0, sizeof shared, &shared);
      for (const double end = omp_get_wtime() + 0.02; omp_get_wtime() < end;) {
      }
      sched_setaffinity(0, sizeof all, &all);
    });
  }
  isOver = true;
  other.join();
  usleep(50000);  // for the threads that it starts
}

TEST(RegionEnd, LetsIdleThreadsSleepIfItIsOftenLate) {
  if (std::getenv("OMP_WAIT_POLICY")) GTEST_SKIP();
  OpenRegionsThatEndLate();
  EXPECT_TRUE(DoIdleThreadsSleep());
  EXPECT_LT(TimeOfIdleThreads(), 3);
}

TEST(RegionEnd, LetsThemSleepBesideABlasWithThreadsOfItsOwn) {
  if (!std::getenv("BLAS_HAS_THREADS")) GTEST_SKIP();
  TimeOfIdleThreads();
  EXPECT_TRUE(DoIdleThreadsSleep() && DoIdleThreadsAlwaysSleep());
  EXPECT_LT(TimeOfIdleThreads(), 3);
}

TEST(RegionEnd, LeavesThemAsTheUserHasSaid) {
  if (!std::getenv("OMP_WAIT_POLICY") || omp_get_num_procs() == 1) GTEST_SKIP();
  OpenRegionsThatEndLate();
  EXPECT_FALSE(DoIdleThreadsSleep() || DoIdleThreadsAlwaysSleep());
  EXPECT_GT(TimeOfIdleThreads(), 10);
}

}  // namespace
}  // namespace qlapack
