/*
 * Runs a task graph on one to five threads and checks that each block column gets its steps once
 * and in order, even while a task is held up. The threads of a run share one CountedSteps: a task
 * compares the counters and slots with what earlier tasks must have left, then advances its own
 * counter. ExpectEnd reads the totals after the threads have finished.
 */
#include "lapack/qr/qrf_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

constexpr int kWindow = 4;

/// Block columns that count their steps, and the slots that panels are kept in. All are plain
/// numbers: the thread sanitizer sees a task that comes too soon.
class CountedSteps {
 public:
  CountedSteps(int panels, int blockColumns) : panels_(panels), steps_(blockColumns) {}

  void Run(const QrfTask& task) {
    const auto [k, j, steps] = task;
    EXPECT_EQ(steps_[j], k);
    hold();
    // Panel k replaces panel k - 4 here, so a task that still needs the older one fails below.
    if (k == j) slots_[k % kWindow] = k;
    for (int panel = k; panel < k + steps; ++panel) {
      // Another column may use a panel only after the panel's own column has taken it: panel 2
      // needs steps_[2] == 3.
      if (k < j) {
        EXPECT_EQ(steps_[panel], panel + 1);
      }
      EXPECT_EQ(slots_[panel % kWindow], panel);
    }
    steps_[j] = k + steps;
  }

  void ExpectEnd() const {
    for (int j = 0; j < static_cast<int>(steps_.size()); ++j) {
      // With 3 panels, block column 1 ends after 2 steps and block column 7 after 3.
      EXPECT_EQ(steps_[j], std::min(j + 1, panels_)) << "block column " << j;
    }
  }

  std::function<void()> hold = [] {};

 private:
  const int panels_;
  std::vector<int> steps_;
  int slots_[kWindow] = {};
};

TEST(QrfTaskDag, HandsOutEachStepInOrderWhoeverIsHeldUp) {
  struct Shape {
    int panels, blockColumns;
  };
  for (const auto [panels, blockColumns] : {Shape{1, 1}, {1, 5}, {2, 5}, {6, 6}, {3, 8}, {6, 7}}) {
    for (const int threads : {1, 2, 5}) {
      SCOPED_TRACE(testing::Message() << panels << " panels in " << blockColumns
                                      << " block columns, " << threads << " threads");
      HoldEachTaskOnce([&](const auto& hold) {
        QrfTaskDag graph(panels, blockColumns, kWindow);
        CountedSteps columns(panels, blockColumns);
        columns.hold = hold;
        OnThreads(threads,
                  [&](int) { WorkOn(graph, [&](const QrfTask& task) { columns.Run(task); }); });
        columns.ExpectEnd();
      });
    }
  }
}

}  // namespace
}  // namespace qlapack
