// The task graph of the inverses, run by plain threads on matrices whose tiles are single numbers.

#include <gtest/gtest.h>

#include <functional>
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
/// Each task may be held up between making a copy and its other work. It goes on with the number in
/// the copy, which is wrong if another task has used the same place meanwhile.
struct TinyInverse {
  TinyInverse(int n, int window, bool isHermitian)
      : isHermitian(isHermitian),
        a(SomeFactors(n)),
        left(n, window),
        right(n, window),
        diagonal(1, window) {}

  void Run(const InverseTask& task) {
    const auto [work, i, j, k, steps] = task;
    if (work == InverseWork::Solve) return i == j ? Invert(j) : Solve(i, j);
    const bool isSum = work == InverseWork::Sum;
    if (isSum && k == std::min(i, j)) (i < j ? right(j, k) : left(i, k)) = a(i, j);
    hold();
    for (int step = k; step < k + steps; ++step) {
      const double product = left(i, step) * right(j, step);
      const double before = step == (isSum ? std::min(i, j) : std::max(i, j)) ? 0 : a(i, j);
      a(i, j) = isSum ? before - product : before + product;
    }
  }

  void Invert(int k) {
    diagonal(0, k) = a(k, k);
    left(k, k) = 1 / a(k, k);
    right(k, k) = isHermitian ? left(k, k) : 1;
    hold();
    a(k, k) = diagonal(0, k);
  }

  void Solve(int i, int j) {
    double& copy = i < j ? left(i, j) : right(j, i);
    copy = i < j ? a(i, j) / diagonal(0, j) : a(i, j);
    if (isHermitian) right(i, j) = copy;
    hold();
    a(i, j) = copy;
  }

  void RunInOrder(int n) {
    const auto runBoth = [&](InverseWork work, int i, int j, int k) {
      Run({work, i, j, k});
      if (i < j && !isHermitian) Run({work, j, i, k});
    };
    for (int k = 0; k < n; ++k) {
      for (int i = k; i >= 0; --i) runBoth(InverseWork::Solve, i, k, k);
      for (int i = k; i >= 0; --i) {
        for (int j = i; j < n; ++j) {
          runBoth(k < j ? InverseWork::Sum : InverseWork::Product, i, j, k);
        }
      }
    }
  }

  const bool isHermitian;
  Numbers a;
  Numbers left;   ///< X(i,k) and L(i,k)
  Numbers right;  ///< in the order (j, k): W(k,j) and U(k,j)
  Numbers diagonal;
  std::function<void()> hold = [] {};
};

/// Runs the graph on many sizes, windows and thread counts, each of which has to give what the
/// tasks give in their natural order.
TEST(InverseTaskDag, OrdersTheTasksForAnyWindowAndNumberOfThreads) {
  for (const bool isHermitian : {false, true}) {
    for (const int blocks : {1, 2, 3, 7, 16}) {
      TinyInverse expected(blocks, blocks, isHermitian);
      expected.RunInOrder(blocks);
      for (const int window : {1, 2, 3, 5, 20}) {
        for (const int threads : {1, 2, 3, 5, 8}) {
          InverseTaskDag graph(blocks, window, isHermitian);
          TinyInverse matrix(blocks, window, isHermitian);
          OnThreads(threads,
                    [&](int) { WorkOn(graph, [&](const auto& task) { matrix.Run(task); }); });
          ASSERT_EQ(matrix.a, expected.a)
              << blocks << " blocks, window " << window << ", " << threads << " threads";
        }
      }
    }
  }
}

/// Lets the other threads go on as far as they can while one is held up in a task.
TEST(InverseTaskDag, KeepsWhatASlowTaskNeeds) {
  const int blocks = 6;
  for (const bool isHermitian : {false, true}) {
    TinyInverse expected(blocks, blocks, isHermitian);
    expected.RunInOrder(blocks);
    for (const int window : {1, 2, 3}) {
      HoldEachTaskOnce([&](const auto& hold) {
        InverseTaskDag graph(blocks, window, isHermitian);
        TinyInverse matrix(blocks, window, isHermitian);
        matrix.hold = hold;
        OnThreads(3, [&](int) { WorkOn(graph, [&](const auto& task) { matrix.Run(task); }); });
        EXPECT_EQ(matrix.a, expected.a) << "window " << window;
      });
    }
  }
}

}  // namespace
}  // namespace qlapack
