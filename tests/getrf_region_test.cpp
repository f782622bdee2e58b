// ?GETRF called from a parallel region of the program's own, where the threads it is promised never
// come.
#include <gtest/gtest.h>
#include <omp.h>

#include <limits>

#include "frame/lapack.h"
#include "support/matrices.h"

/// Takes the place of the service library's answer.
int OrvGetMaxThreads() { return 48; }

namespace qlapack {
namespace {

using T = std::complex<double>;

/// P L U.
TestMatrix<T> Product(const TestMatrix<T>& factors, const std::vector<int>& ipiv) {
  const int n = factors.columns;
  TestMatrix<T> product(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i <= j; ++i) product(i, j) = factors(i, j);
  }
  blas::Trmm(Side::Left, Triangle::Lower, Op::None, Diagonal::Unit, n, n, T(1), factors.data.data(),
             n, product.data.data(), n);
  lapack::Laswp(n, product.data.data(), n, 1, n, ipiv.data(), -1);
  return product;
}

TEST(GetrfInRegion, FinishesWithFewerThreadsThanPlanned) {
  constexpr int n = 450;  // large enough for teams of both kinds
  const TestMatrix<T> a = RandomMatrix<T>(n, n, n);
#pragma omp parallel num_threads(2)
  {
    TestMatrix<T> factors = a;
    std::vector<int> ipiv(n);
    EXPECT_EQ(lapack::Getrf(n, n, factors.data.data(), n, ipiv.data()), 0);
    const TestMatrix<T> product = Product(factors, ipiv);
    double difference = 0;
    for (std::size_t i = 0; i < a.data.size(); ++i) {
      difference = std::max(difference, std::abs(product.data[i] - a.data[i]));
    }
    EXPECT_LE(difference, n * std::numeric_limits<double>::epsilon());
  }
}

}  // namespace
}  // namespace qlapack
