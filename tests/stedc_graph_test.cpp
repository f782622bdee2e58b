// The order in which the blocks of a tridiagonal matrix are merged, run by plain threads on
// numbers.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "lapack/eigen/stedc_graph.h"
#include "support/threads.h"

namespace qlapack {
namespace {

/// Leaf k is worth k + 1, and a merge the sum of its halves: 0 if one isn't there yet. Each number
/// stands in a word of its own, which the thread sanitizer watches.
struct TinyTree {
  TinyTree(int leaves, int levels) : values(levels + 1, std::vector<int>(leaves)) {}

  void Run(const MergeTask& task) {
    const auto [level, index] = task;
    int value = index + 1;
    if (level > 0) {
      const int left = values[level - 1][2 * index];
      const int right = values[level - 1][2 * index + 1];
      value = left == 0 || right == 0 ? 0 : left + right;
    }
    hold();
    values[level][index] += value;  // a task that runs twice counts twice
  }

  std::vector<std::vector<int>> values;
  std::function<void()> hold = [] {};
};

TinyTree RunInOrder(int leaves, int levels) {
  TinyTree tree(leaves, levels);
  for (int level = 0; level <= levels; ++level) {
    for (int i = 0; i < leaves >> level; ++i) tree.Run({level, i});
  }
  return tree;
}

TEST(MergeTaskGrid, MergesEachPairOnceAndAfterItsHalves) {
  for (const int leaves : {1, 2, 8, 64}) {
    for (int levels = 0; leaves >> levels > 0; ++levels) {
      const TinyTree expected = RunInOrder(leaves, levels);
      for (const int threads : {1, 2, 3, 8}) {
        MergeTaskGrid grid(leaves, levels);
        TinyTree tree(leaves, levels);
        OnThreads(threads, [&](int) { grid.Work([&](const MergeTask& task) { tree.Run(task); }); });
        ASSERT_EQ(tree.values, expected.values)
            << leaves << " leaves, " << levels << " levels, " << threads << " threads";
      }
    }
  }
}

TEST(MergeTaskGrid, WaitsForEachSlowTask) {
  const int leaves = 16, levels = 3;
  const TinyTree expected = RunInOrder(leaves, levels);
  HoldEachTaskOnce([&](const auto& hold) {
    MergeTaskGrid grid(leaves, levels);
    TinyTree tree(leaves, levels);
    tree.hold = hold;
    OnThreads(3, [&](int) { grid.Work([&](const MergeTask& task) { tree.Run(task); }); });
    EXPECT_EQ(tree.values, expected.values);
  });
}

}  // namespace
}  // namespace qlapack
