/*
 * Multiplies with GemmSliceThreaded on 1, 3 and 8 threads, with A plain, transposed and
 * conjugated, and compares each result with that of blas::Gemm from the same C.
 */
#include "teams/gemm_team.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/blas.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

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
  // Square, since A is read as 37 x 20 or, transposed, as 20 x 37.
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
      // Runs over the whole storage, so the rows from 37 to 39, which belong to no product, must
      // keep their values. The tolerance allows for another order of rounding.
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
