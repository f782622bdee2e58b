/*
 * Checks how tuning tables are searched and which thread counts follow from a policy.
 * ThresholdIndex turns a key into a bucket, and the lookups combine buckets into a position;
 * tables that hold their own indices make that position the value returned. Null arrays are judged
 * by the result and by the messages that probes collected. The policy tests set up 64 threads
 * through probes::Threads before they ask the planners.
 */
#include "frame/tuning_tables.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "frame/tuning.h"
#include "lapack/eigen/syev_steps.h"
#include "lapack/lu/getrf_tuning.h"
#include "lapack/qr/qrf_tuning.h"
#include "lapack/reduction/sytrd_2stage_tuning.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "support/probes.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

constexpr int kThreads[] = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};
constexpr int kSizes[] = {10, 20, 30};
constexpr int kWidths[] = {5, 6};

/// A table whose entries are their own indices.
template <class Entry>
std::vector<Entry> Indices(std::size_t count) {
  std::vector<Entry> table(count);
  std::iota(table.begin(), table.end(), Entry{0});
  return table;
}

// A key equal to a threshold belongs to it: 80 gives 10, and 81 moves on to 11. Keys beyond the
// last threshold, such as 200, stay in the last bucket, so the index remains inside a table.
TEST(Tuning, FindsTheFirstThresholdThatIsNotBelowTheKey) {
  struct {
    int key;
    std::size_t bucket;
  } const cases[] = {{-7, 0}, {1, 0}, {2, 1}, {3, 2}, {80, 10}, {81, 11}, {96, 11}, {200, 11}};
  for (const auto& [key, bucket] : cases) {
    EXPECT_EQ(ThresholdIndex(kThreads, std::size(kThreads), key), bucket) << key;
  }
  // Without thresholds there is no last bucket, and the answer is 0.
  EXPECT_EQ(ThresholdIndex(kThreads, 0, 5), 0u);
}

TEST(Tuning, ReadsEachTableInItsOwnOrder) {
  const auto table = Indices<std::uint32_t>(3 * 2 * 12);
  const auto pairs = Indices<NbNthrPair>(3 * 2 * 12);

  // Buckets 1 of 3, 1 of 2 and 2 of 12.
  EXPECT_EQ(GetOptimalSquare(table.data(), 3, 12, kSizes, kThreads, 20, 3), 1 * 12 + 2u);
  // The thread bucket varies fastest in both tables. Here the width comes next and the size last,
  // which gives 2 + 12 * 3 = 38. In the table of pairs below, size comes before width, which gives
  // 2 + 12 * 4 = 50.
  EXPECT_EQ(GetOptimalWindow(table.data(), 3, 2, 12, kSizes, kWidths, kThreads, 20, 9, 3),
            2 + 12 * (1 + 2 * 1u));
  EXPECT_EQ(GetOptimalNbNthr(pairs.data(), 3, 2, 12, kSizes, kWidths, kThreads, 20, 9, 3),
            2 + 12 * (1 + 3 * 1u));

  const int* const lists[] = {kSizes, kThreads};
  const int counts[] = {3, 12};
  const int keys[] = {99, 13};
  // The first list varies fastest. 99 is beyond kSizes and takes its last bucket, 2; 13 falls to
  // the threshold 16, bucket 5; together that is 17.
  EXPECT_EQ(GetOptimalParamIndex(keys, lists, counts, 2), 2 + 3 * 5);
  EXPECT_EQ(GetOptimalParamIndex(keys, lists, counts, 0), 0);
}

TEST(Tuning, TellsOfAnArrayThatIsNull) {
  const std::uint32_t entry = 7;
  const int count = 1;
  EXPECT_EQ(GetOptimalDagLvl(nullptr, 1, 1, kSizes, kSizes, 1, 1), ~0u);
  EXPECT_EQ(GetOptimalNthrTeam(&entry, 1, 1, kSizes, nullptr, 1, 1), ~0u);
  EXPECT_EQ(BlockSize(GetOptimalNbNthr(nullptr, 1, 1, 1, kSizes, kSizes, kSizes, 1, 1, 1)), -1);
  // Index 0 is also the answer for no lists at all, so the message alone tells the two apart.
  EXPECT_EQ(GetOptimalParamIndex(&count, nullptr, &count, 1), 0);
  EXPECT_EQ(probes::TakeMessages(),
            (std::vector<std::string>{"GetOptimalDagLvl: one of array parameters is NULL\n",
                                      "GetOptimalNthrTeam: one of array parameters is NULL\n",
                                      "GetOptimalNbNthr: one of array parameters is NULL\n",
                                      "GetOptimalParamIndex: one of array parameters is NULL\n"}));
}

/// How many of 64 threads work on a matrix of order n: in LU, QR, both ways to tridiagonal form,
/// and an eigenproblem.
std::vector<int> ThreadsOf64(int policy, int n) {
  // Has to come before AskThreadBudget, and to last until the return: MostThreadsForEigenproblem
  // is given no budget.
  const probes::Threads scope(64, policy);
  const ThreadBudget budget = AskThreadBudget();
  return {PlanGetrf<double>(n, n, budget).teams.threads, ThreadsForQrf<double>(n, n, budget),
          PlanSytrd<double>(n, budget).threads, PlanTwoStages(false, 48, n, budget).threads,
          MostThreadsForEigenproblem(true, n, 300)};
}

int ThreadsToSolve(int policy) {
  const probes::Threads scope(64, policy);
  // The explicit template argument picks the library's function, not this one of the same name.
  return ThreadsToSolve<double>(Op::None, 2000, 1);
}

TEST(Tuning, FollowsThePolicy) {
  const std::vector<int> one(5, 1), all(5, 64);
  EXPECT_EQ(ThreadsOf64(ThreadPolicyAll, 250), all);
  EXPECT_EQ(ThreadsOf64(ThreadPolicyAuto, 250), one);
  EXPECT_EQ(ThreadsOf64(ThreadPolicyTuned, 250), one);
  EXPECT_EQ(ThreadsOf64(ThreadPolicyAll, 2000), all);
  EXPECT_EQ(ThreadsOf64(ThreadPolicyAuto, 2000), all);
  // The tuned counts may change with the tables, so the test asks for 2 to 63 threads and no exact
  // number.
  for (const int threads : ThreadsOf64(ThreadPolicyTuned, 2000)) {
    EXPECT_TRUE(threads > 1 && threads < 64) << threads;
  }
  // Solves go by their size under each.
  EXPECT_EQ(ThreadsToSolve(ThreadPolicyAll), ThreadsToSolve(ThreadPolicyTuned));
  // Comparing the policies with one another leaves the count itself open.
  EXPECT_EQ(ThreadsToSolve(ThreadPolicyAuto), ThreadsToSolve(ThreadPolicyTuned));
}

}  // namespace
}  // namespace qlapack
