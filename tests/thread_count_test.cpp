// The routines when the service library's thread count is of no use. Programs may bring their own.
#include <gtest/gtest.h>
#include <omp.h>

#include <limits>

#include "support/blas.h"
#include "support/every_routine.h"
#include "support/matrices.h"
#include "support/probes.h"

// Tests set this outside any parallel region, before the calls that are to see it, so the threads
// of a region only read it.
static int threads;

/// The program's own.
int OrvGetMaxThreads() { return threads; }

namespace qlapack {
namespace {

// A run with a count of 1 gives the yardstick, and EXPECT_EQ allows 0 and -3 no rounding
// difference from it.
TEST(ThreadCount, BelowOneIsOne) {
  for (const auto& [name, call] : EveryRoutine<double>()) {
    for (const int n : {40, 300}) {
      threads = 1;
      const Operands<double> start(n);
      Operands<double> expected = start;
      call(expected);
      for (const int few : {0, -3}) {
        threads = few;
        Operands<double> x = start;
        call(x);
        EXPECT_EQ(x.Results(), expected.Results()) << name << ", n = " << n << ", threads " << few;
      }
    }
  }
  // Drops what the calls above left, so that BelowOneIsReportedByGetrf reads its own messages
  // alone.
  probes::TakeMessages();
}

using T = std::complex<double>;

/// P L U.
TestMatrix<T> Product(const TestMatrix<T>& factors, const std::vector<int>& ipiv) {
  const int n = factors.columns;
  TestMatrix<T> product(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i <= j; ++i) product(i, j) = factors(i, j);
  }
#pragma omp critical(reference)
  {
    // The product holds U so far. The factors keep L and U in one square, so Diagonal::Unit has to
    // take the ones of L as given instead of reading the diagonal of U there.
    blas::Trmm(Side::Left, Triangle::Lower, Op::None, Diagonal::Unit, n, n, T(1),
               factors.data.data(), n, product.data.data(), n);
    // Getrf interchanged rows from 1 to n; the increment of -1 goes through them from n back to 1
    // and so undoes them.
    lapack::Laswp(n, product.data.data(), n, 1, n, ipiv.data(), -1);
  }
  return product;
}

TEST(ThreadCount, MayBeMoreThanTheRegionGets) {
  threads = 48;
  constexpr int n = 450;  // large enough for several threads
  const TestMatrix<T> a = RandomMatrix<T>(n, n, n);
#pragma omp parallel num_threads(2)
  {
    TestMatrix<T> factors = a;
    std::vector<int> ipiv(n);
    // Both threads factor copies of their own and share just a, which they read.
    EXPECT_EQ(lapack::Getrf(n, n, factors.data.data(), n, ipiv.data()), 0);
    const TestMatrix<T> product = Product(factors, ipiv);
    double difference = 0;
    for (std::size_t i = 0; i < a.data.size(); ++i) {
      difference = std::max(difference, std::abs(product.data[i] - a.data[i]));
    }
    EXPECT_LE(difference, n * std::numeric_limits<double>::epsilon());
  }
}

TEST(ThreadCount, BelowOneIsReportedByGetrf) {
  threads = 0;
  constexpr int n = 20;
  for (const int m : {n, 1000}) {
    TestMatrix<T> a = RandomMatrix<T>(m, n, m);
    TestMatrix<T> expected = a;
    std::vector<int> ipiv(n);
    std::vector<int> expectedIpiv(n);
    int info = 0;
    fortran::getrf2<T>(&m, &n, expected.data.data(), &m, expectedIpiv.data(), &info);
    EXPECT_EQ(lapack::Getrf(m, n, a.data.data(), m, ipiv.data()), 0);
    EXPECT_EQ(ipiv, expectedIpiv);
    EXPECT_LE(Difference(a.data, expected.data), 50);
    const std::vector<std::string> message = {
        "GETRF_ORV_THREAD: ilaenv returned invalid parameter, getrf netlib will be used"};
    // TakeMessages has to empty the list too, or the message of the 20 x 20 case would turn up
    // again for m = 1000.
    EXPECT_EQ(probes::TakeMessages(), m == n ? message : std::vector<std::string>());  // not tall
  }
}

}  // namespace
}  // namespace qlapack
