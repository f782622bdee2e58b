#include "threads/threads.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <array>
#include <atomic>
#include <cfenv>
#include <limits>
#include <vector>

#include "support/probes.h"
#include "threads/one_region.h"
#include "threads/task_graph.h"

namespace qlapack {
namespace {

TEST(ShareInUnits, GivesWholeUnitsToAllButTheLastMember) {
  struct Case {
    int length, unit, members;
    std::vector<int> ends;
  };
  const Case kCases[] = {
      {1000, 12, 4, {252, 504, 756, 1000}},
      {25, 12, 8, {12, 24, 25, 25, 25, 25, 25, 25}},
      {100, 8, 3, {40, 72, 100}},
      {0, 8, 2, {0, 0}},
  };
  for (const Case& c : kCases) {
    int end = 0;
    for (int rank = 0; rank < c.members; ++rank) {
      const Range slice = ShareInUnits(c.length, c.unit, c.members, rank);
      EXPECT_EQ(slice.begin, end) << c.length << ", member " << rank;
      EXPECT_EQ(slice.end, c.ends[rank]) << c.length << ", member " << rank;
      end = slice.end;
    }
  }
}

// Whoever is called from a region of the library may ask for threads: the library's own product,
// the BLAS, a routine that the program brings. Regions within regions would then start a multitude.
TEST(OnWorkers, LeavesItsMembersNoFurtherThreads) {
  const probes::Threads scope(3);
  omp_set_max_active_levels(3);
  const int available = omp_get_max_threads();
  std::atomic<int> members = 0, threadsOfMembers = 0, threadsOfRegions = 0;
#pragma omp parallel num_threads(2)  // the program's own, which may open others
  OnWorkers(OrvGetMaxThreads(), [&](int, int) {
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

void FlushSubnormalNumbersToZero() {
#if defined(__aarch64__)
  __builtin_aarch64_set_fpcr(__builtin_aarch64_get_fpcr() | 1 << 24);
#else
  __builtin_ia32_ldmxcsr(__builtin_ia32_stmxcsr() | 1 << 15);
#endif
}

/// What a thread can find out about its mode: rounding, whether it flushes, and traps.
std::array<int, 3> ModeAsSeen() {
  volatile double number = std::numeric_limits<double>::min();
  number = number / 2;
  return {std::fegetround(), number == 0, fegetexcept()};
}

/// A program chooses the mode for the thread that calls, and keeps it there.
TEST(OnWorkers, ComputesInTheCallersMode) {
  const probes::Threads scope(4);
  const auto threadsIn = [](const std::array<int, 3>& mode) {
    std::atomic<int> count = 0;
#pragma omp parallel num_threads(4)
    if (ModeAsSeen() == mode) ++count;
    return count.load();
  };
  const auto usual = ModeAsSeen();
  for (const auto change : {+[] { (void)std::fesetround(FE_UPWARD); }, FlushSubnormalNumbersToZero,
                            +[] { (void)feenableexcept(FE_DIVBYZERO); }}) {
    ASSERT_EQ(threadsIn(usual), 4);
    const WithMode restored(CurrentMode());
    change();
    const auto chosen = ModeAsSeen();
    if (chosen == usual) continue;  // Most AArch64 processors have no traps.
    for (const bool isJoined : {false, true}) {
      InOneRegion(isJoined ? 4 : 1,
                  [&] { OnWorkers(4, [&](int, int) { EXPECT_EQ(ModeAsSeen(), chosen); }); });
      EXPECT_EQ(ModeAsSeen(), chosen);
      EXPECT_EQ(threadsIn(usual), 3);
    }
  }
}

/// What the call does between its regions, it does by itself, as if there were no region yet.
TEST(InOneRegion, JoinsTheRegionsOfACall) {
  constexpr int kThreads = 4;
  const probes::Threads scope(kThreads);
  for (const int levels : {1, 2}) {
    omp_set_max_active_levels(levels);
    probes::TakeRegions();
    std::atomic<int> calls = 0;
    InOneRegion(kThreads, [&] {
      for (const int threads : {kThreads, 2, kThreads}) {
        EXPECT_EQ(OrvGetMaxThreads(), kThreads);
        std::atomic<int> sum = 0;
        OnWorkers(threads, [&](int member, int) {
          EXPECT_EQ(OrvGetMaxThreads(), 1);
          sum += 1 + member;
        });
        EXPECT_EQ(sum, threads * (threads + 1) / 2);
      }
      InOneRegion(kThreads, [&] { OnWorkers(3, [&](int, int) { ++calls; }); });
    });
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(probes::TakeRegions(), 1);
    EXPECT_EQ(omp_get_max_active_levels(), levels);
    EXPECT_EQ(OrvGetMaxThreads(), kThreads);
  }
  omp_set_max_active_levels(1);
}

/// Keeps the calling thread on one core to the end of a scope.
class OnOneCore {
 public:
  explicit OnOneCore(int core) {
    sched_getaffinity(0, sizeof before_, &before_);
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(core, &one);
    sched_setaffinity(0, sizeof one, &one);
  }
  ~OnOneCore() { sched_setaffinity(0, sizeof before_, &before_); }
  OnOneCore(const OnOneCore&) = delete;

 private:
  cpu_set_t before_;
};

/// Tasks of which each is ready when the one before is done.
class Chain {
 public:
  explicit Chain(int length) : length_(length) {}

  std::optional<int> Next() {
    return WaitForTask<int>([this]() -> Found<int> {
      const int next = done_.Load();
      if (next == length_) return Found<int>::Over();
      return claimed_.Exchange(next, next + 1) ? Found<int>(next) : Found<int>::Nothing();
    });
  }
  void Done(int /*task*/) { done_.Increment(); }

 private:
  const int length_;
  SharedCounter claimed_, done_;
};

/// Who waits for a task or for a share gives the core to the one who has it.
TEST(WorkOn, EndsWhereAllMembersHaveTheSameCore) {
  const probes::Threads scope(4);
  const int core = sched_getcpu();
  int tasks = 0;
  InOneRegion(4, [&] {
    for (int i = 0; i < 50; ++i) {
      Chain chain(20);
      OnWorkers(4, [&](int, int) {
        const OnOneCore scope(core);
        WorkOn(chain, [&](int) { ++tasks; });
      });
    }
  });
  EXPECT_EQ(tasks, 50 * 20);
}

}  // namespace
}  // namespace qlapack
