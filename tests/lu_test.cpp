/*
 * Tests LU factorization and what is built on it: solving with Gesv and Getrs, and inverting with
 * Getri. Most tests of factors go through CheckFactors, which runs a given way of factoring and
 * the reference routine on equal matrices and compares info, pivots and factors.
 * MatrixWithClearPivots makes such comparisons possible, because rounding can't change its pivots.
 * Others compare bits between runs, or look at the plan that PlanGetrf chooses. The probes count
 * regions, allocations and messages in shared state, so tests empty or arm them just before the
 * call that they watch.
 */
#include <gtest/gtest.h>
#include <omp.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <functional>
#include <limits>
#include <numeric>
#include <random>

#include "frame/reference.h"
#include "lapack/lu/getrf_tuning.h"
#include "lapack/lu/getrs.h"
#include "lapack/lu/lu_by_blocks.h"
#include "lapack/lu/small_lu.h"
#include "qlapack.h"
#include "support/blas.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class Lu : public testing::Test {};
TYPED_TEST_SUITE(Lu, Precisions);

// The exported routines as a C program sees them.
template <class T>
constexpr auto kGetrf = PerPrecision<T>(sgetrf_, dgetrf_, cgetrf_, zgetrf_);
template <class T>
constexpr auto kGetri = PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_);
template <class T>
constexpr auto kGesv = PerPrecision<T>(sgesv_, dgesv_, cgesv_, zgesv_);

/// A matrix in which the partner of each row in partial pivoting is beyond doubt, so that rounding
/// can't change it. The columns in `zeros`, counted from 1, are zero.
template <class T>
TestMatrix<T> MatrixWithClearPivots(int m, int n, std::vector<int> zeros = {}) {
  TestMatrix<T> a = RandomMatrix<T>(m, n, m + 3);
  std::vector<int> rows(m);
  std::iota(rows.begin(), rows.end(), 0);
  std::shuffle(rows.begin(), rows.end(), std::mt19937(m + n));
  // The shuffled row numbers differ, so each column has its large element in a row of its own. The
  // seed depends on the shape alone, which makes the matrix the same in each run.
  for (int j = 0; j < std::min(m, n); ++j) a(rows[j], j) = 2 * m;
  // Comes last, because it must also wipe out the large element of such a column.
  for (const int j : zeros) std::fill_n(&a(0, j - 1), m, T(0));
  return a;
}

template <class T>
using Factor = std::function<int(const LuPanel<T>&)>;

/// Compares factor(matrix) with the reference routine.
template <class T>
void CheckFactors(TestMatrix<T> a, const Factor<T>& factor) {
  // The matrix came by value, so the factorization may overwrite it while the copy below goes to
  // the reference.
  SCOPED_TRACE(testing::Message() << a.rows << " x " << a.columns);
  TestMatrix<T> expected = a;
  // One entry more than there are pivots: its 123 must survive, since the whole vectors are
  // compared.
  std::vector<int> ipiv(std::min(a.rows, a.columns) + 1, 123);
  std::vector<int> expectedIpiv = ipiv;
  int expectedInfo = 0;
  OnOneThread([&] {
    fortran::getrf2<T>(&a.rows, &a.columns, expected.data.data(), &a.ld, expectedIpiv.data(),
                       &expectedInfo);
  });
  EXPECT_EQ(factor({a.rows, a.columns, a.data.data(), a.ld, ipiv.data()}), expectedInfo);
  EXPECT_EQ(ipiv, expectedIpiv);
  // The whole storage is compared, with the padding rows between the columns.
  EXPECT_LE(Difference(a.data, expected.data), 50);
}

template <class T>
int CallGetrf(const LuPanel<T>& matrix) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  return lapack::Getrf(m, n, a, lda, ipiv);
}

