/*
 * Lets OrgTaskDag hand out the tasks of a product in which a single number stands for a block of
 * columns. InOrder runs the tasks one after another for the expected numbers, while OnGraph has
 * threads take them from one graph through WorkOn. Mixing depends on order and TinyProduct has no
 * locks, so a panel applied too early, twice or after its slot was reused changes the result.
 */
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

struct Shape {
  int panels, blocks, holders, slots;
};

/// Does with a number for each block what the routines do with columns. A task may be held up
/// before it reads what others have left.
class TinyProduct {
 public:
  explicit TinyProduct(const Shape& shape)
      : shape_(shape), slots_(shape.slots), columns_(shape.blocks) {
    for (int j = 0; j < shape.holders; ++j) columns_[j] = Reflectors(j);
  }

  void Run(const OrgTask& task) {
    hold();
    const auto& [last, block, steps] = task;
    for (int panel = last; panel > last - steps; --panel) {
      // Panels share slots: with 3 of them, panels 5 and 2 both use slot 2, so 2 can't be made
      // ready until the last block has taken 5.
      Number& slot = slots_[panel % slots_.size()];
      if (task.MakesReady()) {
        slot = panel < shape_.holders ? columns_[panel] : Reflectors(panel);
      } else {
        // A block that holds reflectors starts with its own panel, the others with the last one.
        // The first step drops the old number, so the reflectors in it must be in their slot by
        // then.
        const bool isFirst = panel == (block < shape_.holders ? block : shape_.panels - 1);
        columns_[block] = Mixed(isFirst ? block : columns_[block], slot);
      }
    }
  }

  const std::vector<Number>& Columns() const { return columns_; }
  std::function<void()> hold = [] {};

 private:
  static Number Reflectors(int panel) { return 100 + panel; }

  const Shape shape_;
  std::vector<Number> slots_;
  std::vector<Number> columns_;
};

std::vector<Number> InOrder(const Shape& shape) {
  TinyProduct product(shape);
  for (int p = shape.panels - 1; p >= 0; --p) {
    product.Run({p});
    // Panel p leaves the holders before it alone: with p = 2 and 6 holders, blocks 2 and up are
    // changed.
    for (int j = std::min(p, shape.holders); j < shape.blocks; ++j) product.Run({p, j});
  }
  return product.Columns();
}

std::vector<Number> OnGraph(const Shape& shape, int threads, const std::function<void()>& hold) {
  OrgTaskDag graph(shape.panels, shape.blocks, shape.holders, shape.slots);
  TinyProduct product(shape);
  product.hold = hold;
  OnThreads(threads, [&](int) { WorkOn(graph, [&](const OrgTask& task) { product.Run(task); }); });
  return product.Columns();
}

constexpr Shape kShapes[] = {{1, 1, 1, 1}, {4, 7, 4, 1}, {6, 9, 6, 3}, {8, 8, 8, 2}, {1, 5, 0, 1},
                             {4, 1, 0, 2}, {7, 5, 0, 3}, {9, 5, 0, 6}, {9, 12, 9, 6}};

TEST(OrgTaskDag, AppliesEachPanelInOrder) {
  for (const Shape& shape : kShapes) {
    for (const int threads : {1, 2, 8}) {
      for (int run = 0; run < 5; ++run) {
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
