/*
 * Runs the task graph on a toy band matrix and compares its columns with those of a plain run in
 * order. Threads get tasks from Work and run their steps on one shared TinyBand, which has no
 * locks: the graph alone keeps steps with common columns apart. The tests vary the shape and the
 * threads that come, and hold up single tasks.
 */
#include "lapack/reduction/sb2st_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

/// A band matrix each of whose columns is a single number. A step may be held up in the middle, and
/// its result depends on everything that was done to its columns before.
struct TinyBand {
  // The spare columns take what reaches beyond n: a step that begins at n - 1 ends at n + band -
  // 2.
  TinyBand(int n, int band) : band(band), columns(n + band, 1) {}

  void Run(int sweep, int step) {
    const int begin = sweep + 1 + step * band;
    // With band 4, sweep 0 has columns 0 to 4 in step 0 and 5 to 8 in step 1. Step 0 of sweep 1
    // has 1 to 5, so it must wait for both.
    const int first = step == 0 ? begin - 1 : begin;
    // Read before the hold and written after it, so that a step let in too early works with old
    // numbers.
    const std::vector<double> before(columns.begin() + first, columns.begin() + begin + band);
    hold();
    double carried = 1 + sweep;
    for (int i = 0; i < int(before.size()); ++i) {
      carried = columns[first + i] = (before[i] + 3 * carried) / 5;
    }
  }

  bool operator==(const TinyBand& other) const { return columns == other.columns; }

  int band;
  std::vector<double> columns;
  std::function<void()> hold = [] {};
};

struct Shape {
  int n, band, stepsOfPart;
};
constexpr Shape kShapes[] = {{1, 4, 1},  {2, 4, 3},  {7, 2, 1},  {9, 8, 2},
                             {10, 3, 2}, {23, 4, 3}, {40, 2, 5}, {30, 4, 40}};

TinyBand ReduceInOrder(const Shape& shape) {
  TinyBand matrix(shape.n, shape.band);
  for (int sweep = 0; sweep < shape.n - 1; ++sweep) {
    for (int k = 0; sweep + 1 + k * shape.band < shape.n; ++k) matrix.Run(sweep, k);
  }
  return matrix;
}

/// Some of the threads may never come.
void CheckOrder(const Shape& shape, int threads, int coming, const std::function<void()>& hold) {
  Sb2stDag graph(shape.n, shape.band, shape.stepsOfPart);
  TinyBand matrix(shape.n, shape.band);
  matrix.hold = hold;
  OnThreads(coming, [&](int thread) {
    graph.Work(thread, threads, [&](const SweepTask& task) {
      for (int step = task.first; step < task.end; ++step) matrix.Run(task.sweep, step);
    });
  });
  EXPECT_EQ(matrix.columns, ReduceInOrder(shape).columns)
      << "order " << shape.n << ", band " << shape.band << ", parts of " << shape.stepsOfPart
      << ", " << coming << " of " << threads << " threads";
}

TEST(Sb2stDag, KeepsTheOrderOfStepsThatShareColumns) {
  for (const Shape& shape : kShapes) {
    for (const int threads : {1, 2, 3, 8}) {
      // Of 8 threads, 5 come in the second case.
      for (const int coming : {threads, threads / 2 + 1}) {
        CheckOrder(shape, threads, coming, [] {});
      }
    }
  }
}

TEST(Sb2stDag, LetsNobodyOvertakeASlowStep) {
  for (const Shape& shape : {Shape{10, 3, 1}, Shape{14, 2, 2}, Shape{14, 3, 4}}) {
    HoldEachTaskOnce([&](const auto& hold) { CheckOrder(shape, 3, 3, hold); });
  }
}

TEST(Sb2stFillSteps, CountsTheStepsOfSweeps) {
  // The sixth element is a guard that must keep its 99.
  std::vector<int> steps(6, 99);
  EXPECT_EQ(Sb2stFillSteps(17, 5, 0, 5, steps.data()), -1);
  EXPECT_EQ(steps[0], 99);
  EXPECT_EQ(Sb2stFillSteps(17, 5, 4, 5, steps.data()), 0);
  EXPECT_EQ(steps, (std::vector{5, 3, 2, 1, 0, 99}));
}

}  // namespace
}  // namespace qlapack