TYPED_TEST(Lu, GetrfGivesTheReferenceFactors) {
  using T = TypeParam;
  constexpr struct {
    int threads, policy;
  } kSettings[] = {{1, ThreadPolicyAll},
                   {1, ThreadPolicyTuned},
                   {2, ThreadPolicyAuto},
                   {4, ThreadPolicyAll},
                   {4, ThreadPolicyTuned}};
  for (const auto& [threads, policy] : kSettings) {
    SCOPED_TRACE(testing::Message() << threads << " threads, policy " << policy);
    const probes::Threads scope(threads, policy);
    CheckFactors<T>(MatrixWithClearPivots<T>(1000, 9), CallGetrf<T>);
    CheckFactors<T>(MatrixWithClearPivots<T>(340, 323), CallGetrf<T>);
    // The zero column 17 gives info 17, and the work must still go on to the last of the 3000
    // columns.
    CheckFactors<T>(MatrixWithClearPivots<T>(60, 3000, {17}), CallGetrf<T>);
    // Of two zero columns the first is to be told, here 150.
    CheckFactors<T>(MatrixWithClearPivots<T>(321, 321, {150, 290}), CallGetrf<T>);
  }
}

TYPED_TEST(Lu, GetrfTakesEveryShapeWithAnyBlocksAndTeams) {
  using T = TypeParam;
  constexpr struct {
    LuTeamSizes teams;
    int blockSize;
    bool packsPanels;
  } kPlans[] = {{{1}, 16, true},    {{3}, 16, false},   {{3}, 37, true},
                {{4, 2}, 16, true}, {{5, 5}, 8, false}, {{7, 3}, 24, true}};
  constexpr struct {
    int m, n;
  } kShapes[] = {{120, 120}, {121, 121}, {40, 130}, {30, 100}, {130, 50}, {100, 48}, {3, 40}};
  for (const auto& [teams, blockSize, packsPanels] : kPlans) {
    // The plan is made by hand, so the work is shared and cut as the table says, whatever the
    // tuning would choose for such small matrices.
    const GetrfPlan plan = {LuWay::ByBlocks, teams, blockSize, packsPanels};
    SCOPED_TRACE(testing::Message() << teams.threads << " threads, blocks of " << blockSize);
    // The orders often leave a smaller last block: 121 is 7 blocks of 16 and 9 more columns.
    for (const auto& [m, n] : kShapes) {
      CheckFactors<T>(MatrixWithClearPivots<T>(m, n),
                      [&](const LuPanel<T>& matrix) { return FactorLuByBlocks(matrix, plan); });
    }
    CheckFactors<T>(MatrixWithClearPivots<T>(100, 100, {47, 60}),
                    [&](const LuPanel<T>& matrix) { return FactorLuByBlocks(matrix, plan); });
  }
}

TYPED_TEST(Lu, GetrfWorksWhenMemoryIsShort) {
  using T = TypeParam;
  const GetrfPlan plan = {LuWay::ByBlocks, {2}, 30, true};
  const std::vector<std::string> faults = {"memory allocation error for work arrays",
                                           "dag initialization failed",
                                           "memory allocation error for array of barriers"};
  // Each round lets one allocation fail, in the order of the list. The round after the last fault
  // hits the fourth allocation, the one for packed panels, after which no message is expected.
  for (std::size_t i = 0; i <= faults.size(); ++i) {
    CheckFactors<T>(MatrixWithClearPivots<T>(100, 100), [&](const LuPanel<T>& matrix) {
      probes::TakeMessages();
      probes::FailAllocation(i + 1);
      const int info = FactorLuByBlocks(matrix, plan);
      // More than i allocations were tried, so the one that had to fail was really reached.
      EXPECT_GT(probes::StopFailing(), i);
      std::vector<std::string> expected;  // without packed panels the work goes on
      if (i < faults.size()) {
        expected = {"GETRF_ORV_THREAD: " + faults[i] + ", getrf netlib will be used"};
      }
      EXPECT_EQ(probes::TakeMessages(), expected);
      // The factors are compared after each failure as well, so every fallback must give the right
      // result.
      return info;
    });
  }
  // The ways out after a failure must also release whatever had been allocated before it.
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TYPED_TEST(Lu, GivesTheSameBitsInEveryRun) {
  using T = TypeParam;
  const int n = 330;
  TestMatrix<T> sparse = RandomMatrix<T>(n, n, n);  // its inverse has zeros, which have signs
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      // Keeps the elements whose i + j is a multiple of 3 and clears the others.
      if ((i + j) % 3 != 0) sparse(i, j) = 0;
    }
  }
  for (const TestMatrix<T>& a : {RandomMatrix<T>(n, n, n), sparse}) {
    ExpectTheSameBitsInEveryRun(a, [&](auto& x) {
      std::vector<int> ipiv(n);
      std::vector<T> work(n);
      int info = 0;
      EXPECT_EQ(lapack::Getrf(n, n, x.data.data(), n, ipiv.data()), 0);
      kGetri<T>(&n, x.data.data(), &n, ipiv.data(), work.data(), &n, &info);
      EXPECT_EQ(info, 0);
    });
    ExpectTheSameBitsInEveryRun(RandomMatrix<T>(n, 20, n), [&](auto& x) {
      // Gesv overwrites the matrix, so each run needs a fresh copy. The bits compared here are
      // those of the solutions in x.
      TestMatrix<T> factors = a;
      std::vector<int> ipiv(n);
      int info = 0;
      kGesv<T>(&n, &x.columns, factors.data.data(), &n, ipiv.data(), x.data.data(), &n, &info);
      EXPECT_EQ(info, 0);
    });
  }
}

