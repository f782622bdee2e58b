/*
 * Checks the direct reduction of Hermitian matrices to tridiagonal form. Reduce goes through the
 * public entry, ReduceBy hands a given plan to the inner function, and ReduceByReference calls the
 * reference routine; each returns a Result that holds the overwritten matrix and T. ExpectSame
 * compares two results element by element, while Residual builds Q from the reflectors and
 * measures how well Q and T fit the input. The other tests use these to check thread use, scaling,
 * graded matrices, repeatability, short memory, workspace lengths and error reports.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>
#include <vector>

#include "frame/reference.h"
#include "lapack/reduction/sytrd.h"
#include "qlapack.h"
#include "support/blas.h"
#include "support/eigenpairs.h"
#include "support/graded_spectrum.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class Reduction : public testing::Test {};
TYPED_TEST_SUITE(Reduction, Precisions);

constexpr Triangle kTriangles[] = {Triangle::Upper, Triangle::Lower};

template <class T>
constexpr auto kSytrd = PerPrecision<T>(ssytrd_, dsytrd_, chetrd_, zhetrd_);

/// A Hermitian matrix of which one triangle is stored.
template <class T>
TestMatrix<T> RandomHermitian(Triangle triangle, int n) {
  // The qualified name reaches the helper for full matrices, which this function of the same name
  // hides inside the unnamed namespace.
  return Stored(triangle, qlapack::RandomHermitian<T>(n));
}

/// All that a call returns.
template <class T>
struct Result {
  // The matrix must have at least one column, since e and tau have one element less than d.
  explicit Result(const TestMatrix<T>& matrix)
      : a(matrix), d(matrix.columns), e(matrix.columns - 1), tau(matrix.columns - 1) {}

  TestMatrix<T> a;
  std::vector<Real<T>> d, e;
  std::vector<T> tau;
  T work = 0;
  int info = 99;
};

template <class T>
Result<T> Reduce(Triangle triangle, const TestMatrix<T>& a) {
  Result<T> result(a);
  // One element is the least workspace that is accepted. It also receives the length that the
  // routine would like, which is why it is kept in the result.
  const int lwork = 1;
  kSytrd<T>(fortran::Letter(triangle), &a.columns, result.a.data.data(), &a.ld, result.d.data(),
            result.e.data(), result.tau.data(), &result.work, &lwork, &result.info);
  return result;
}

template <class T>
Result<T> ReduceByReference(Triangle triangle, const TestMatrix<T>& a) {
  Result<T> result(a);
  const int lwork = 1;
  fortran::sytrd_netlib<T>(fortran::Letter(triangle), &a.columns, result.a.data.data(), &a.ld,
                           result.d.data(), result.e.data(), result.tau.data(), &result.work,
                           &lwork, &result.info, 1);
  return result;
}

template <class T>
Result<T> ReduceBy(Triangle triangle, const TestMatrix<T>& a, const SytrdPlan& plan) {
  Result<T> result(a);
  const bool done = ReduceToTridiagonal(triangle, a.columns, result.a.data.data(), a.ld,
                                        result.d.data(), result.e.data(), result.tau.data(), plan);
  // The inner function has no INFO. A reduction that wasn't done gets 99, so that each check for 0
  // fails.
  result.info = done ? 0 : 99;
  return result;
}

/// The reduction of a matrix magnifies its rounding errors the more, the larger it is.
template <class T>
void ExpectSame(const Result<T>& result, const Result<T>& expected) {
  constexpr double kMagnified = 20000;
  EXPECT_EQ(result.info, 0);
  EXPECT_LE(Difference(result.d, expected.d), kMagnified);
  EXPECT_LE(Difference(result.e, expected.e), kMagnified);
  // The factors and the reflectors in A must agree too, not only T, so both routines have to
  // choose the same signs and storage.
  EXPECT_LE(Difference(result.tau, expected.tau), kMagnified);
  EXPECT_LE(Difference(result.a.data, expected.a.data), kMagnified);
}

/// How good the Q and T are that a reduction of A gave.
template <class T>
double Residual(Triangle triangle, TestMatrix<T> a, const Result<T>& result) {
  const int n = a.columns;
  // Q is built in place from the reflectors, in a copy, so the result can still be compared
  // afterwards.
  TestMatrix<T> q = result.a;
  std::vector<T> work(n);
  int info = 0;
#pragma omp critical(reference)
  // Only one thread at a time may enter the reference routine here, because Residual is also
  // called from within parallel regions.
  fortran::orgtr<T>(fortran::Letter(triangle), &n, q.data.data(), &q.ld, result.tau.data(),
                    work.data(), &n, &info, 1);
  EXPECT_EQ(info, 0);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      // Fills in the triangle that isn't stored: for Upper, element (2, 0) becomes the conjugate
      // of (0, 2). This is why a is taken by value.
      if (triangle == Triangle::Upper ? i > j : i < j) a(i, j) = Conj(a(j, i));
    }
  }
  return ReductionResidual(a, q, result.d, result.e);
}

TYPED_TEST(Reduction, GivesTheReferenceResult) {
  // An order above each n used here. The other plans have 0 in its place, or 20, which lies
  // between the orders 9 and 34, so matrices on both sides of this limit are tested.
  constexpr int kAlone = 1000;
  for (const Triangle triangle : kTriangles) {
    for (const int n : {1, 2, 3, 9, 34, 51}) {
      const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(triangle, n);
      const Result<TypeParam> expected = ReduceByReference(triangle, a);
      for (const SytrdPlan& plan : {SytrdPlan{1, 8, 16, kAlone, 0},
                                    {1, 8, 16, 0, 0},
                                    {3, 8, 16, 0, 0},
                                    {4, 16, 32, 20, 100}}) {
        SCOPED_TRACE(testing::Message()
                     << char(triangle) << ", n = " << n << ", " << plan.threads << " threads");
        ExpectSame(ReduceBy(triangle, a, plan), expected);
      }
    }
  }
}

TYPED_TEST(Reduction, IsSimilarToTheMatrixWithAnyNumberOfThreads) {
  for (const Triangle triangle : kTriangles) {
    for (const int n : {21, 201}) {
      const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(triangle, n);
      for (const int threads : {1, 2, 4}) {
        SCOPED_TRACE(testing::Message() << char(triangle) << ", n = " << n << ", " << threads);
        const probes::Threads scope(threads);
        const Result<TypeParam> result = Reduce(triangle, a);
        EXPECT_EQ(result.info, 0);
        EXPECT_LE(Residual(triangle, a, result), 20);
      }
    }
  }
}

TYPED_TEST(Reduction, OpensNoRegionForSmallMatrices) {
  const probes::Threads scope(8);
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(Triangle::Lower, 300);
  // Taking the count also resets it, so regions opened before the call don't matter.
  probes::TakeRegions();
  EXPECT_EQ(Reduce(Triangle::Lower, a).info, 0);
  EXPECT_EQ(probes::TakeRegions(), 0);
}

TYPED_TEST(Reduction, TakesThreadsForSmallerMatricesIfAllAreAskedFor) {
  using T = TypeParam;
  const probes::Threads scope(8, ThreadPolicyAll);
  const int largestAlone = PerPrecision<T>(200, 200, 200, 100);
  for (const int n : {largestAlone, largestAlone + 1}) {
    const TestMatrix<T> a = RandomHermitian<T>(Triangle::Lower, n);
    probes::TakeRegions();
    const Result<T> result = Reduce(Triangle::Lower, a);
    // The difference is 0 for the largest order that stays on one thread and 1 for the next, which
    // has to open exactly one region.
    EXPECT_EQ(probes::TakeRegions(), n - largestAlone);
    EXPECT_LE(Residual(Triangle::Lower, a, result), 20);
  }
}

/// Numbers may be so large or so small that their squares aren't. A program may stop at the first
/// overflow.
TYPED_TEST(Reduction, ScalesWithTheMatrixWithoutOverflow) {
  using T = TypeParam;
  using R = Real<T>;
  const TestMatrix<T> a = RandomHermitian<T>(Triangle::Upper, 40);
  for (const SytrdPlan& plan : {SytrdPlan{1, 8, 16, 40, 0}, {2, 8, 16, 10, 0}}) {
    const Result<T> expected = ReduceBy(Triangle::Upper, a, plan);
    for (const int exponent : {-1, 1}) {
      // The scale is 2^896 or 2^-896 for doubles and 2^112 or 2^-112 for singles. Being a power of
      // two it changes no digits, so the results below must be equal and not just close: the
      // factors don't depend on the scale, and the diagonal grows with it.
      const R scale = std::ldexp(R(1), exponent * std::numeric_limits<R>::max_exponent * 7 / 8);
      TestMatrix<T> scaled = a;
      for (T& x : scaled.data) x *= scale;
      // The flag stays set once raised, so an earlier overflow would be blamed on this call.
      std::feclearexcept(FE_OVERFLOW);
      const Result<T> result = ReduceBy(Triangle::Upper, scaled, plan);
      EXPECT_FALSE(std::fetestexcept(FE_OVERFLOW));
      EXPECT_EQ(result.tau, expected.tau);
      for (std::size_t i = 0; i < result.d.size(); ++i) {
        EXPECT_EQ(result.d[i], expected.d[i] * scale);
      }
    }
  }
}

/// The largest rows are at both ends, so large and small elements meet in each step. That costs the
/// reference 1e9 units, and a matrix that doesn't stay Hermitian 1e14: singles have too few
/// digits.
TYPED_TEST(Reduction, KeepsTheSmallEigenvaluesOfGradedMatrices) {
  using T = TypeParam;
  if (std::is_same_v<Real<T>, float>) return;
  const int n = 56;
  std::vector<int> grades(n);
  // The exponents fall from 0 at both ends to -27 in the two middle rows.
  for (int i = 0; i < n; ++i) grades[i] = -std::min(i, n - 1 - i);
  for (const Triangle triangle : kTriangles) {
    const TestMatrix<T> a = Stored(triangle, GradedDefinite<T>(grades));
    for (const SytrdPlan& plan : {SytrdPlan{1, 8, 16, n, 0}, {1, 8, 16, 32, 0}, {3, 8, 16, 0, 0}}) {
      const Result<T> x = ReduceBy(triangle, a, plan);
      EXPECT_LE(ErrorOfDeterminant(x.d, x.e, grades), 1e12)
          << char(triangle) << ", " << plan.orderAlone << " columns alone";
    }
  }
}

/// The elements go over five eighths of the range of the type.
TYPED_TEST(Reduction, KeepsSmallElementsBesideHugeOnes) {
  using T = TypeParam;
  const int most = std::numeric_limits<Real<T>>::max_exponent * 5 / 16;
  for (const Triangle triangle : kTriangles) {
    for (const int n : {2, 20}) {
      // The large end lies where the reduction starts: at the first column for a lower triangle
      // and at the last for an upper one.
      const int first = triangle == Triangle::Lower ? most : -most;
      const std::vector<int> grades = Grades(n, first, -first);
      for (const SytrdPlan& plan : {SytrdPlan{1, 8, 16, n, 0}, {3, 8, 16, 0, 0}}) {
        const Result<T> x = ReduceBy(triangle, Stored(triangle, GradedDefinite<T>(grades)), plan);
        EXPECT_LE(ErrorOfDeterminant(x.d, x.e, grades), 200000)
            << char(triangle) << ", n = " << n << ", " << plan.threads << " threads";
      }
    }
  }
}

TYPED_TEST(Reduction, GivesTheSameBitsWhoeverDoesTheWork) {
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(Triangle::Lower, 150);
  const SytrdPlan plan = {3, 16, 16, 40, 0};
  const Result<TypeParam> first = ReduceBy(Triangle::Lower, a, plan);
  EXPECT_LE(Residual(Triangle::Lower, a, first), 20);
  for (int run = 0; run < 5; ++run) {
    const Result<TypeParam> again = ReduceBy(Triangle::Lower, a, plan);
    // The results must be equal to the last bit, so the order in which sums are added up may not
    // depend on which thread comes first.
    EXPECT_EQ(again.d, first.d);
    EXPECT_TRUE(HasSameBits(again.a, first.a));
  }
}

TYPED_TEST(Reduction, WorksInsideParallelRegions) {
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(Triangle::Upper, 610);
  const probes::Threads scope(4);
  InsideParallelRegions([&] {
    const Result<TypeParam> result = Reduce(Triangle::Upper, a);
    EXPECT_EQ(result.info, 0);
    EXPECT_LE(Residual(Triangle::Upper, a, result), 20);
  });
}

TYPED_TEST(Reduction, WorksWhenMemoryIsShort) {
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(Triangle::Upper, 160);
  // The entry point has to finish the reduction whichever allocation fails.
  WithEachAllocationFailing([&] {
    const Result<TypeParam> result = Reduce(Triangle::Upper, a);
    EXPECT_EQ(result.info, 0);
    EXPECT_LE(Residual(Triangle::Upper, a, result), 20);
  });
  WithEachAllocationFailing([&] {
    const Result<TypeParam> result = ReduceBy(Triangle::Upper, a, {3, 16, 16, 40, 0});
    if (result.info == 0) {
      EXPECT_LE(Residual(Triangle::Upper, a, result), 20);
    } else {
      // A plan that can't be carried out must be given up before A changes, so that the caller can
      // still reduce the same matrix in another way.
      EXPECT_TRUE(HasSameBits(result.a, a));
    }
  });
}

TEST(SytrdWorkspace, TellsTheWorkspaceAndNeedsNone) {
  struct Case {
    int n, threads;
    std::int64_t single, real, complexSingle, complexDouble;
  };
  constexpr Case kCases[] = {
      {20, 8, 640, 640, 640, 640},  // as the reference routine
      {50, 8, 1600, 512, 768, 896},
      {1000, 24, 48576, 48256, 72320, 60000},
  };
  for (const auto& [n, threads, single, real, complexSingle, complexDouble] : kCases) {
    const probes::Threads scope(threads);
    // The second argument only carries the element type. The capture makes a plain variable of n,
    // since a structured binding can't be captured by name in C++17.
    const auto ask = [n = n](auto sytrd, auto element) {
      using T = decltype(element);
      const int query = -1;
      T work = 0;
      int info = 99;
      // A query reads no arrays, so null is allowed for all of them, and n serves as the leading
      // dimension too.
      sytrd("u", &n, nullptr, &n, nullptr, nullptr, nullptr, &work, &query, &info);
      EXPECT_EQ(info, 0);
      return std::real(work);
    };
    EXPECT_EQ(ask(ssytrd_, 0.f), single);
    EXPECT_EQ(ask(dsytrd_, 0.), real);
    EXPECT_EQ(ask(chetrd_, std::complex<float>()), complexSingle);
    EXPECT_EQ(ask(zhetrd_, std::complex<double>()), complexDouble);
  }
  const probes::Threads scope(2);
  // A real reduction with one element of workspace must work and still report the length it would
  // like.
  EXPECT_EQ(Reduce(Triangle::Lower, RandomHermitian<double>(Triangle::Lower, 210)).work, 5600);
}

TYPED_TEST(Reduction, ReportsBadArguments) {
  using T = TypeParam;
  const char* const name = kIsComplex<T> ? "HETRD" : "SYTRD";
  T a[4] = {}, tau[1], work[1];
  Real<T> d[2], e[1];
  // The arguments that vary are those that the entry point checks; the arrays stay tiny because a
  // rejected call has no use for them.
  const auto expect = [&](int badArgument, bool isNull, const char* uplo, int n, T* matrix, int lda,
                          int lwork) {
    ExpectReport<T>(name, badArgument, isNull, [&](int* info) {
      kSytrd<T>(uplo, &n, matrix, &lda, d, e, tau, work, &lwork, info);
    });
  };
  // Several arguments are bad at once in the first calls, and the one with the lowest number must
  // be reported.
  expect(1, false, "X", -1, a, 0, 0);
  expect(2, false, "U", -1, a, 0, 0);
  expect(4, false, "L", 2, a, 1, 0);
  expect(9, false, "L", 2, a, 2, 0);
  // All else is valid here, so the report has to be about the null matrix, argument 3.
  expect(3, true, "L", 2, nullptr, 2, 1);
}

}  // namespace
}  // namespace qlapack
