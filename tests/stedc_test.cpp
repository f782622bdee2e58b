// Tridiagonal eigenproblems: divide and conquer, and bisection for values alone.

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>

#include "lapack/eigen/stedc.h"
#include "lapack/eigen/syev_values.h"
#include "support/blas.h"
#include "support/eigenpairs.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class R>
class DivideAndConquer : public testing::Test {};
using RealPrecisions = testing::Types<float, double>;
TYPED_TEST_SUITE(DivideAndConquer, RealPrecisions);

template <class R>
struct Tridiagonal {
  std::vector<R> d;
  std::vector<R> e;
  int Order() const { return d.size(); }
};

/// Entries by their row: d(i), and e(i) beside it.
template <class R>
Tridiagonal<R> MakeTridiagonal(int n, const std::function<R(int)>& d,
                               const std::function<R(int)>& e) {
  // The matrix has just n - 1 entries beside its diagonal, but e gets n: the last one, e[n - 1],
  // is no part of the matrix that Check builds.
  Tridiagonal<R> t = {std::vector<R>(n), std::vector<R>(n)};
  for (int i = 0; i < n; ++i) {
    t.d[i] = d(i);
    t.e[i] = e(i);
  }
  return t;
}

// The functions that capture n and the random numbers by reference are all called before this
// returns, so the map holds plain numbers and may outlive them.
template <class R>
std::map<std::string, Tridiagonal<R>> Examples(int n) {
  const TestMatrix<R> random = RandomMatrix<R>(n, 2, n);
  const auto randomD = [&](int i) { return random(i, 0); };
  const auto randomE = [&](int i) { return random(i, 1); };
  const auto constant = [](R x) { return [x](int) { return x; }; };
  const auto make = MakeTridiagonal<R>;
  // The many equal values come from copies of one block of 21 rows, whose diagonal falls from 10
  // to 0 and rises to 10 again, joined by entries of just 1e-6. The graded matrix falls from 1 to
  // nearly 1e-20 if n is large.
  return {
      {"random", make(n, randomD, randomE)},
      {"nothing deflates", make(n, constant(2), constant(-1))},
      {"pairs of close values", make(
                                    n, [n](int i) { return std::abs(i - n / 2); }, constant(1))},
      {"many equal values", make(
                                n, [](int i) { return std::abs(i % 21 - 10); },
                                [](int i) { return i % 21 == 20 ? R(1e-6) : R(1); })},
      {"graded", make(
                     n, [n](int i) { return std::pow(R(10), R(-20) * i / n); },
                     [n](int i) { return std::pow(R(10), R(-20) * (i + 1) / n) / 3; })},
      {"blocks of all sizes", make(n, randomD,
                                   [&](int i) {
                                     // Zeros stand at 0, 1, 3, 6, 10 and so on, which cuts the
                                     // matrix into blocks of 1, 1, 2, 3, 4 rows and more. For i =
                                     // 6 the root is 3 and 3 * 4 / 2 = 6, so the entry is 0; for i
                                     // = 5 the root is 3 too, and the entry stays random.
                                     const int root = std::sqrt(2 * i);
                                     return root * (root + 1) / 2 == i ? 0 : randomE(i);
                                   })},
      {"diagonal", make(n, randomD, constant(0))},
      {"zero", make(n, constant(0), constant(0))},
      {"tiny", make(
                   n, [&](int i) { return randomD(i) * R(1e-30); },
                   [&](int i) { return randomE(i) * R(1e-30); })},
  };
}

template <class R>
struct Solution {
  std::vector<R> values;
  TestMatrix<R> vectors;
  // No test expects 99, so it shows if Stedc leaves info unset.
  int info = 99;
};

// Stedc works in place, so it gets copies, and t and z can be used again by the caller: d turns
// into the values and z into the vectors. The workspace has exactly the sizes that SizesForStedc
// names, and Stedc must report the same ones in the first elements.
template <class R>
Solution<R> Solve(const char* compz, const Tridiagonal<R>& t, const TestMatrix<R>& z) {
  const int n = t.Order();
  const StedcSizes sizes = SizesForStedc(compz, n);
  const int lwork = sizes.work, liwork = sizes.iwork;
  std::vector<R> work(lwork), e = t.e;
  std::vector<int> iwork(liwork);
  Solution<R> x = {t.d, z};
  Stedc(compz, &n, x.values.data(), e.data(), x.vectors.data.data(), &x.vectors.ld, work.data(),
        &lwork, iwork.data(), &liwork, &x.info);
  EXPECT_EQ(work[0], lwork);
  EXPECT_EQ(iwork[0], liwork);
  return x;
}

