// Runs with several BLAS libraries and settings, see CMakeLists.txt.
#include "threads/standing_team.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <thread>
#include <vector>

#include "support/probes.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

const int kProcessors = omp_get_num_procs();

bool HasUserSetWaiting() { return std::getenv("OMP_WAIT_POLICY") != nullptr; }

/// Whether a call opens a region of its own.
bool OpensRegion() {
  probes::TakeRegions();
  OnWorkers(kProcessors, [](int, int) {});
  return probes::TakeRegions() > 0;
}

/// Whether calls open regions in the end: the team leaves a second after the last thread without a
/// core.
bool OpensRegionsAgain() {
  for (int seconds = 0; seconds < 20; ++seconds) {
    if (OpensRegion()) return true;
    sleep(1);
  }
  return false;
}

/// The processor time, in milliseconds, that its threads take in the 50 ms after a call. Those of a
/// region take some each.
double TimeOfIdleThreads() {
  OnWorkers(kProcessors, [](int, int) {});
  const std::clock_t begin = std::clock();
  usleep(50000);
  return (std::clock() - begin) * 1e3 / CLOCKS_PER_SEC;
}

/// One member has a core that another thread keeps busy.
void OpenRegionsWithoutACoreForAll() {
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
    OnWorkers(kProcessors, [&](int member, int) {
      if (member != 1) return;
      sched_setaffinity(0, sizeof shared, &shared);
      for (const double end = omp_get_wtime() + 0.02; omp_get_wtime() < end;) {
      }
      sched_setaffinity(0, sizeof all, &all);
    });
  }
  isOver = true;
  other.join();
  usleep(50000);  // for the region of the team
}

/// Some calls after each other, at times so close that its threads are awake.
void CallAndCheck(int calls) {
  for (int i = 0; i < calls; ++i) {
    if (i % 64 == 0) usleep(2000);
    const int threads = 2 + i % (kProcessors - 1);
    std::vector<int> done(threads);
    OnWorkers(threads, [&](int member, int members) {
      for (int part = member; part < threads; part += members) ++done[part];
    });
    ASSERT_EQ(done, std::vector<int>(threads, 1));
  }
}

TEST(StandingTeam, ServesCallsBesideABlasWithThreadsOfItsOwn) {
  if (!std::getenv("BLAS_HAS_THREADS")) GTEST_SKIP();
  EXPECT_TRUE(StandingTeam::IsForGood());
  TimeOfIdleThreads();  // until it has begun
  EXPECT_LT(TimeOfIdleThreads(), 2 * kProcessors);
  EXPECT_FALSE(OpensRegion());
}

TEST(StandingTeam, ServesOneCallAfterTheOther) {
  if (kProcessors == 1) GTEST_SKIP();
  CallAndCheck(3000);
  std::vector<std::thread> callers;  // It serves one of them at a time.
  for (int i = 0; i < 4; ++i) callers.emplace_back(CallAndCheck, 300);
  for (std::thread& caller : callers) caller.join();
}

// Neither the thread sanitizer nor the emulator for AArch64 can start threads in a forked process.
#if !defined(__SANITIZE_THREAD__) && !defined(__aarch64__)
TEST(StandingTeam, StartsAnewInAForkedProcess) {
  if (kProcessors == 1) GTEST_SKIP();
  CallAndCheck(10);
  const pid_t child = fork();
  if (child == 0) {
    std::thread([] { CallAndCheck(100); }).join();  // The thread that forked works alone.
    _exit(testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}
#endif

TEST(StandingTeam, ServesForSomeTimeIfThreadsLoseTheirCores) {
  if (StandingTeam::IsForGood() || HasUserSetWaiting() || kProcessors == 1) GTEST_SKIP();
  EXPECT_TRUE(OpensRegionsAgain());
  OpenRegionsWithoutACoreForAll();
  EXPECT_FALSE(OpensRegion());
  CallAndCheck(1000);
  EXPECT_TRUE(OpensRegionsAgain());
}

TEST(StandingTeam, IsLeftOutWhereTheUserSaysHowThreadsWait) {
  if (!HasUserSetWaiting() || kProcessors == 1) GTEST_SKIP();
  OpenRegionsWithoutACoreForAll();
  EXPECT_TRUE(OpensRegion());
  EXPECT_GT(TimeOfIdleThreads(), 10);
}

}  // namespace
}  // namespace qlapack
