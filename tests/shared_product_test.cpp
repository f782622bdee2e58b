#include "gemm/shared_product.h"

#include <gtest/gtest.h>

#include "support/matrices.h"
#include "support/threads.h"

namespace qlapack {
namespace {

struct Member {
  int rank, members;
};

/// Nobody waits for threads that never come, and blocks may change hands between two steps.
TEST(SharedProduct, IsCompleteWhoeverComes) {
  const std::vector<Member> teams[] = {
      {{2, 4}},          // all others stay away
      {{1, 3}, {2, 3}},  // so does the first of three
      {{0, 1}, {3, 4}},  // one does all parts; the other follows it, and takes over what is left
  };
  constexpr int kParts = 4;
  constexpr int kDepth = 4 * GemmTraits<double>::kKc + 5;
  for (const int order : {150, 510}) {  // read where it is stored, and packed
    const TestMatrix<double> a = RandomMatrix<double>(order, kDepth, order);
    const TestMatrix<double> b = RandomMatrix<double>(kDepth, order, kDepth);
    const TestMatrix<double> before = RandomMatrix<double>(order, order, order);
    TestMatrix<double> expected = before, c = before;
    GemmAlone(kNoTrans, kNoTrans, order, order, kDepth, a.data.data(), order, b.data.data(), kDepth,
              expected.data.data(), order, 0.5, 2.0);
    for (const auto& team : teams) {
      c = before;
      const GemmProduct<double> product = {
          {OperandForm::LinesAdjacent, order, kDepth, a.data.data(), order},
          {OperandForm::StepsAdjacent, order, kDepth, b.data.data(), kDepth},
          c.data.data(),
          order,
          0.5,
          2.0,
          0};
      const SharedProduct<double> shared(product, kParts);
      ASSERT_TRUE(shared.IsAllocated());
      OnThreads(team.size(), [&](int i) { shared.Work(team[i].rank, team[i].members); });
      EXPECT_TRUE(HasSameBits(c, expected)) << order << ' ' << team.size();
    }
  }
}

}  // namespace
}  // namespace qlapack