// Asks for the vectors of t itself, so what Z holds before must not matter. Its leading dimension
// is larger than n, as callers may choose it.
template <class R>
Solution<R> Solve(const Tridiagonal<R>& t) {
  return Solve("I", t, TestMatrix<R>(t.Order(), t.Order(), t.Order() + 3, 7));
}

// Judges a solution in two ways: the pairs against the full matrix written out from d and e, and
// the values against those of the reference Sterf.
template <class R>
void Check(const Tridiagonal<R>& t) {
  const int n = t.Order();
  const Solution<R> x = Solve(t);
  EXPECT_EQ(x.info, 0);

  TestMatrix<R> a(n, n, n);
  for (int i = 0; i < n; ++i) {
    a(i, i) = t.d[i];
    if (i > 0) a(i, i - 1) = a(i - 1, i) = t.e[i - 1];
  }
  ExpectEigenpairs(a, x.values, x.vectors);

  // Sterf overwrites its input, so it gets a copy. Only one thread at a time may enter the
  // reference, as Check also runs inside parallel regions.
  Tridiagonal<R> expected = t;
#pragma omp critical(reference)
  EXPECT_EQ(lapack::Sterf(n, expected.d.data(), expected.e.data()), 0);
  EXPECT_LE(Difference(x.values, expected.d), 100);
}

TYPED_TEST(DivideAndConquer, SolvesMatricesOfAllKinds) {
  // The workspace grows by another rule from 26 on, so the sizes lie on both sides of that limit.
  for (const int n : {1, 2, 25, 26, 51, 100, 333}) {
    for (const auto& [name, matrix] : Examples<TypeParam>(n)) {
      SCOPED_TRACE(testing::Message() << name << ", n = " << n);
      const probes::Threads scope(n < 100 ? 2 : 4);
      Check(matrix);
    }
  }
}

TYPED_TEST(DivideAndConquer, MultipliesTheVectorsIntoZOrLeavesItAlone) {
  using R = TypeParam;
  const probes::Threads scope(4);
  for (const int n : {2, 25, 26, 210}) {
    std::map<std::string, Tridiagonal<R>> examples = Examples<R>(n);
    // For n = 210 this zero parts rows 0 to 70 from rows 71 to 209.
    examples.at("random").e[n / 3] = 0;  // two large blocks
    for (const char* const name : {"random", "nothing deflates", "blocks of all sizes", "zero"}) {
      SCOPED_TRACE(testing::Message() << name << ", n = " << n);
      const Tridiagonal<R>& t = examples.at(name);
      const Solution<R> expected = Solve(t);
      const TestMatrix<R> z = RandomMatrix<R>(n, n, n + 2);
      // A copy of z, since Gemm leaves the two rows below each column alone: the comparison of all
      // data then also shows whether Stedc wrote there.
      TestMatrix<R> product = z;
      blas::Gemm(Op::None, Op::None, n, n, n, R(1), z.data.data(), z.ld,
                 expected.vectors.data.data(), expected.vectors.ld, R(0), product.data.data(),
                 z.ld);

      const Solution<R> x = Solve("V", t, z);
      EXPECT_EQ(x.info, 0);
      EXPECT_EQ(x.values, expected.values);
      EXPECT_LE(Difference(x.vectors.data, product.data), 50);

      // Without vectors the values may differ by rounding, but Z must keep every bit.
      const Solution<R> y = Solve("N", t, z);
      EXPECT_EQ(y.info, 0);
      EXPECT_LE(Difference(y.values, expected.values), 100);
      EXPECT_TRUE(HasSameBits(y.vectors, z));
    }
  }
}

TYPED_TEST(DivideAndConquer, AgreesWithBisection) {
  for (const auto& [name, t] : Examples<TypeParam>(300)) {
    if (name == "tiny") continue;  // the drivers scale such a matrix first
    SCOPED_TRACE(name);
    const Solution<TypeParam> x = Solve(t);
    for (const int threads : {1, 4}) {
      const probes::Threads scope(threads);
      // FindEigenvalues puts the values in the place of d, so each number of threads starts from a
      // fresh copy.
      Tridiagonal<TypeParam> copy = t;
      EXPECT_EQ(FindEigenvalues(t.Order(), copy.d.data(), copy.e.data()), 0);
      EXPECT_TRUE(std::is_sorted(copy.d.begin(), copy.d.end()));
      EXPECT_LE(Difference(x.values, copy.d), threads == 1 ? 100 : 20);
    }
  }
}

