// The factorization of panels, by one thread and by teams.
#include <gtest/gtest.h>
#include <omp.h>

#include <limits>
#include <thread>

#include "frame/lapack.h"
#include "lapack/lu/getrf2_team.h"
#include "lapack/lu/getrf2_tuning.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

template <class T>
class Getrf2 : public testing::Test {};
using Precisions = testing::Types<float, double, std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Getrf2, Precisions);

/// The work of a team of plain threads. Returns the leader's result.
template <class T>
int OnMembers(int members, const LuPanel<T>& panel, int leafWidth) {
  // The slots and the barrier are shared by all members and live in this stack frame, so every
  // thread must be joined before the return.
  const PivotSlots<T> slots(members);
  TeamBarrierArea barrier;
  BarrierInit(&barrier, members);
  int info = 0;
  std::vector<std::thread> threads;
  for (int rank = 0; rank < members; ++rank) {
    // The rank is captured by value because the loop changes it while earlier threads are still
    // running.
    threads.emplace_back([&, rank] {
      const int result =
          Getrf2TeamRecursive(panel, leafWidth, Team{&barrier, members, rank}, slots);
      if (rank == 0) info = result;
    });
  }
  for (std::thread& thread : threads) thread.join();
  return info;
}

template <class T>
struct Factored {
  // Pivots and info start at -1, so a result that was never written cannot pass for success.
  explicit Factored(const TestMatrix<T>& a)
      : factors(a), ipiv(std::min(a.rows, a.columns), -1), info(-1) {}

  LuPanel<T> Panel() {
    return {factors.rows, factors.columns, factors.data.data(), factors.ld, ipiv.data()};
  }

  TestMatrix<T> factors;
  std::vector<int> ipiv;
  int info;
};

template <class T>
Factored<T> ByReference(const TestMatrix<T>& a) {
  Factored<T> result(a);
  result.info =
      lapack::Getrf2(a.rows, a.columns, result.factors.data.data(), a.ld, result.ipiv.data());
  return result;
}

// Pivots must agree exactly, while factors may differ by rounding: with 45 pivots by 20 * 46 = 920
// epsilons, relative for large elements and absolute near zero. Rows run up to ld, so stray writes
// into the padding below the matrix show too.
template <class T>
void ExpectSame(const Factored<T>& expected, const Factored<T>& actual) {
  EXPECT_EQ(actual.info, expected.info);
  EXPECT_EQ(actual.ipiv, expected.ipiv);
  const double tolerance =
      20.0 * std::numeric_limits<Real<T>>::epsilon() * (expected.ipiv.size() + 1);
  const TestMatrix<T>& factors = actual.factors;
  for (int j = 0; j < factors.columns; ++j) {
    for (int i = 0; i < factors.ld; ++i) {
      const T other = expected.factors(i, j);
      ASSERT_LE(std::abs(factors(i, j) - other), tolerance * (1 + std::abs(other)))
          << "at " << i << ", " << j;
    }
  }
}

/// The largest element of A - P L U, in units of rounding.
template <class T>
double Residual(const TestMatrix<T>& a, const Factored<T>& result) {
  const TestMatrix<T>& factors = result.factors;
  const int pivots = result.ipiv.size();
  // The inner size is the number of pivots: 300 x 37 gives a 300 x 37 lower and a 37 x 37 upper
  // factor, 30 x 80 gives 30 x 30 and 30 x 80.
  TestMatrix<T> lower(a.rows, pivots, a.rows);
  TestMatrix<T> upper(pivots, a.columns, pivots);
  for (int j = 0; j < pivots; ++j) {
    // The unit diagonal is not stored; its place in the factors holds the diagonal of U.
    lower(j, j) = 1;
    for (int i = j + 1; i < a.rows; ++i) lower(i, j) = factors(i, j);
  }
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i <= std::min(j, pivots - 1); ++i) upper(i, j) = factors(i, j);
  }
  TestMatrix<T> rest = a;
  // Applying the interchanges forward to a copy of A leaves the rows in the order of L U. The
  // difference is then a row permutation of A - P L U, with the same largest element.
  lapack::Laswp(a.columns, rest.data.data(), a.ld, 1, pivots, result.ipiv.data(), 1);
  blas::Gemm(Op::None, Op::None, a.rows, a.columns, pivots, T(-1), lower.data.data(), lower.ld,
             upper.data.data(), upper.ld, T(1), rest.data.data(), rest.ld);
  double largest = 0;
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.rows; ++i) largest = std::max<double>(largest, std::abs(rest(i, j)));
  }
  return largest / std::numeric_limits<Real<T>>::epsilon();
}

/// Teams compare complex candidates by another measure than the reference, so they may choose other
/// rows.
template <class T>
void ExpectFactored(const TestMatrix<T>& a, const Factored<T>& team) {
  // Real types must reproduce the reference pivots. Complex ones are judged by the residual alone,
  // whose limit grows with the pivots: 55 units for 45.
  if (!kIsComplex<T>) return ExpectSame(ByReference(a), team);
  EXPECT_EQ(team.info, 0);
  EXPECT_LE(Residual(a, team), 10 + team.ipiv.size());
}

TYPED_TEST(Getrf2, GivesTheReferenceFactorsOfAnyShape) {
  using T = TypeParam;
  for (const auto& [m, n] : {std::pair{1, 1}, {3, 1}, {40, 7}, {45, 45}, {300, 37}, {30, 80}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    const TestMatrix<T> a = RandomMatrix<T>(m, n, m + 3);
    Factored<T> alone(a);
    alone.info = Getrf2Alone(alone.Panel());
    ExpectSame(ByReference(a), alone);
    for (const int members : {1, 2, 3, 8}) {
      SCOPED_TRACE(testing::Message() << members << " members");
      Factored<T> team(a);
      // The leaf width varies with the team. With 8 members it is 9, wider than the 7 columns of
      // the 40 x 7 panel.
      team.info = OnMembers(members, team.Panel(), members + 1);
      ExpectFactored(a, team);
    }
  }
}

}  // namespace
}  // namespace qlapack
