// The task graphs of the inverses, run by plain threads on matrices whose tiles are single numbers.

#include <gtest/gtest.h>

#include <functional>
#include <type_traits>
#include <vector>

#include "support/threads.h"
#include "tiles/inverse_graph.h"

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

/// Factors that turn into the inverse of L U, or of U^T U.
///
/// Each task may be held up before it reads anything: then it finds wrong numbers if another task
/// has used their places meanwhile.
template <class Graph>
struct TinyInverse {
  static constexpr bool kIsLu = std::is_same_v<Graph, GetriTaskDag>;

  TinyInverse(int n, int window)
      : n(n), window(window), a(SomeFactors(n)), ofFactors(n, window), ofInverse(n, window) {}

  /// Element (i, j) as a phase numbers it.
  double& At(InverseWork work, int i, int j) {
    if (work == InverseWork::Solve) return a(n - 1 - i, n - 1 - j);
    return work == InverseWork::Invert && !kIsLu ? a(n - 1 - j, n - 1 - i) : a(i, j);
  }

  void Run(const InverseTask& task) {
    const auto [work, i, j, first, steps] = task;
    Numbers& copy = work == InverseWork::Multiply ? ofInverse : ofFactors;
    hold();
    for (int row = 0; task.IsCopy() && row <= j; ++row) copy(row, j) = At(work, row, j);
    double& x = At(work, i, j);
    for (int k = first; k < first + steps; ++k) {
      if (work == InverseWork::Multiply) {
        x = (k == j ? 0 : x) + copy(i, k) * copy(j, k);
        continue;
      }
      const bool isInverted = work == InverseWork::Invert;
      if (isInverted ? k == i : k == 0 && i < j) x = i == j;
      if (k < j) x -= At(work, i, k) * copy(k, j);
      if (k == j && isInverted) x /= copy(j, j);
    }
  }

  void RunInOrder() {
    for (const auto work :
         {InverseWork::Invert, kIsLu ? InverseWork::Solve : InverseWork::Multiply}) {
      for (int c = 0; c < n; ++c) {
        Run({work, c, c, c, 0});
        for (int i = 0; i < (work == InverseWork::Solve ? n : c + 1); ++i) {
          if (work == InverseWork::Invert) Run({work, i, c, i, c - i + 1});
          if (work == InverseWork::Solve) Run({work, i, c, 0, c + 1});
          for (int j = i; work == InverseWork::Multiply && j <= c; ++j) Run({work, i, j, c, 1});
        }
      }
    }
  }

  void RunOnThreads(int threads) {
    Graph graph(n, window);
    OnThreads(threads, [&](int) { WorkOn(graph, [&](const auto& task) { Run(task); }); });
  }

  const int n;
  const int window;
  Numbers a;
  Numbers ofFactors;
  Numbers ofInverse;
  std::function<void()> hold = [] {};
};

template <class Graph>
class InverseGraph : public testing::Test {};
using Graphs = testing::Types<GetriTaskDag, PotriTaskDag>;
TYPED_TEST_SUITE(InverseGraph, Graphs);

/// Runs the graph on many sizes, windows and thread counts, each of which has to give what the
/// tasks give in their natural order.
TYPED_TEST(InverseGraph, OrdersTheTasksForAnyWindowAndNumberOfThreads) {
  for (const int blocks : {1, 2, 3, 7, 16}) {
    TinyInverse<TypeParam> expected(blocks, blocks);
    expected.RunInOrder();
    for (const int window : {1, 2, 3, 5, 20}) {
      for (const int threads : {1, 2, 3, 5, 8}) {
        TinyInverse<TypeParam> matrix(blocks, window);
        matrix.RunOnThreads(threads);
        ASSERT_EQ(matrix.a, expected.a)
            << blocks << " blocks, window " << window << ", " << threads << " threads";
      }
    }
  }
}

/// Lets the other threads go on as far as they can while one is held up in a task.
TYPED_TEST(InverseGraph, KeepsWhatASlowTaskNeeds) {
  const int blocks = 6;
  TinyInverse<TypeParam> expected(blocks, blocks);
  expected.RunInOrder();
  for (const int window : {1, 2, 3, 6}) {
    HoldEachTaskOnce([&](const auto& hold) {
      TinyInverse<TypeParam> matrix(blocks, window);
      matrix.hold = hold;
      matrix.RunOnThreads(3);
      EXPECT_EQ(matrix.a, expected.a) << "window " << window;
    });
  }
}

}  // namespace
}  // namespace qlapack