/// Rounding decides whether a singular matrix gets a zero pivot. With two equal columns it often
/// does, unless products are fused with sums.
template <class T>
void CheckSmallFactorsByLoops() {
  for (int n = 2; n <= kSmallOrder<T>; ++n) {
    TestMatrix<T> a = RandomMatrix<T>(n, n, n);
    // The last column becomes equal to the first, which makes the matrix singular except for
    // rounding.
    std::copy_n(&a(0, 0), n, &a(0, n - 1));
    TestMatrix<T> expected = a;
    std::vector<int> ipiv(n), expectedIpiv(n);
    const int info = FactorSmall<T>({n, n, a.data.data(), n, ipiv.data()});
    EXPECT_EQ(info, FactorLuByLoops<T>({n, n, expected.data.data(), n, expectedIpiv.data()}));
    EXPECT_EQ(ipiv, expectedIpiv);
    // The factors must be equal, not merely close, because a difference in one rounding could
    // decide whether the last pivot is zero.
    EXPECT_EQ(a.data, expected.data) << "n = " << n;
  }
}

TEST(Lu, GetrfGivesSmallRealMatricesTheFactorsOfPlainLoops) {
  CheckSmallFactorsByLoops<float>();
  CheckSmallFactorsByLoops<double>();
}

TYPED_TEST(Lu, LeavesSmallMatricesToTheCallingThread) {
  using T = TypeParam;
  const probes::Threads scope(4);
  for (const int n : {3, 30, 50}) {
    const int one = 1;
    const TestMatrix<T> a = RandomMatrix<T>(n, n, n);
    TestMatrix<T> factors = a;
    // Serves first as the right side for Gesv and then, when the solution is no longer needed, as
    // workspace for Getri, so nothing has to be allocated between the two calls.
    std::vector<T> work(n, 1);
    std::vector<int> ipiv(n);
    int info = 99;
    probes::TakeRegions();
    // From here on every allocation fails. All vectors of the test exist already, so just those of
    // the library would be met.
    probes::FailAllocationsFrom(1);
    kGesv<T>(&n, &one, factors.data.data(), &n, ipiv.data(), work.data(), &n, &info);
    EXPECT_EQ(info, 0);
    // Inverts from the factors and pivots that Gesv has left.
    kGetri<T>(&n, factors.data.data(), &n, ipiv.data(), work.data(), &n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(probes::StopFailing(), 0) << n << ": allocations";
    EXPECT_EQ(probes::TakeRegions(), 0) << n << ": regions";
  }
}

/// The square part is factored first. Beside a busy program the end of each region takes long.
TYPED_TEST(Lu, GetrfTakesWideMatricesInOneRegion) {
  const probes::Threads scope(4);
  const TestMatrix<TypeParam> a = MatrixWithClearPivots<TypeParam>(400, 1000);
  // 400 x 1000 has a square part of order 400 and 600 further columns. Both must be done within
  // the one region.
  CheckFactors<TypeParam>(a, [](const LuPanel<TypeParam>& matrix) {
    probes::TakeRegions();  // the reference may have opened some
    const int info = CallGetrf(matrix);
    EXPECT_LE(probes::TakeRegions(), 1);
    return info;
  });
}

TYPED_TEST(Lu, GetrfTakesLargeMatricesOnOneThread) {
  using T = TypeParam;
  const probes::Threads scope(1);
  for (const auto& [m, n] : {std::pair{300, 300}, {290, 400}, {400, 290}, {2200, 270}}) {
    const TestMatrix<T> a = MatrixWithClearPivots<T>(m, n, {100, 260});
    CheckFactors<T>(a, CallGetrf<T>);
    CheckFactors<T>(a, [](const LuPanel<T>& matrix) {
      // Armed inside the function, since CheckFactors allocates copies of its own before and
      // after. Without any memory the factors must still be right.
      probes::FailAllocationsFrom(1);
      const int info = CallGetrf(matrix);
      probes::StopFailing();
      return info;
    });
  }
}

/// Programs may forbid overflows. Here the squares of numbers would be some, or their products with
/// factors of other rows, and no one needs them.
TYPED_TEST(Lu, GetrfRaisesNoExceptionsThatNobodyNeeds) {
  using T = TypeParam;
  // For double this is 512. Elements near 2^522 are harmless themselves, but their squares near
  // 2^1044 exceed the range, which ends at 2^1024.
  constexpr int kHalf = std::numeric_limits<Real<T>>::max_exponent / 2;
  // Floating-point flags belong to a thread, so the work must stay on this one for the check below
  // to see them.
  const probes::Threads scope(1);
  for (const auto& [m, n] :
       {std::pair{1, 1}, {2, 2}, {9, 9}, {33, 33}, {50, 33}, {130, 130}, {450, 50}, {2000, 20}}) {
    for (const int exponentOfOdd : {kHalf + 10, -kHalf}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", 2^" << exponentOfOdd);
      TestMatrix<T> a = RandomMatrix<T>(m, n, m);
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < m; ++i) {
          a(i, j) *= std::scalbn(Real<T>(1), i % 2 == 0 ? kHalf + 10 : exponentOfOdd);
        }
      }
      std::vector<int> ipiv(n);
      // Scaling the matrix may have raised flags of its own, so they are cleared right before the
      // call.
      std::feclearexcept(FE_ALL_EXCEPT);
      EXPECT_EQ(CallGetrf<T>({m, n, a.data.data(), a.ld, ipiv.data()}), 0);
      // Underflow and inexact results aren't looked at, as they are ordinary here.
      EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_OVERFLOW | FE_DIVBYZERO), 0);
    }
  }
}

