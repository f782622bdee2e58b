// The factorization of panels, by one thread and by teams.
#include <gtest/gtest.h>
#include <omp.h>

#include <bit>
#include <limits>

#include "lapack/lu/lu_in_halves.h"
#include "lapack/lu/lu_strip.h"
#include "support/blas.h"
#include "support/guarded_allocator.h"
#include "support/matrices.h"
#include "support/probes.h"
#include "support/settings.h"
#include "support/threads.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

template <class T>
class LuInHalves : public testing::Test {};
TYPED_TEST_SUITE(LuInHalves, Precisions);

/// The work of a team of plain threads.
template <class T>
int OnMembers(int members, const LuPanel<T>& panel) {
  // The shares are made for the whole team before its threads start, and all members work with the
  // same ones.
  const auto shares = AllocateLuShares<T>(members);
  SharedSteps steps(members);
  OnThreads(members, [&](int rank) {
    // Each member walks through the shared steps with a Member of its own, made from its rank.
    SharedSteps::Member next = steps.For(rank, members);
    FactorInHalves(panel, Steps(next, members), shares.get());
  });
  // The info value is found after all members are done, by a look at the finished diagonal.
  return FirstZeroOnDiagonal(panel.Pivots(), panel.a, panel.lda);
}

/// One thread, which has several ways.
template <class T>
int Alone(const LuPanel<T>& matrix) {
  // With a budget of one thread, Getrf itself chooses among its ways by the shape of the matrix.
  const probes::Threads scope(1);
  return lapack::Getrf(matrix.rows, matrix.columns, matrix.a, matrix.lda, matrix.ipiv);
}

template <class T>
struct Factored {
  // The values -1 are neither a pivot, which counts from 1, nor a result of a factorization
  // without bad arguments, so anything left unwritten shows.
  explicit Factored(const TestMatrix<T>& a)
      : factors(a), ipiv(std::min(a.rows, a.columns), -1), info(-1) {}

  // The panel points into this object's own vectors, so the factors and pivots end up here, and
  // the object must outlive the work.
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
  OnOneThread([&] {
    result.info =
        lapack::Getrf2(a.rows, a.columns, result.factors.data.data(), a.ld, result.ipiv.data());
  });
  return result;
}

// Pivots and info must be equal, while factors may differ by rounding. With 20 pivots the
// tolerance is 20 * 21 = 420 epsilon, relative for large elements and absolute for small ones.
template <class T>
void ExpectSame(const Factored<T>& expected, const Factored<T>& actual) {
  EXPECT_EQ(actual.info, expected.info);
  EXPECT_EQ(actual.ipiv, expected.ipiv);
  const double tolerance =
      20.0 * std::numeric_limits<Real<T>>::epsilon() * (expected.ipiv.size() + 1);
  const TestMatrix<T>& factors = actual.factors;
  for (int j = 0; j < factors.columns; ++j) {
    // Runs to ld, not to rows, so that writes into the padding below the matrix are noticed too.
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
  TestMatrix<T> lower(a.rows, pivots, a.rows);
  TestMatrix<T> upper(pivots, a.columns, pivots);
  for (int j = 0; j < pivots; ++j) {
    // The factorization doesn't store the unit diagonal of L, since that place belongs to U.
    lower(j, j) = 1;
    for (int i = j + 1; i < a.rows; ++i) lower(i, j) = factors(i, j);
  }
  for (int j = 0; j < a.columns; ++j) {
    // U is a trapezoid when the matrix is wide: with 3 pivots, column 5 has rows 0 to 2.
    for (int i = 0; i <= std::min(j, pivots - 1); ++i) upper(i, j) = factors(i, j);
  }
  TestMatrix<T> rest = a;
  // The interchanges must be applied to A in the order in which they were made. Then the product L
  // U is subtracted, and what remains is the error.
  lapack::Laswp(a.columns, rest.data.data(), a.ld, 1, pivots, result.ipiv.data(), 1);
  blas::Gemm(Op::None, Op::None, a.rows, a.columns, pivots, T(-1), lower.data.data(), lower.ld,
             upper.data.data(), upper.ld, T(1), rest.data.data(), rest.ld);
  double largest = 0;
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.rows; ++i) largest = std::max<double>(largest, std::abs(rest(i, j)));
  }
  return largest / std::numeric_limits<Real<T>>::epsilon();
}

