// The task graphs of the inverses, run by plain threads on matrices whose tiles are single numbers.

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "lapack/cholesky/potri_graph.h"
#include "lapack/lu/getri_graph.h"
#include "support/threads.h"

namespace qlapack {
namespace {

/// An n x n matrix, or the copies of so many columns of one.
class Numbers {
 public:
  explicit Numbers(int n, int columns) : n_(n), columns_(columns), values_(n * columns) {}
  double& operator()(int i, int j) { return values_[i + j % columns_ * n_]; }
  bool operator==(const Numbers&) const = default;

 private:
  int n_;
  int columns_;
  std::vector<double> values_;
};

Numbers SomeFactors(int n) {
  Numbers a(n, n);
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) a(i, j) = i == j ? 1 + i / 8.0 : 1.0 / (2 + i + 2 * j);
  }
  return a;
}

/// A matrix with an upper triangle that turns into its inverse.
///
/// Each task may be held up between making a copy and its other work. It goes on with the number in
/// the copy, which is wrong if another task has used the same place meanwhile.
struct TinyInverse {
  TinyInverse(int n, int window) : a(SomeFactors(n)), copies(n, window) {}

  void Run(const TileTask& task) {
    const auto [i, j, k] = task;
    if (k == 0) copies(i, j) = a(i, j);
    hold();
    if (i == j) {
      EXPECT_EQ(copies(j, j), a(j, j));
    } else if (k == 0) {
      a(i, j) = copies(i, j) / a(i, i);
    } else if (k < j - i) {
      a(i, j) += a(i, i + k) * copies(i + k, j);
    } else {
      a(i, j) /= -copies(j, j);
    }
  }

  void RunInOrder(int n) {
    for (int j = 0; j < n; ++j) {
      for (int i = j; i >= 0; --i) {
        for (int k = 0; k <= j - i; ++k) Run({i, j, k});
      }
    }
  }

  Numbers a;
  Numbers copies;
  std::function<void()> hold = [] {};
};

/// The same for the inverse from a Cholesky factor: X X^T takes the place of U in one pass.
struct TinyPotri {
  TinyPotri(int n, int window)
      : a(SomeFactors(n)), left(n, window), right(n, window), diagonal(1, window) {}

  void Run(const PotriTask& task, const PotriTaskDag&) { Run(task); }
  void Run(const PotriTask& task) {
    const auto [work, i, j, k, steps] = task;
    if (work == PotriWork::Solve) return Solve(i, j);
    const bool isSum = work == PotriWork::Sum;
    if (isSum && k == i) right(j, k) = a(i, j);
    hold();
    for (int step = k; step < k + steps; ++step) {
      const double product = left(i, step) * right(j, step);
      const double before = step == (isSum ? i : j) ? 0 : a(i, j);
      a(i, j) = isSum ? before - product : before + product;
    }
  }

  void Solve(int i, int j) {
    if (i == j) diagonal(0, j) = a(j, j);
    const double x = i == j ? 1 / a(j, j) : a(i, j) / diagonal(0, j);
    left(i, j) = right(i, j) = x;
    hold();
    if (i == j) {
      a(j, j) = diagonal(0, j);
      left(j, j) = right(j, j);
    } else {
      a(i, j) = left(i, j);
    }
  }

  void RunInOrder(int n) {
    for (int k = 0; k < n; ++k) {
      for (int i = k; i >= 0; --i) Run({PotriWork::Solve, i, k, k});
      for (int i = k; i >= 0; --i) {
        for (int j = i; j < n; ++j) Run({k < j ? PotriWork::Sum : PotriWork::Product, i, j, k});
      }
    }
  }

  Numbers a;
  Numbers left;  ///< X(i,k), with the others in the order (j, k): U(k,j) and X(j,k)
  Numbers right;
  Numbers diagonal;
  std::function<void()> hold = [] {};
};

/// The lower triangle holds L, but for the ones on its diagonal: those of Y begin there.
struct TinyGetri : TinyInverse {
  TinyGetri(int n, int window) : TinyInverse(n, window), n(n) {}

  void Run(const GetriTask& task, const GetriTaskDag& graph) {
    if (task.phase == GetriPhase::Inverse) return TinyInverse::Run(task.tile);
    const double product = ProductOf(task.tile);
    if (task.isAside) graph.WaitForTurn(task.tile);
    a(task.tile.i, task.tile.j) -= product;
  }