TYPED_TEST(Lu, GetrfDividesByPivotsWithoutAReciprocal) {
  using T = TypeParam;
  const Real<T> tiny = std::numeric_limits<Real<T>>::denorm_min() * 64;
  for (const int n : {2, 7, 30, 100}) {  // by loops, in registers, in the cache
    TestMatrix<T> a(n, n, n);
    // The pivot is the last row. 64 and 16 times the smallest number are both exact, so the
    // quotient is exactly 0.25.
    for (int i = 0; i < n; ++i) a(i, 0) = i == n - 1 ? tiny : tiny / 4;
    // Each further column gets a single 1. As the last row is zero there, eliminating column 0
    // changes none of them and no later pivot is zero.
    for (int j = 1; j < n; ++j) a(j - 1, j) = 1;
    std::vector<int> ipiv(n);
    EXPECT_EQ(CallGetrf<T>({n, n, a.data.data(), n, ipiv.data()}), 0);
    EXPECT_EQ(ipiv[0], n);
    EXPECT_EQ(a(0, 0), T(tiny));
    // Later interchanges can't disturb this check, because all these quotients are equal.
    for (int i = 1; i < n; ++i) EXPECT_EQ(a(i, 0), T(0.25)) << i << " of " << n;
  }
}

/// What elimination chooses with the reference's search for pivots: one that is no number stays on
/// the diagonal, and is passed over elsewhere.
template <class T>
std::vector<int> PivotsByElimination(TestMatrix<T> a) {
  std::vector<int> ipiv;
  for (int j = 0; j < std::min(a.rows, a.columns); ++j) {
    int pivot = j;
    for (int i = j + 1; i < a.rows; ++i) {
      // A comparison with NaN is false on either side: the column (NaN, 1, 3) keeps row 1, while
      // (1, NaN, 3) gives row 3.
      if (Abs1(a(i, j)) > Abs1(a(pivot, j))) pivot = i;
    }
    ipiv.push_back(pivot + 1);
    // Whole rows change places, with the multipliers to the left, as in the routine's own result.
    for (int k = 0; k < a.columns; ++k) std::swap(a(j, k), a(pivot, k));
    for (int i = j + 1; i < a.rows; ++i) a(i, j) /= a(j, j);
    // Updates all columns to the right at once, so the next search sees finished values and NaN
    // has spread as far as it can.
    for (int k = j + 1; k < a.columns; ++k) {
      for (int i = j + 1; i < a.rows; ++i) a(i, k) -= a(i, j) * a(j, k);
    }
  }
  return ipiv;
}

