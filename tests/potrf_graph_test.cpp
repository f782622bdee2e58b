#include "lapack/cholesky/potrf_graph.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>
#include <vector>

namespace qlapack {
namespace {

template <class Work>
void OnThreads(int count, Work work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work);
  for (std::thread& thread : threads) thread.join();
}

/// An upper factorization with tiles of one element. Updates read the panels from a ring with room
/// for the steps that the graph lets run at once.
class TinyFactorization {
 public:
  explicit TinyFactorization(int n) : n_(n), a_(n * n), ring_(PotrfTaskDag::kWindow * n) {
    for (int i = 0; i < n; ++i) {
      for (int j = i; j < n; ++j) At(i, j) = i == j ? 2 * n : 1.0 / (1 + i + j);
    }
  }

  void Run(const PotrfTask& task) {
    const auto [i, j, k] = task;
    if (k < i) {
      At(i, j) -= i == j ? At(k, j) * At(k, j) : Panel(k, i) * Panel(k, j);
    } else if (i == j) {
      At(i, i) = std::sqrt(At(i, i));
    } else {
      Panel(k, j) = At(i, j) /= At(i, i);
    }
  }

  const std::vector<double>& Values() const { return a_; }

 private:
  double& At(int i, int j) { return a_[i * n_ + j]; }
  double& Panel(int k, int j) { return ring_[k % PotrfTaskDag::kWindow * n_ + j]; }

  int n_;
  std::vector<double> a_;
  std::vector<double> ring_;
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
      OnThreads(threads, [&] { WorkOn(graph, [&](const PotrfTask& task) { matrix.Run(task); }); });
      EXPECT_EQ(matrix.Values(), expected) << blocks << " blocks, " << threads << " threads";
    }
  }
}

TEST(PotrfTaskDag, HandsOutNothingThatDependsOnAFailedTile) {
  for (int run = 0; run < 50; ++run) {
    PotrfTaskDag graph(12);
    OnThreads(4, [&] {
      WorkOn(graph, [&](const PotrfTask& task) {
        const bool isFactorization = task.i == task.j && task.i == task.k;
        EXPECT_LE(task.k, isFactorization ? 5 : 4);
        if (isFactorization && task.k == 5) graph.Stop();
      });
    });
    EXPECT_FALSE(graph.Next());
  }
}

}  // namespace
}  // namespace qlapack
