// The order of work of ?STEQR, run by plain threads on stripes that are single numbers.

#include "lapack/eigen/steqr_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

/// Each batch is a number, and turns a stripe x into 3 x + batch: so its place in the order counts.
/// The batches are kept in a ring. A task may be held up before it reads or changes anything.
struct TinyVectors {
  TinyVectors(int stripes, int window, int batches)
      : stripes(stripes, 1), ring(window), batches(batches) {}

  void WorkOn(SteqrTaskDag& graph) {
    qlapack::WorkOn(graph, [&](const SteqrTask& task) {
      hold();
      if (task.stripe == SteqrTask::kIteration) {
        ring[task.batch % ring.size()] = task.batch;
        if (task.batch == batches - 1) graph.EndWith(task);
      } else {
        unsigned& x = stripes[task.stripe];
        x = 3 * x + ring[task.batch % ring.size()];
      }
    });
  }

  std::vector<unsigned> stripes;
  std::vector<unsigned> ring;
  int batches;
  std::function<void()> hold = [] {};
};

std::vector<unsigned> InOrder(int stripes, int batches) {
  unsigned x = 1;
  for (int k = 0; k < batches; ++k) x = 3 * x + k;
  return std::vector<unsigned>(stripes, x);
}

TEST(SteqrTaskDag, GivesEachStripeAllBatchesInOrder) {
  for (const int stripes : {1, 3, 20}) {
    for (const int batches : {1, 2, 9}) {
      for (const int window : {1, 2, 3}) {
        for (const int threads : {1, 2, 3, 8}) {
          SteqrTaskDag graph(stripes, window);
          TinyVectors vectors(stripes, window, batches);
          OnThreads(threads, [&](int) { vectors.WorkOn(graph); });
          ASSERT_EQ(vectors.stripes, InOrder(stripes, batches))
              << batches << " batches, window " << window << ", " << threads << " threads";
        }
      }
    }
  }
}

TEST(SteqrTaskDag, KeepsABatchForTheSlowestStripe) {
  for (const int window : {1, 2, 3}) {
    HoldEachTaskOnce([&](const auto& hold) {
      SteqrTaskDag graph(3, window);
      TinyVectors vectors(3, window, 6);
      vectors.hold = hold;
      OnThreads(3, [&](int) { vectors.WorkOn(graph); });
      EXPECT_EQ(vectors.stripes, InOrder(3, 6)) << "window " << window;
    });
  }
}

}  // namespace
}  // namespace qlapack
