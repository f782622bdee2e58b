#include "lapack/qr/qrf_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

/// Block columns that count their steps, and the slots that panels are kept in. All are plain
/// numbers: the thread sanitizer sees a task that comes too soon.
class CountedSteps {
 public:
  CountedSteps(int panels, int blockColumns) : panels_(panels), steps_(blockColumns) {}

  void Run(const QrfTask& task) {
    const auto [k, j] = task;
    int& slot = slots_[k % QrfTaskDag::kWindow];
    EXPECT_EQ(steps_[j], k);
    hold();
    if (k == j) {
      slot = k;
    } else {
      EXPECT_EQ(steps_[k], k + 1);
    }
    EXPECT_EQ(slot, k);
    steps_[j] = k + 1;
  }

  void ExpectEnd() const {
    for (int j = 0; j < static_cast<int>(steps_.size()); ++j) {
      EXPECT_EQ(steps_[j], std::min(j + 1, panels_)) << "block column " << j;
    }
  }

  std::function<void()> hold = [] {};

 private:
  const int panels_;
  std::vector<int> steps_;
  int slots_[QrfTaskDag::kWindow] = {-1, -1, -1};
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
        QrfTaskDag graph(panels, blockColumns);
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