  /// What the step subtracts. The first one clears the place of L.
  double ProductOf(const TileTask& task) {
    const auto [i, j, k] = task;
    const int column = n - 1 - k;
    const bool makesCopy = k == 0 && i > j;
    if (makesCopy) copies(i, j) = a(i, j);
    hold();
    if (makesCopy) a(i, j) -= copies(i, j);
    if (k == 0 && i == j) a(j, j) = 1 / a(j, j);
    return column > j ? a(i, column) * copies(column, j) : 0;
  }

  void RunInOrder(int n) {
    TinyInverse::RunInOrder(n);
    for (int j = n - 1; j >= 0; --j) {
      for (int k = 0; k <= n - 1 - j; ++k) {
        for (int i = n - 1; i >= 0; --i) a(i, j) -= ProductOf({i, j, k});
      }
    }
  }

  int n;
};

/// Runs a graph on many sizes, windows and thread counts, each of which has to give what the tasks
/// give in their natural order.
template <class Graph, class Matrix>
void CheckGraph() {
  for (const int blocks : {1, 2, 3, 7, 16}) {
    Matrix expected(blocks, blocks);
    expected.RunInOrder(blocks);
    for (const int window : {1, 2, 3, 5, 20}) {
      for (const int threads : {1, 2, 3, 5, 8}) {
        Graph graph(blocks, window);
        Matrix matrix(blocks, window);
        OnThreads(threads,
                  [&](int) { WorkOn(graph, [&](const auto& task) { matrix.Run(task, graph); }); });
        ASSERT_EQ(matrix.a, expected.a)
            << blocks << " blocks, window " << window << ", " << threads << " threads";
      }
    }
  }
}

/// Lets the other threads go on as far as they can while one is held up in a task.
template <class Graph, class Matrix>
void CheckGraphWithSlowTasks() {
  const int blocks = 6;
  Matrix expected(blocks, blocks);
  expected.RunInOrder(blocks);
  for (const int window : {1, 2, 3}) {
    HoldEachTaskOnce([&](const auto& hold) {
      Graph graph(blocks, window);
      Matrix matrix(blocks, window);
      matrix.hold = hold;
      OnThreads(3, [&](int) { WorkOn(graph, [&](const auto& task) { matrix.Run(task, graph); }); });
      EXPECT_EQ(matrix.a, expected.a) << "window " << window;
    });
  }
}

TEST(PotriTaskDag, OrdersTheTasksForAnyWindowAndNumberOfThreads) {
  CheckGraph<PotriTaskDag, TinyPotri>();
}

TEST(PotriTaskDag, KeepsWhatASlowTaskNeeds) { CheckGraphWithSlowTasks<PotriTaskDag, TinyPotri>(); }

TEST(GetriTaskDag, KeepsWhatASlowTaskNeeds) { CheckGraphWithSlowTasks<GetriTaskDag, TinyGetri>(); }

TEST(GetriTaskDag, OrdersTheTasksForAnyWindowAndNumberOfThreads) {
  CheckGraph<GetriTaskDag, TinyGetri>();
}

TEST(GetriTaskDag, HandsOutTheNextStepOnATileAsideWhileOneIsRunning) {
  const int blocks = 3;
  GetriTaskDag graph(blocks, blocks);
  TinyGetri matrix(blocks, blocks);
  const auto finish = [&](const GetriTask& task) {
    matrix.Run(task, graph);
    graph.Done(task);
  };
  std::optional<GetriTask> running;
  int asides = 0;
  while (const auto task = graph.Next()) {
    if (task->phase == GetriPhase::Solve && task->tile == TileTask{0, 0, 0}) {
      running = task;
      continue;
    }
    if (task->isAside) {
      ++asides;
      EXPECT_EQ(task->tile, (TileTask{0, 0, 1}));
      finish(*running);
    }
    finish(*task);
  }
  EXPECT_EQ(asides, 1);

  TinyGetri expected(blocks, blocks);
  expected.RunInOrder(blocks);
  EXPECT_EQ(matrix.a, expected.a);
}

}  // namespace
}  // namespace qlapack