TYPED_TEST(LuInHalves, GivesTheReferenceFactorsOfAnyShape) {
  using T = TypeParam;
  std::vector<std::pair<int, int>> shapes = {{3, 1},   {40, 7},   {45, 45}, {300, 37},
                                             {30, 80}, {70, 150}, {150, 83}};
  for (const int n : {24, 31, 33, 40, 64, 65}) shapes.insert(shapes.end(), {{n, n}, {n, 9}});
  // The sizes up to 18 come square, tall and wide: for n = 18 these are 18 x 18, 23 x 18 and 18 x
  // 37.
  for (int n = 1; n <= 18; ++n) shapes.insert(shapes.end(), {{n, n}, {n + 5, n}, {n, 2 * n + 1}});
  for (const auto& [m, n] : shapes) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    const TestMatrix<T> a = RandomMatrix<T>(m, n, m + 3);
    const Factored<T> expected = ByReference(a);
    Factored<T> alone(a);
    alone.info = Alone(alone.Panel());
    ExpectSame(expected, alone);
    // Teams may have more members than the panel has columns or even rows, as 8 members with 1 x
    // 1.
    for (const int members : {1, 2, 3, 8}) {
      SCOPED_TRACE(testing::Message() << members << " members");
      Factored<T> team(a);
      team.info = OnMembers(members, team.Panel());
      ExpectSame(expected, team);
    }
  }
}

/// On a busy machine one of them may get no core before the others are done.
TYPED_TEST(LuInHalves, WaitsForNoMember) {
  using T = TypeParam;
  constexpr int kMembers = 3;
  const TestMatrix<T> a = RandomMatrix<T>(300, 110, 300);
  const auto shares = AllocateLuShares<T>(kMembers);
  for (const int late : {0, 2}) {
    Factored<T> team(a);
    SharedSteps steps(kMembers);
    const auto work = [&](int member) {
      SharedSteps::Member next = steps.For(member, kMembers);
      FactorInHalves(team.Panel(), Steps(next, kMembers), shares.get());
    };
    // Leaves out the late member's number: for late = 0 the ranks 0 and 1 become members 1 and 2,
    // for late = 2 they stay 0 and 1.
    OnThreads(kMembers - 1, [&](int rank) { work(rank + (rank >= late)); });
    // The late member starts after the others have returned. If one of them waited for it, the
    // test would hang before this call.
    work(late);
    // This test doesn't look for zeros on the diagonal, so it fills in the value that the
    // reference must give for the random matrix.
    team.info = 0;
    ExpectSame(ByReference(a), team);
  }
}

TYPED_TEST(LuInHalves, TakesTheFirstOfEqualPivots) {
  using T = TypeParam;
  for (const int n : {2, 4, 8, 16, 32, 64, 128}) {
    // In a Hadamard matrix, all candidates for a pivot are of one size, and nothing is rounded.
    TestMatrix<T> a(n, n, n);
    for (int j = 0; j < n; ++j) {
      // As 5 is odd and n a power of two, 5 * i % n reaches each row once: for n = 8 the order is
      // 0, 5, 2, 7, 4, 1, 6, 3.
      for (int i = 0; i < n; ++i)
        a(5 * i % n, j) = std::popcount(unsigned(i & j)) % 2 == 0 ? 1 : -1;
    }
    Factored<T> alone(a);
    alone.info = Alone(alone.Panel());
    ExpectSame(ByReference(a), alone);
  }
}