TYPED_TEST(DivideAndConquer, GivesTheSameBitsWithAnyThreads) {
  for (const char* const name : {"random", "many equal values", "nothing deflates"}) {
    const Tridiagonal<TypeParam> t = Examples<TypeParam>(400).at(name);
    std::optional<Solution<TypeParam>> first;
    // The run with 2 threads is the measure for the others. 8 comes twice, as two runs with equal
    // numbers may still share out the work differently.
    for (const int threads : {2, 3, 8, 8, 24}) {
      const probes::Threads scope(threads);
      const Solution<TypeParam> x = Solve(t);
      if (!first) first = x;
      EXPECT_EQ(x.values, first->values) << name << ", " << threads << " threads";
      EXPECT_TRUE(HasSameBits(x.vectors, first->vectors)) << name << ", " << threads << " threads";
    }
  }
}

TYPED_TEST(DivideAndConquer, WorksInsideParallelRegionsAndWhenMemoryIsShort) {
  const Tridiagonal<TypeParam> t = Examples<TypeParam>(200).at("random");
  const probes::Threads scope(4);
  InsideParallelRegions([&] { Check(t); });
  // Check expects an info of 0 and a full solution here too, so a failed allocation must not end
  // in an error.
  WithEachAllocationFailing([&] { Check(t); });
}

TYPED_TEST(DivideAndConquer, KeepsNaNToItsRowAndReportsTheBlockWithAnInfiniteEntry) {
  using R = TypeParam;
  const int n = 80;
  const probes::Threads scope(4);
  Tridiagonal<R> t = Examples<R>(n).at("nothing deflates");
  t.d[40] = std::numeric_limits<R>::quiet_NaN();
  const Solution<R> x = Solve(t);
  EXPECT_EQ(x.info, 0);
  // The NaN has to come last; it has no order, so the check stops before it.
  EXPECT_TRUE(std::is_sorted(x.values.begin(), x.values.end() - 1));
  EXPECT_TRUE(std::isnan(x.values.back()));

  t.e[10] = std::numeric_limits<R>::infinity();
  // The code holds the first and last row of the block, counted from 1, as first * (n + 1) + last.
  // Rows 1 to 40 give 81 + 40 = 121; the NaN stands in row 41, outside the block.
  EXPECT_EQ(Solve(t).info, 1 * (n + 1) + 40);
  EXPECT_EQ(Solve("V", t, RandomMatrix<R>(n, n, n)).info, 1 * (n + 1) + 40);
}

TYPED_TEST(DivideAndConquer, TellsItsWorkspace) {
  struct Answer {
    const char* compz;
    int n, work, iwork;
  };
  // For 26 rows, "I" takes 1 + 4 * 26 + 26 * 26 = 781 numbers and 3 + 5 * 26 = 133 integers.
  for (const Answer& expected :
       {Answer{"I", 1, 1, 1}, Answer{"I", 25, 48, 1}, Answer{"i", 26, 781, 133},
        Answer{"V", 26, 3043, 812}, Answer{"N", 26, 1, 1}}) {
    // An lwork of -1 alone makes the call a query, even with a liwork of 0. The arrays are null,
    // so it must not touch them.
    const int query = -1, unused = 0;
    int info = 99, iwork = 0;
    TypeParam work = 0;
    Stedc<TypeParam>(expected.compz, &expected.n, nullptr, nullptr, nullptr, &expected.n, &work,
                     &query, &iwork, &unused, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work, expected.work);
    EXPECT_EQ(iwork, expected.iwork);
  }
}

TYPED_TEST(DivideAndConquer, ReportsBadArguments) {
  struct Call {
    // The position in the argument list of Stedc, counted from 1: ldz is 6, lwork 8 and liwork 10.
    int badArgument;
    const char* compz;
    int n, ldz, lwork, liwork;
  };
  // The first call has several bad arguments, of which the first must be reported. The last two
  // are each one short of the 781 and 133 that 26 rows need.
  for (const Call& call :
       {Call{1, "X", -1, 0, 0, 0}, Call{2, "I", -1, 1, 9, 9}, Call{6, "I", 2, 1, 9, 9},
        Call{8, "I", 26, 26, 780, 133}, Call{10, "I", 26, 26, 781, 132}}) {
    std::vector<TypeParam> array(1000);
    std::vector<int> iwork(200);
    ExpectReport<TypeParam>("STEDC", call.badArgument, false, [&](int* info) {
      Stedc(call.compz, &call.n, array.data(), array.data(), array.data(), &call.ldz, array.data(),
            &call.lwork, iwork.data(), &call.liwork, info);
    });
  }
}

}  // namespace
}  // namespace qlapack
