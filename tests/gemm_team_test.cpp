#include "gemm/gemm_team.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/blas.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

TEST(TeamSlice, GivesWholeUnitsToAllButTheLastMember) {
  struct Case {
    int length, unit, members;
    std::vector<int> ends;
  };
  const Case kCases[] = {
      {1000, 12, 4, {252, 504, 756, 1000}},
      {25, 12, 8, {12, 24, 25, 25, 25, 25, 25, 25}},
      {100, 8, 3, {32, 64, 100}},
      {0, 8, 2, {0, 0}},
  };
  for (const Case& c : kCases) {
    int end = 0;
    for (int rank = 0; rank < c.members; ++rank) {
      const Range slice = TeamSlice(c.length, c.unit, Team{nullptr, c.members, rank});
      EXPECT_EQ(slice.begin, end) << c.length << ", member " << rank;
      EXPECT_EQ(slice.end, c.ends[rank]) << c.length << ", member " << rank;
      end = slice.end;
    }
  }
  // More members than units.
  EXPECT_EQ(TeamSliceRule(20, 8, 5, 2).Count(), 4);
  EXPECT_EQ(TeamSliceRule(20, 8, 5, 4).Count(), 0);
}

template <class T>
class GemmTeam : public testing::Test {};
TYPED_TEST_SUITE(GemmTeam, Precisions);

TYPED_TEST(GemmTeam, ComputesTheProductOfTheBlas) {
  using T = TypeParam;
  const int m = 37;
  const int n = 6;
  const int k = 20;
  const int ld = 40;
  const T alpha = 2;
  const T beta = -1;
  const TestMatrix<T> a = RandomMatrix<T>(ld, ld, ld);
  const TestMatrix<T> b = RandomMatrix<T>(k, n, ld);
  for (const char* trans : {"n", "T", "C"}) {
    TestMatrix<T> expected = RandomMatrix<T>(m, n, ld);
    TestMatrix<T> actual = expected;
    blas::Gemm(OpOf(trans), Op::None, m, n, k, alpha, a.data.data(), ld, b.data.data(), ld, beta,
               expected.data.data(), ld);
    for (const int threads : {1, 3, 8}) {
      TestMatrix<T> c = actual;
      const probes::Threads scope(threads);
      GemmSliceThreaded(trans, "N", &m, &n, &k, &alpha, a.data.data(), &ld, b.data.data(), &ld,
                        &beta, c.data.data(), &ld);
      for (std::size_t i = 0; i < c.data.size(); ++i) {
        ASSERT_LE(std::abs(c.data[i] - expected.data[i]),
                  200 * std::numeric_limits<Real<T>>::epsilon())
            << trans << ", " << threads << " threads, element " << i;
      }
    }
  }
}

}  // namespace
}  // namespace qlapack