TYPED_TEST(Lu, GetrfTakesNaNForNoZeroPivot) {
  using T = TypeParam;
  constexpr Real<T> kNaN = std::numeric_limits<Real<T>>::quiet_NaN();
  for (const int threads : {1, 4}) {
    const probes::Threads scope(threads);
    for (const auto& [m, n] :
         {std::pair{2, 2}, {4, 4}, {20, 20}, {70, 70}, {330, 330}, {1500, 9}}) {
      TestMatrix<T> diagonal(m, n, m);
      for (int i = 0; i < n; ++i) diagonal(i, i) = 1;
      // The diagonal matrix keeps NaN to few places, while the full one spreads it over everything
      // that is updated later.
      TestMatrix<T> full = MatrixWithClearPivots<T>(m, n);
      for (TestMatrix<T>* a : {&diagonal, &full}) {
        // NaN stands on the diagonal of the last column, on that of a middle one, and in the last
        // row of an early column, where it must be passed over if it isn't itself on the diagonal.
        for (const auto& [i, j] : {std::pair{n - 1, n - 1}, {n / 2, n / 2}, {m - 1, n / 3}}) {
          SCOPED_TRACE(testing::Message() << m << " x " << n << ", NaN at " << i << ", " << j
                                          << ", threads " << threads);
          TestMatrix<T> x = *a;
          x(i, j) = kNaN;
          const std::vector<int> expected = PivotsByElimination(x);
          std::vector<int> ipiv(n);
          EXPECT_EQ(CallGetrf<T>({m, n, x.data.data(), x.ld, ipiv.data()}), 0);
          EXPECT_EQ(ipiv, expected);
        }
      }
    }
  }
}

/// Some programs mark missing values so.
TYPED_TEST(Lu, GetrfFindsThePivotAboveSignallingNaNs) {
  using T = TypeParam;
  const probes::Threads scope(1);
  for (const auto& [m, n] : {std::pair{20, 20}, {70, 70}, {330, 330}, {1500, 9}}) {
    TestMatrix<T> a = RandomMatrix<T>(m, n, m);
    a(1, 0) = 10;
    // Fills the lower half of the first column. A search that took NaN for the largest, or lost
    // its best candidate on meeting one, would miss the 10 in row 1.
    std::fill_n(&a(m / 2, 0), m - m / 2, std::numeric_limits<Real<T>>::signaling_NaN());
    std::vector<int> ipiv(n);
    // The result isn't looked at, because NaN spreads from the first column and makes the later
    // pivots arbitrary.
    CallGetrf<T>({m, n, a.data.data(), a.ld, ipiv.data()});
    EXPECT_EQ(ipiv[0], 2) << m << " x " << n;
  }
}

TEST(Lu, GetrfCountsElementsBeyond32Bits) {
  const int n = 300;
  const FarMatrix<float> a(n);
  // The nonzero elements run from the lower left to the upper right corner, so the pivots come
  // from rows all over the matrix and in columns far apart.
  for (int i = 0; i < n; ++i) a(i, n - 1 - i) = i + 1;

  const probes::Threads scope(4);
  std::vector<int> ipiv(n);
  EXPECT_EQ(lapack::Getrf(n, n, a.Data(), a.ld, ipiv.data()), 0);
  for (int i = 0; i < n; ++i) {
    EXPECT_EQ(a(i, i), n - i);
    // In the first half row i changes places with its mirror image, in the second half everything
    // is in place: ipiv[0] is 300, ipiv[200] is 201.
    EXPECT_EQ(ipiv[i], std::max(i + 1, n - i));
  }
}

