#include <gtest/gtest.h>
#include <omp.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "qlapack.h"
#include "qservice.h"

namespace {

/// Solves equations whose solution is all ones, large enough for threads.
bool SolvesEquations() {
  const int n = 400, one = 1;
  std::vector<double> a(n * n, 1), b(n, 2 * n - 1);
  for (int i = 0; i < n; ++i) a[i * (n + 1)] = n;
  std::vector<int> pivots(n);
  int info = 0;
  dgesv_(&n, &one, a.data(), &n, pivots.data(), b.data(), &n, &info);
  double error = 0;
  for (const double x : b) error = std::max(error, std::abs(x - 1));
  return info == 0 && error < 1e-12;
}

[[noreturn]] void EndChild(bool isRight) { _exit(isRight ? 0 : 1); }

// The child doesn't have the threads of its parent, and the OpenMP runtime waits for them.
TEST(Fork, LeavesTheChildOneThreadIfTheParentHadMore) {
  void (*volatile setThreads)(int) = &omp_set_num_threads;  // from now on it seems to be ours
#pragma omp critical  // needs more of the runtime where that is a part of the program
  setThreads(omp_get_max_threads());
  EXPECT_EXIT(EndChild(OrvGetMaxThreads() == omp_get_max_threads() && SolvesEquations()),
              testing::ExitedWithCode(0), "");
  EXPECT_TRUE(SolvesEquations());
  EXPECT_EXIT((alarm(100), EndChild(OrvGetMaxThreads() == 1 && SolvesEquations())),
              testing::ExitedWithCode(0), "");
  EXPECT_EQ(OrvGetMaxThreads(), omp_get_max_threads());
}

}  // namespace