TYPED_TEST(LuInHalves, TellsTheFirstColumnWithoutPivotAndGoesOn) {
  using T = TypeParam;
  const int m = 60;
  const int n = 20;
  for (const Real<T> filling : {Real<T>(0), std::numeric_limits<Real<T>>::quiet_NaN()}) {
    for (const int first : {3, 17}) {
      SCOPED_TRACE(testing::Message() << filling << " from column " << first);
      TestMatrix<T> a = RandomMatrix<T>(m, n, m);
      // The last column is bad as well, so the result shows whether the first one is told: with
      // first = 3 and zeros it must be 4, not 20.
      for (const int bad : {first, n - 1}) std::fill_n(&a(0, bad), m, T(filling));
      for (const int members : {1, 2, 5}) {
        Factored<T> team(a);
        const int expected = filling == 0 ? first + 1 : 0;  // NaN is a pivot
        EXPECT_EQ(OnMembers(members, team.Panel()), expected) << members << " members";
        // A column without a usable candidate keeps its diagonal row, so no interchange takes
        // place.
        EXPECT_EQ(team.ipiv[first], first + 1);
        // A residual of NaN would say nothing.
        if (filling != 0) continue;
        EXPECT_LE(Residual(a, team), 10 + n);
      }
    }
  }
}

/// No element of such columns is as large as another one.
TYPED_TEST(LuInHalves, LooksForNoPivotBehindColumnsOfNaN) {
  using T = TypeParam;
  constexpr int kRows = 61, kColumns = 3;
  for (const int members : {1, 2}) {
    const T nan = std::numeric_limits<Real<T>>::quiet_NaN();
    // There is no padding, as the leading dimension equals the rows. A search that found no
    // largest element and returned an index out of range would lead out of this array.
    std::vector<T, GuardedAllocator<T>> a(kRows * kColumns, nan);
    std::vector<int> ipiv(kColumns);
    EXPECT_EQ(OnMembers<T>(members, {kRows, kColumns, a.data(), kRows, ipiv.data()}), 0);
    EXPECT_EQ(ipiv, (std::vector{1, 2, 3}));
  }
}

TYPED_TEST(LuInHalves, DividesByPivotsWithoutAReciprocal) {
  using T = TypeParam;
  // For float this is 2^-143, whose reciprocal 2^143 is beyond the largest float. Multiplying by
  // the reciprocal would give infinity where the quotient is exactly 0.25.
  const Real<T> tiny = std::numeric_limits<Real<T>>::denorm_min() * 64;
  for (const int m : {12, 70}) {
    TestMatrix<T> a(m, 2, m);
    // The largest element of column 0 is in row m - 2, which is pivot m - 1 when counted from 1.
    for (int i = 0; i < m; ++i) a(i, 0) = i == m - 2 ? tiny : tiny / 4;
    // Row 7 isn't touched by the first interchange and holds the one nonzero element of column 1,
    // hence the second pivot 8.
    a(7, 1) = 1;
    for (const int members : {1, 3}) {
      Factored<T> team(a);
      EXPECT_EQ(OnMembers(members, team.Panel()), 0);
      EXPECT_EQ(team.ipiv, (std::vector{m - 1, 8}));
      for (int i = 1; i < m; ++i) EXPECT_EQ(team.factors(i, 0), T(0.25)) << i;
    }
  }
}

TYPED_TEST(LuInHalves, ReachesColumnsBeyondTheRangeOfInt) {
  using T = TypeParam;
  const int m = 40;
  const int n = 24;
  const FarMatrix<T> far(n);
  const TestMatrix<T> a = RandomMatrix<T>(m, n, m);
  Factored<T> near(a);
  near.info = Alone(near.Panel());
  // The same numbers go into the far matrix and back, so the far result can be compared with that
  // of an ordinary matrix of the same shape.
  for (int j = 0; j < n; ++j) std::copy_n(&a(0, j), m, &far(0, j));
  Factored<T> result(a);
  result.info = Alone(LuPanel<T>{m, n, far.Data(), far.ld, result.ipiv.data()});
  for (int j = 0; j < n; ++j) std::copy_n(&far(0, j), m, &result.factors(0, j));
  ExpectSame(near, result);
}