TYPED_TEST(Lu, GetrfSharesWhatDoesNotPayWhenAllThreadsAreAskedFor) {
  using T = TypeParam;
  const probes::Threads scope(8, ThreadPolicyAll);
  constexpr struct {
    int m, n;
    LuWay way;
  } kShapes[] = {{201, 201, LuWay::ByBlocks},
                 {101, 201, LuWay::ByBlocks},
                 {1000, 1, LuWay::InHalves},
                 {1000, 30, LuWay::InHalves},
                 {3, 8, LuWay::SquareFirst}};
  for (const auto& [m, n, way] : kShapes) {
    const GetrfPlan plan = PlanGetrf<T>(m, n, AskThreadBudget());
    EXPECT_EQ(plan.way, way) << m << " x " << n;
    // A panel in halves has its threads in panelTeam, the other ways have them in threads. At
    // least 4 of the 8 must take part.
    EXPECT_GE(way == LuWay::InHalves ? plan.teams.panelTeam : plan.teams.threads, 4);
    CheckFactors<T>(MatrixWithClearPivots<T>(m, n), CallGetrf<T>);
  }
  // Order 200 is still taken in the cache by one thread, while 201 above is shared. These two
  // cases hold the limit in place.
  EXPECT_EQ(PlanGetrf<T>(200, 200, AskThreadBudget()).way, LuWay::InCache);
}

TYPED_TEST(Lu, GetrfTuningFitsTheTeamsThatItAsksFor) {
  using T = TypeParam;
  // Tries every order up to 1100, where the plans may change quickly, and then every 99th.
  for (int m = 1; m < 80000; m += m < 1100 ? 1 : 99) {
    for (const int threads : {1, 2, 5, 8, 20, 21, 24, 25, 32, 48, 49, 64, 80, 96, 200}) {
      SCOPED_TRACE(testing::Message() << m << " rows, " << threads << " threads");
      const GetrfPlan plan = PlanByBlocks<T>(m, m, threads);
      const LuTeamSizes& teams = plan.teams;
      ASSERT_TRUE(teams.threads >= 1 && teams.threads <= threads);
      // Keeps blocks in multiples of 4 columns from 8 to 200.
      ASSERT_TRUE(plan.blockSize % 4 == 0 && plan.blockSize >= 8 && plan.blockSize <= 200);
      ASSERT_LE(teams.panelTeam, teams.threads);
    }
  }
}

/// The largest element of op(A) X - B, in units of rounding of a sum of |op(A)| |X|.
template <class T>
double SolveResidual(Op op, const TestMatrix<T>& a, const TestMatrix<T>& x, TestMatrix<T> b) {
  // Replaces the copy of B by op(A) X - B, which is zero but for rounding.
  blas::Gemm(op, Op::None, a.rows, x.columns, a.rows, T(1), a.data.data(), a.ld, x.data.data(),
             x.ld, T(-1), b.data.data(), b.ld);
  double residual = 0;
  double largest = 0;
  for (int j = 0; j < x.columns; ++j) {
    for (int i = 0; i < x.rows; ++i) {
      residual = std::max<double>(residual, std::abs(b(i, j)));
      largest = std::max<double>(largest, std::abs(x(i, j)));
    }
  }
  // Divided by the largest element of X, the order and epsilon, the bound can be the same for each
  // size and precision. X must have a nonzero element, or this is 0 / 0.
  return residual / largest / a.rows / std::numeric_limits<Real<T>>::epsilon();
}

TYPED_TEST(Lu, GesvSolvesAndLeavesTheFactorsForGetrs) {
  using T = TypeParam;
  for (const int n : {1, 7, 120}) {
    for (const int nrhs : {0, 1, 60}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", nrhs = " << nrhs);
      // The two leading dimensions, n + 1 and n + 2, differ from each other and from n, so that
      // mixing them up shows.
      const TestMatrix<T> a = RandomMatrix<T>(n, n, n + 1);
      const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
      TestMatrix<T> factors = a;
      TestMatrix<T> x = b;
      std::vector<int> ipiv(n);
      int info = 99;
      kGesv<T>(&n, &nrhs, factors.data.data(), &a.ld, ipiv.data(), x.data.data(), &b.ld, &info);
      EXPECT_EQ(info, 0);
      // Without right sides there is no residual to measure. What counts is that the call
      // succeeds.
      if (nrhs == 0) continue;
      EXPECT_LE(SolveResidual(Op::None, a, x, b), 10);
      for (const char* trans : {"n", "t", "C"}) {
        // The solution replaces the right side, so each solve starts from B again.
        x = b;
        Getrs(trans, &n, &nrhs, factors.data.data(), &a.ld, ipiv.data(), x.data.data(), &b.ld,
              &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(SolveResidual(OpOf(trans), a, x, b), 10) << trans;
      }
    }
  }
}

