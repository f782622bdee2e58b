#include "lapack/cholesky/potrf_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

/// An upper factorization with tiles of one element. Updates read the panels from a ring with room
/// for the steps that the graph lets run at once.
///
/// Each task may be held up before it reads panels, and between making one and its other work.
class TinyFactorization {
 public:
  TinyFactorization(int n, int window) : n_(n), window_(window), a_(n * n), ring_(window * n) {
    for (int i = 0; i < n; ++i) {
      for (int j = i; j < n; ++j) At(i, j) = i == j ? 2 * n : 1.0 / (1 + i + j);
    }
  }

  void Run(const PotrfTask& task) {
    const auto [i, j, k, steps] = task;
    const bool makesPanel = k == i && i < j;
    if (makesPanel) Panel(k, j) = At(i, j) / At(i, i);
    hold();
    if (makesPanel) {
      At(i, j) = Panel(k, j);
    } else if (k == i) {
      At(i, i) = std::sqrt(At(i, i));
    } else {
      for (int step = k; step < k + steps; ++step) {
        At(i, j) -= i == j ? At(step, j) * At(step, j) : Panel(step, i) * Panel(step, j);
      }
    }
  }

  const std::vector<double>& Values() const { return a_; }

  std::function<void()> hold = [] {};

 private:
  double& At(int i, int j) { return a_[i * n_ + j]; }
  double& Panel(int k, int j) { return ring_[k % window_ * n_ + j]; }

  int n_;
  int window_;
  std::vector<double> a_;
  std::vector<double> ring_;
};

std::vector<double> FactorInOrder(int n) {
  TinyFactorization matrix(n, n);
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
    for (const int window : {2, 3, std::max(2, blocks)}) {
      for (const int threads : {1, 2, 3, 8}) {
        PotrfTaskDag graph(blocks, window);
        TinyFactorization matrix(blocks, window);
        OnThreads(threads,
                  [&](int) { WorkOn(graph, [&](const PotrfTask& task) { matrix.Run(task); }); });
        EXPECT_EQ(matrix.Values(), expected)
            << blocks << " blocks, " << threads << " threads, window " << window;
      }
    }
  }
}

TEST(PotrfTaskDag, KeepsPanelsForSlowTasks) {
  const int blocks = 6;
  const std::vector<double> expected = FactorInOrder(blocks);
  for (const int window : {2, 3}) {
    HoldEachTaskOnce([&](const auto& hold) {
      PotrfTaskDag graph(blocks, window);
      TinyFactorization matrix(blocks, window);
      matrix.hold = hold;
      OnThreads(3, [&](int) { WorkOn(graph, [&](const PotrfTask& task) { matrix.Run(task); }); });
      EXPECT_EQ(matrix.Values(), expected) << "window " << window;
    });
  }
}

TEST(PotrfTaskDag, GivesATileAllStepsThatAreReady) {
  const int blocks = 5;
  PotrfTaskDag graph(blocks, blocks);
  std::vector<PotrfTask> tasks;
  WorkOn(graph, [&](const PotrfTask& task) { tasks.push_back(task); });
  // A single thread works row by row, so every tile finds all the panels that it needs.
  EXPECT_EQ(tasks.size(), 15 + 10u);
  for (const auto& [i, j, k, steps] : tasks) EXPECT_EQ(steps, k < i ? i : 1);
}

TEST(PotrfTaskDag, HandsOutNothingThatDependsOnAFailedTile) {
  for (int run = 0; run < 50; ++run) {
    PotrfTaskDag graph(12, 3);
    OnThreads(4, [&](int) {
      WorkOn(graph, [&](const PotrfTask& task) {
        const bool isFactorization = task.i == task.j && task.i == task.k;
        EXPECT_LE(task.k + task.steps - 1, isFactorization ? 5 : 4);
        if (isFactorization && task.k == 5) graph.Stop();
      });
    });
    EXPECT_FALSE(graph.Next());
  }
}

}  // namespace
}  // namespace qlapack