TEST(LuStrip, ReachesTheLastOfAllRowsThatIntCounts) {
  constexpr int kLast = std::numeric_limits<int>::max();
  const FarMatrix<float> far(2);  // of which one column is as long as can be
  float* const a = far.Data();
  // The last row holds 4 and the 99 rows before it hold 1, so the pivot lies at the very end of
  // the column.
  for (int i = 1; i <= 100; ++i) a[kLast - i] = i == 1 ? 4 : 1;
  int pivot = 0;
  const auto shares = AllocateLuShares<float>(2);
  const LuStrip<float> strip({kLast, 1, a, kLast, &pivot}, {0, 1}, 2, shares.get());
  // Both members finish step 0 before either begins step 1, because the second step needs the
  // pivot found among the rows of both.
  for (const int step : {0, 1}) {  // nobody has the rows between
    strip.Do(step, 0, {0, 16});
    strip.Do(step, 1, {kLast - 100, kLast});
  }
  // The pivot counts from 1, so it equals the largest int, and adding 1 to it would overflow.
  EXPECT_EQ(pivot, kLast);
  EXPECT_EQ(a[0], 4);
  // The interchange brought the former first element, a zero, down here. The 1 above it was
  // divided by 4.
  EXPECT_EQ(a[kLast - 1], 0);
  EXPECT_EQ(a[kLast - 2], 0.25);
}

// ---- in a region of its own ------------------------------------------------------------------

/// So many rows that 100 columns are worth a team.
template <class T>
constexpr int kManyRows = 16000 / sizeof(T);

template <class T>
Factored<T> ByTeam(const TestMatrix<T>& a, int members) {
  Factored<T> result(a);
  result.info = FactorByTeam(result.Panel(), members);
  return result;
}

TYPED_TEST(LuInHalves, TakesEveryShapeWithAnyTeam) {
  using T = TypeParam;
  for (const auto& [m, n] :
       {std::pair{kManyRows<T>, 100}, {kManyRows<T>, 450}, {1000, 1}, {50, 50}, {20, 30}}) {
    const TestMatrix<T> a = RandomMatrix<T>(m, n, m + 1);
    const Factored<T> expected = ByReference(a);
    for (const int members : {1, 4, 8}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << members << " members");
      ExpectSame(expected, ByTeam(a, members));
    }
  }
  // A message would mean that some call had given up its team and taken another way, which equal
  // factors alone wouldn't reveal.
  EXPECT_TRUE(probes::TakeMessages().empty());
}

TYPED_TEST(LuInHalves, FinishesWhenTheRegionGetsFewerThreads) {
  using T = TypeParam;
  const TestMatrix<T> a = RandomMatrix<T>(kManyRows<T>, 100, kManyRows<T>);
  std::vector<Factored<T>> results(2, Factored<T>(a));
#pragma omp parallel for num_threads(2)
  // Each call asks for 8 threads inside a region that is already parallel, where OpenMP may grant
  // fewer, even one. The work must not count on the number asked for.
  for (int i = 0; i < 2; ++i) results[i] = ByTeam(a, 8);
  for (const Factored<T>& result : results) ExpectSame(ByReference(a), result);
}

TYPED_TEST(LuInHalves, WorksAloneWithoutMemory) {
  using T = TypeParam;
  const TestMatrix<T> a = RandomMatrix<T>(kManyRows<T>, 100, kManyRows<T>);
  const probes::Threads scope(4);
  Factored<T> result(a);
  probes::TakeMessages();
  // Armed after the matrices are built and ended before the reference runs, so the failure meets
  // the tested call.
  probes::FailAllocation(1);
  Getrf2TeamEntry(&a.rows, &a.columns, result.factors.data.data(), &a.ld, result.ipiv.data(),
                  &result.info);
  probes::StopFailing();
  ExpectSame(ByReference(a), result);
  EXPECT_EQ(probes::TakeMessages(),
            std::vector<std::string>{"GETRF2_TEAM_THREAD: memory allocation error for work arrays, "
                                     "getrf netlib will be used"});
}

}  // namespace
}  // namespace qlapack
