#include "lapack/orthogonal/org_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

using Number = std::uint64_t;

/// Depends on the order of what is mixed in.
Number Mixed(Number x, Number y) { return (x ^ y) * 0x9e3779b97f4a7c15u + 1; }

/// Does with a number for each block what the routine does with columns. A task may be held up
/// before it reads what others have left.
class TinyProduct {
 public:
  TinyProduct(int panels, int blocks, int slots)
      : panels_(panels), slots_(slots), columns_(blocks) {
    for (int j = 0; j < blocks; ++j) columns_[j] = j < panels ? 100 + j : 0;
  }

  void Run(const OrgTask& task) {
    hold();
    const auto& [panel, block] = task;
    Number& slot = slots_[panel % slots_.size()];
    if (task.MakesReady()) {
      slot = columns_[panel];
    } else {
      const bool isFirst = panel == std::min(block, panels_ - 1);
      columns_[block] = Mixed(isFirst ? block : columns_[block], slot);
    }
  }

  const std::vector<Number>& Columns() const { return columns_; }
  std::function<void()> hold = [] {};

 private:
  const int panels_;
  std::vector<Number> slots_;
  std::vector<Number> columns_;
};

struct Shape {
  int panels, blocks, slots;
};

std::vector<Number> InOrder(const Shape& shape) {
  const auto& [panels, blocks, slots] = shape;
  TinyProduct product(panels, blocks, slots);
  for (int p = panels - 1; p >= 0; --p) {
    product.Run({p});
    for (int j = p; j < blocks; ++j) product.Run({p, j});
  }
  return product.Columns();
}

std::vector<Number> OnGraph(const Shape& shape, int threads, const std::function<void()>& hold) {
  const auto& [panels, blocks, slots] = shape;
  OrgTaskDag graph(panels, blocks, slots);
  TinyProduct product(panels, blocks, slots);
  product.hold = hold;
  OnThreads(threads, [&](int) { WorkOn(graph, [&](const OrgTask& task) { product.Run(task); }); });
  return product.Columns();
}

constexpr Shape kShapes[] = {{1, 1, 1}, {1, 5, 1}, {4, 7, 1}, {6, 9, 3}, {8, 8, 2}, {5, 6, 5}};

TEST(OrgTaskDag, AppliesEachPanelInOrder) {
  for (const Shape& shape : kShapes) {
    for (const int threads : {1, 2, 8}) {
      for (int run = 0; run < 20; ++run) {
        ASSERT_EQ(OnGraph(shape, threads, [] {}), InOrder(shape))
            << shape.panels << " panels, " << shape.blocks << " blocks, " << shape.slots
            << " slots, " << threads << " threads";
      }
    }
  }
}

TEST(OrgTaskDag, KeepsWhatASlowTaskNeeds) {
  for (const Shape& shape : kShapes) {
    HoldEachTaskOnce([&](const auto& hold) {
      EXPECT_EQ(OnGraph(shape, 3, hold), InOrder(shape))
          << shape.panels << " panels, " << shape.blocks << " blocks, " << shape.slots << " slots";
    });
  }
}

}  // namespace
}  // namespace qlapack