TYPED_TEST(Lu, GesvLeavesTheRightSideAloneWhenTheMatrixIsSingular) {
  using T = TypeParam;
  const int n = 4;
  const int nrhs = 1;
  TestMatrix<T> a(n, n, n);
  // The third diagonal element stays zero, hence info 3, counted from 1.
  for (const int i : {0, 1, 3}) a(i, i) = 2;
  const std::vector<T> b(n, 5);
  std::vector<T> x = b;
  int ipiv[n] = {};
  int info = 0;
  kGesv<T>(&n, &nrhs, a.data.data(), &n, ipiv, x.data(), &n, &info);
  EXPECT_EQ(info, 3);
  EXPECT_EQ(x, b);
  // The factorization goes on behind the zero pivot, so the fourth pivot is set as well.
  EXPECT_EQ(ipiv[3], 4);
}

// ---- arguments -------------------------------------------------------------------------------

TYPED_TEST(Lu, ReportsBadValues) {
  using T = TypeParam;
  struct Case {
    const char* trans;
    int n, nrhs, lda, ldb;
    int getrf, gesv, getrs;  ///< the bad argument; 0: none
  };
  // The first bad argument in the routine's own order wins: with "X" and n = -1, getrs tells 1 for
  // trans, and with "N" it tells 2. A leading dimension of 0 is bad even for n = 0.
  constexpr Case kCases[] = {
      {"X", -1, -1, 0, 0, 1, 1, 1}, {"N", -1, -1, 0, 0, 1, 1, 2}, {"N", 2, -1, 1, 1, 4, 2, 3},
      {"N", 0, 0, 0, 1, 4, 4, 5},   {"N", 2, 0, 1, 1, 4, 4, 5},   {"C", 2, 0, 2, 1, 0, 7, 8},
  };
  T a[4] = {1, 0, 0, 1};
  T b[4] = {};
  int ipiv[2] = {1, 2};
  for (const auto& [trans, n, nrhs, lda, ldb, getrf, gesv, getrs] : kCases) {
    SCOPED_TRACE(testing::Message()
                 << trans << " " << n << " " << nrhs << " " << lda << " " << ldb);
    const auto expect = [](const char* routine, int badArgument, auto call) {
      // With 0 there is nothing to report, and the routine isn't called at all.
      if (badArgument) ExpectReport<T>(routine, badArgument, false, call);
    };
    expect("GETRF", getrf, [&](int* info) { kGetrf<T>(&n, &n, a, &lda, ipiv, info); });
    expect("GESV", gesv, [&](int* info) { kGesv<T>(&n, &nrhs, a, &lda, ipiv, b, &ldb, info); });
    expect("GETRS", getrs,
           [&](int* info) { Getrs(trans, &n, &nrhs, a, &lda, ipiv, b, &ldb, info); });
  }
}

TYPED_TEST(Lu, ReportsNullPointersWhateverTheSize) {
  using T = TypeParam;
  // With all sizes zero nothing would be read or written, yet null must be reported. It also comes
  // before lda = 0, which would be bad as well.
  const int zero = 0;
  T* const null = nullptr;
  T a = 1;
  int ipiv = 1;
  ExpectReport<T>("GETRF", 3, true,
                  [&](int* info) { kGetrf<T>(&zero, &zero, null, &zero, &ipiv, info); });
  ExpectReport<T>("GESV", 3, true, [&](int* info) {
    kGesv<T>(&zero, &zero, null, &zero, &ipiv, null, &zero, info);
  });
  ExpectReport<T>("GETRS", 7, true, [&](int* info) {
    Getrs("N", &zero, &zero, &a, &zero, &ipiv, null, &zero, info);
  });
  // Without info there is no place for the result, so the report alone tells of the error. Info is
  // argument 6 of getrf and 8 of gesv, as the last digits of the numbers below show.
  kGetrf<T>(&zero, &zero, &a, &zero, &ipiv, nullptr);
  kGesv<T>(&zero, &zero, &a, &zero, &ipiv, &a, &zero, nullptr);
  const std::string letter(1, ElementTraits<T>::kLetter);
  EXPECT_EQ(probes::TakeReports(),
            (std::vector<probes::Report>{{letter + "GETRF", 100006}, {letter + "GESV", 100008}}));
}

}  // namespace
}  // namespace qlapack
