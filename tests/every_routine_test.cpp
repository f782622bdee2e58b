// What holds for all routines alike.
#include "support/every_routine.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <set>
#include <string>
#include <vector>

#include "support/probes.h"

namespace qlapack {
namespace {

template <class T>
class EveryRoutineOf : public testing::Test {};
TYPED_TEST_SUITE(EveryRoutineOf, Precisions);

/// These still do otherwise.
const std::set<std::string> kStillStartThreads = {
    "getrf", "gesv",  "potri", "ppsv",  "geqrf", "geqlf", "gelqf", "gerqf",
    "ormqr", "ormql", "ormlq", "ormrq", "syev",  "syevd", "sytrd", "sytrd_2stage"};
const std::set<std::string> kStillWaitInForks = {"ppsv"};

/// To wake threads takes longer than to solve a small problem.
TYPED_TEST(EveryRoutineOf, SolvesSmallProblemsOnTheCallingThread) {
  using T = TypeParam;
  const probes::Threads scope(8);
  for (const auto& [name, call] : EveryRoutine<T>()) {
    if (kStillStartThreads.count(name)) continue;
    for (const int n : {1, 3, 10, 20}) {
      Operands<T> x(n);
      probes::TakeRegions();
      call(x);
      EXPECT_EQ(x.info, 0) << name << ", n = " << n;
      EXPECT_EQ(probes::TakeRegions(), 0) << name << ", n = " << n;
    }
  }
}

/// What a routine makes of a small and of a medium problem.
template <class T>
std::vector<T> ResultsOf(const Routine<T>& routine) {
  std::vector<T> results;
  for (const int n : {20, 250}) {
    Operands<T> x(n);
    routine.call(x);
    const std::vector<T> more = x.Results();
    results.insert(results.end(), more.begin(), more.end());
  }
  return results;
}

/// Threads don't come along into a forked process, and who waits for them waits without end. So the
/// routines work alone there, as on a thread of the program's own region.
TYPED_TEST(EveryRoutineOf, WorksAloneInAForkedProcess) {
  using T = TypeParam;
  for (const auto& routine : EveryRoutine<T>()) {
    if (kStillWaitInForks.count(routine.name)) continue;
    std::vector<T> expected;
#pragma omp parallel num_threads(2)
#pragma omp single
    expected = ResultsOf(routine);
    EXPECT_EXIT((alarm(100), _exit(ResultsOf(routine) == expected ? 0 : 1)),
                testing::ExitedWithCode(0), "")
        << routine.name;
  }
}

}  // namespace
}  // namespace qlapack
