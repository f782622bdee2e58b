/*
 * Runs the tasks of a blocked upper Cholesky factorization on tiles of a single number, so that a
 * task that starts too early or gets lost shows as a wrong value. One check compares the factor
 * with that of a plain loop. The others record the tasks that WorkOn hands out, sort them and
 * compare the lists of one and of three threads, where the list of one thread is made first and
 * serves as the expected one.
 */
#include "lapack/cholesky/potrf_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <mutex>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

/// An upper factorization with tiles of one element. Each task may be held up before its work.
class TinyFactorization {
 public:
  explicit TinyFactorization(int n) : n_(n), a_(n * n) {
    for (int i = 0; i < n; ++i) {
      // The diagonal 2n outweighs a row of elements of at most 1/2, so the matrix is positive
      // definite and Run takes roots of positive numbers.
      for (int j = i; j < n; ++j) At(i, j) = i == j ? 2 * n : 1.0 / (1 + i + j);
    }
  }

  void Run(const PotrfTask& task) {
    const auto [i, j, k, steps] = task;
    hold();
    if (k == i) {
      At(i, j) = i == j ? std::sqrt(At(i, i)) : At(i, j) / At(i, i);
    } else {
      // Steps are subtracted one by one in rising order, as in FactorInOrder, so joined steps
      // round alike and EXPECT_EQ may compare the results.
      for (int step = k; step < k + steps; ++step) At(i, j) -= At(step, i) * At(step, j);
    }
  }

  const std::vector<double>& Values() const { return a_; }

  std::function<void()> hold = [] {};

 private:
  double& At(int i, int j) { return a_[i * n_ + j]; }

  int n_;
  std::vector<double> a_;
};

std::vector<double> FactorInOrder(int n) {
  TinyFactorization matrix(n);
  for (int k = 0; k < n; ++k) {
    for (int i = k; i < n; ++i) {
      for (int j = i; j < n; ++j) matrix.Run({i, j, k});
    }
  }
  return matrix.Values();
}

TEST(PotrfTaskDag, OrdersTheTasksForAnyNumberOfThreads) {
  for (const int blocks : {1, 2, 3, 4, 7, 24}) {
    const std::vector<double> expected = FactorInOrder(blocks);
    for (const int threads : {1, 2, 3, 8}) {
      PotrfTaskDag graph(blocks);
      TinyFactorization matrix(blocks);
      OnThreads(threads,
                [&](int) { WorkOn(graph, [&](const PotrfTask& task) { matrix.Run(task); }); });
      EXPECT_EQ(matrix.Values(), expected) << blocks << " blocks, " << threads << " threads";
    }
  }
}

/// The tasks of a factorization, in a fixed order.
std::vector<PotrfTask> TasksOf(int blocks, int threads, const std::function<void()>& hold) {
  PotrfTaskDag graph(blocks);
  TinyFactorization matrix(blocks);
  matrix.hold = hold;
  std::mutex mutex;
  std::vector<PotrfTask> tasks;
  OnThreads(threads, [&](int) {
    WorkOn(graph, [&](const PotrfTask& task) {
      matrix.Run(task);
      const std::lock_guard lock(mutex);
      tasks.push_back(task);
    });
  });
  EXPECT_EQ(matrix.Values(), FactorInOrder(blocks));
  // Threads append in the order in which they finish, which differs between runs.
  std::sort(tasks.begin(), tasks.end());
  return tasks;
}

TEST(PotrfTaskDag, CutsTheWorkInTheSameTasksWhateverTheTiming) {
  const int blocks = 6;
  const std::vector<PotrfTask> expected = TasksOf(blocks, 1, [] {});
  EXPECT_EQ(expected.back(), (PotrfTask{5, 5, 5, 1}));
  // One task takes the steps 0, 1 and 2 of the last tile together.
  EXPECT_TRUE(std::count(expected.begin(), expected.end(), PotrfTask{5, 5, 0, 3}));
  HoldEachTaskOnce([&](const auto& hold) { EXPECT_EQ(TasksOf(blocks, 3, hold), expected); });
}

/// The tasks that are handed out when the diagonal tile of this step fails, in a fixed order.
std::vector<PotrfTask> TasksWithFailure(int step, int threads, const std::function<void()>& hold) {
  PotrfTaskDag graph(9);
  std::mutex mutex;
  std::vector<PotrfTask> tasks;
  OnThreads(threads, [&](int) {
    WorkOn(graph, [&](const PotrfTask& task) {
      hold();
      if (task == PotrfTask{step, step, step}) graph.Fail(task);
      const std::lock_guard lock(mutex);
      tasks.push_back(task);
    });
  });
  std::sort(tasks.begin(), tasks.end());
  return tasks;
}

TEST(PotrfTaskDag, HandsOutWhatDoesNotDependOnAFailedTileAndNothingElse) {
  for (const int step : {0, 4, 8}) {
    const std::vector<PotrfTask> expected = TasksWithFailure(step, 1, [] {});
    for (const auto& [i, j, k, steps] : expected) {
      // This is the last step whose row a task needs. Beyond the failed diagonal tile itself,
      // nothing may need row `step`.
      EXPECT_LE(k + steps - 1, i == j && k == i ? step : step - 1);
    }
    // Row i has 9 - i tiles. For step 4, 9 + 8 + 7 + 6 = 4 * 15 / 2 = 30 are finished, and the
    // failed one makes 31.
    EXPECT_EQ(std::count_if(expected.begin(), expected.end(),
                            [&](const PotrfTask& task) { return task.k == task.i; }),
              step * (19 - step) / 2 + 1);  // the rows above are complete
    HoldEachTaskOnce(
        [&](const auto& hold) { EXPECT_EQ(TasksWithFailure(step, 3, hold), expected); });
  }
}

}  // namespace
}  // namespace qlapack
