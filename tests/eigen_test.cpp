// Eigenvalues and eigenvectors of symmetric and Hermitian matrices: ?SYEV, ?SYEVD and their complex
// forms, called by their exported names.

#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <optional>
#include <string>
#include <utility>

#include "frame/lapack.h"
#include "frame/reference.h"
#include "lapack/eigen/syev.h"
#include "lapack/eigen/syevd.h"
#include "qlapack.h"
#include "support/eigenpairs.h"
#include "support/graded_spectrum.h"
#include "support/hard_matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class EigenDrivers : public testing::Test {};
TYPED_TEST_SUITE(EigenDrivers, Precisions);

/// The arguments of both drivers. Each takes those that it has; NULL stands for any of them.
template <class T>
struct Call {
  const char* jobz = "V";
  const char* uplo = "L";
  const int* n;
  T* a;
  const int* lda;
  Real<T>* w;
  T* work;
  const int* lwork;
  Real<T>* rwork;
  const int* lrwork;
  int* iwork;
  const int* liwork;
};

template <class T>
constexpr auto kSyev = PerPrecision<T>(&ssyev_, &dsyev_, &cheev_, &zheev_);
template <class T>
constexpr auto kSyevd = PerPrecision<T>(&ssyevd_, &dsyevd_, &cheevd_, &zheevd_);

template <class T>
void Syev(const Call<T>& x, int* info) {
  if constexpr (kIsComplex<T>) {
    kSyev<T>(x.jobz, x.uplo, x.n, x.a, x.lda, x.w, x.work, x.lwork, x.rwork, info);
  } else {
    kSyev<T>(x.jobz, x.uplo, x.n, x.a, x.lda, x.w, x.work, x.lwork, info);
  }
}

template <class T>
void Syevd(const Call<T>& x, int* info) {
  if constexpr (kIsComplex<T>) {
    kSyevd<T>(x.jobz, x.uplo, x.n, x.a, x.lda, x.w, x.work, x.lwork, x.rwork, x.lrwork, x.iwork,
              x.liwork, info);
  } else {
    kSyevd<T>(x.jobz, x.uplo, x.n, x.a, x.lda, x.w, x.work, x.lwork, x.iwork, x.liwork, info);
  }
}

template <class T>
using Driver = void (*)(const Call<T>&, int*);

/// The lengths of the work arrays that a driver asks for.
struct Lengths {
  int work, rwork, iwork;
};

template <class T>
Lengths Query(Driver<T> driver, const char* jobz, int n) {
  const int lda = std::max(1, n), query = -1;
  T work = 0;
  Real<T> rwork = 0;
  int iwork = 0, info = 99;
  driver({jobz, "L", &n, nullptr, &lda, nullptr, &work, &query, &rwork, &query, &iwork, &query},
         &info);
  EXPECT_EQ(info, 0);
  return {static_cast<int>(std::real(work)), std::max(3 * n + 1, static_cast<int>(rwork)), iwork};
}

template <class T>
struct Solution {
  TestMatrix<T> vectors;
  std::vector<Real<T>> values;
  int info = 99;
};

/// A matrix to be solved with its triangle `uplo`. The other one holds numbers that mustn't count,
/// and so do imaginary parts on the diagonal.
template <class T>
Solution<T> Unsolved(const char* uplo, const TestMatrix<T>& a) {
  const int n = a.rows;
  Solution<T> x = {a, std::vector<Real<T>>(n)};
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      if (*uplo == 'U' ? i > j : i < j) x.vectors(i, j) = 1000;
    }
    if constexpr (kIsComplex<T>) x.vectors(j, j).imag(1000);
  }
  return x;
}

template <class T>
Solution<T> Solve(Driver<T> driver, const char* jobz, const char* uplo, const TestMatrix<T>& a,
                  const Lengths& lengths) {
  const int n = a.rows;
  Solution<T> x = Unsolved(uplo, a);
  std::vector<T> work(lengths.work + 1, 7);
  std::vector<Real<T>> rwork(lengths.rwork + 1, 7);
  std::vector<int> iwork(lengths.iwork + 1, 7);
  driver({jobz, uplo, &n, x.vectors.data.data(), &x.vectors.ld, x.values.data(), work.data(),
          &lengths.work, rwork.data(), &lengths.rwork, iwork.data(), &lengths.iwork},
         &x.info);
  EXPECT_EQ(work.back(), T(7));
  EXPECT_EQ(rwork.back(), 7);
  EXPECT_EQ(iwork.back(), 7);
  return x;
}

template <class T>
void Check(Driver<T> driver, const TestMatrix<T>& a) {
  const Solution<T> x = Solve(driver, "V", "L", a, Query(driver, "V", a.rows));
  EXPECT_EQ(x.info, 0);
  ExpectEigenpairs(a, x.values, x.vectors);

  for (const char* const jobz : {"V", "N"}) {
    const Solution<T> upper = Solve(driver, jobz, "U", a, Query(driver, jobz, a.rows));
    EXPECT_EQ(upper.info, 0);
    EXPECT_LE(Difference(x.values, upper.values), 20 * std::sqrt(a.rows) + 20);
    if (*jobz == 'V') ExpectEigenpairs(a, upper.values, upper.vectors);
  }
}

template <class T>
TestMatrix<T> Scaled(TestMatrix<T> a, Real<T> factor) {
  for (T& x : a.data) x *= factor;
  return a;
}

/// The matrix with d on its diagonal and e beside it.
template <class T>
TestMatrix<T> TridiagonalMatrix(const std::vector<double>& d, const std::vector<double>& e) {
  const int n = d.size();
  TestMatrix<T> a(n, n, n);
  for (int i = 0; i < n; ++i) {
    a(i, i) = Real<T>(d[i]);
    if (i > 0) a(i, i - 1) = a(i - 1, i) = Real<T>(e[i - 1]);
  }
  return a;
}

TYPED_TEST(EigenDrivers, FindValuesAndVectors) {
  using T = TypeParam;
  for (const int n : {1, 2, 25, 26, 51, 130}) {
    const TestMatrix<T> a = RandomHermitian<T>(n);
    SCOPED_TRACE(testing::Message() << "n = " << n);
    const probes::Threads scope(n == 51 ? 1 : n == 130 ? 12 : 4);  // 12 are more than it gets
    Check(Syev<T>, a);
    Check(Syevd<T>, a);
  }
}

TYPED_TEST(EigenDrivers, SolveHardMatrices) {
  using T = TypeParam;
  for (unsigned seed = 0; seed < 6; ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    const int n = 20 + 15 * seed;
    const probes::Threads scope(seed % 2 == 0 ? 1 : 4);
    for (const TestMatrix<T>& a : {HardHermitian<T>(n, seed), HardPositiveDefinite<T>(n, seed)}) {
      Check(Syev<T>, a);
      Check(Syevd<T>, a);
    }
  }
}

TYPED_TEST(EigenDrivers, SolveMatricesOfAllKinds) {
  using T = TypeParam;
  using R = Real<T>;
  const int n = 60;
  const TestMatrix<T> random = RandomHermitian<T>(n);
  const auto keep = [&](const std::function<bool(int, int)>& isKept) {
    TestMatrix<T> a(n, n, n);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) a(i, j) = isKept(i, j) ? random(i, j) : T(0);
    }
    return a;
  };
  TestMatrix<T> identity(n, n, n);
  for (int i = 0; i < n; ++i) identity(i, i) = 1;
  const std::pair<const char*, TestMatrix<T>> examples[] = {
      {"zero", TestMatrix<T>(n, n, n)},
      {"identity", identity},
      {"rank one", TestMatrix<T>(n, n, n, 1)},
      {"diagonal", keep([](int i, int j) { return i == j; })},
      {"tridiagonal", keep([](int i, int j) { return std::abs(i - j) <= 1; })},
      {"two blocks", keep([](int i, int j) { return (i < 20) == (j < 20); })},
      {"near the least number", Scaled(random, std::numeric_limits<R>::min() * 100)},
      {"near the largest number", Scaled(random, std::numeric_limits<R>::max() / 1000)}};
  const probes::Threads scope(4);
  for (const auto& [name, a] : examples) {
    SCOPED_TRACE(name);
    Check(Syev<T>, a);
    Check(Syevd<T>, a);
  }
}

/// The vectors by the installed reference, from whatever its routines call.
template <class T>
TestMatrix<T> VectorsByReference(const char* uplo, TestMatrix<T> a) {
  const int n = a.rows, lwork = 10 * n;
  std::vector<Real<T>> d(n), e(n), rwork(2 * n);
  std::vector<T> tau(n), work(lwork);
  int info = 0;
  fortran::sytrd_netlib<T>(uplo, &n, a.data.data(), &a.ld, d.data(), e.data(), tau.data(),
                           work.data(), &lwork, &info, 1);
  fortran::orgtr<T>(uplo, &n, a.data.data(), &a.ld, tau.data(), work.data(), &lwork, &info, 1);
  fortran::steqr<T>("V", &n, d.data(), e.data(), a.data.data(), &a.ld, rwork.data(), &info, 1);
  EXPECT_EQ(info, 0);
  return a;
}

template <class T>
void ExpectTheSignsOfTheReference(const TestMatrix<T>& a) {
  const int n = a.rows;
  for (const char* const uplo : {"L", "U"}) {
    const TestMatrix<T> expected = VectorsByReference(uplo, a);
    for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
      const Solution<T> x = Solve(driver, "V", uplo, a, Query(driver, "V", n));
      for (int j = 0; j < n; ++j) {
        T product = 0;
        for (int i = 0; i < n; ++i) product += Conj(expected(i, j)) * x.vectors(i, j);
        EXPECT_GT(std::real(product), 0.9) << n << uplo << ", vector " << j;
      }
    }
  }
}

/// Nobody promises them, but users compare their results with those of yesterday, and with those in
/// textbooks, where all elements of a diagonal are often equal.
TYPED_TEST(EigenDrivers, GiveVectorsOfSmallMatricesTheSignsOfTheReference) {
  using T = TypeParam;
  const TestMatrix<T> large = RandomHermitian<T>(60);
  for (const int n : {2, 3, 4, 5}) {
    for (int first = 0; first < large.rows; first += n) {
      SCOPED_TRACE(testing::Message() << "random, from " << first);
      TestMatrix<T> a(n, n, n);
      for (int j = 0; j < n; ++j) std::copy_n(&large(first, first + j), n, &a(0, j));
      ExpectTheSignsOfTheReference(a);
    }
  }
  for (const int n : {2, 3, 4}) {
    for (const double beside : {-1, 1, 3}) {
      SCOPED_TRACE(testing::Message() << "2 on the diagonal, " << beside << " beside it");
      ExpectTheSignsOfTheReference(
          TridiagonalMatrix<T>(std::vector(n, 2.0), std::vector(n - 1, beside)));
    }
  }
}

/// Also where threads don't pay.
TYPED_TEST(EigenDrivers, OpenOneRegionWhenAllThreadsAreAskedFor) {
  using T = TypeParam;
  const probes::Threads scope(4, ThreadPolicyAll);
  for (const int n : {60, 150, 300}) {
    const TestMatrix<T> a = RandomHermitian<T>(n);
    for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
      for (const char* const jobz : {"V", "N"}) {
        const bool canBeShared = *jobz == 'V' || n > 100;
        const auto sizes = Query(driver, jobz, n);
        probes::TakeRegions();
        Solve(driver, jobz, "L", a, sizes);
        EXPECT_EQ(probes::TakeRegions(), canBeShared) << jobz << ", n = " << n;
      }
    }
  }
}

TYPED_TEST(EigenDrivers, FindTheSameTwoValuesWithVectorsAndWithout) {
  using T = TypeParam;
  const TestMatrix<T> large = RandomHermitian<T>(60);
  for (int i = 1; i < large.rows; ++i) {
    TestMatrix<T> a(2, 2, 2, large(i, i - 1));
    a(0, 0) = large(i - 1, i - 1);
    a(0, 1) = Conj(a(1, 0));
    a(1, 1) = large(i, i);
    for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
      EXPECT_EQ(Solve(driver, "N", "L", a, Query(driver, "N", 2)).values,
                Solve(driver, "V", "L", a, Query(driver, "V", 2)).values);
    }
  }
}

/// High powers of such elements vanish, and so may what a sweep hands on from row to row.
TYPED_TEST(EigenDrivers, SolveMatricesWithTinyElements) {
  using T = TypeParam;
  const int n = 24, top = std::numeric_limits<Real<T>>::max_exponent / 5;
  std::vector<int> hill = Grades(n, 2 * top, -2 * top), valley(n);
  for (int i = 0; i < n; ++i) {
    valley[i] = std::abs(hill[i]) * 5 / 4 - 3 * top / 2;
    hill[i] = -std::abs(hill[i]);
  }
  const std::vector<int> shuffled = Grades(n, 0, -2 * top, 1);
  const TestMatrix<T> chain = TridiagonalMatrix<T>(std::vector(n, 1.0), std::vector(n, 0.3));
  const std::pair<const char*, TestMatrix<T>> examples[] = {
      {"four rows", TridiagonalMatrix<T>({1e-150, 1e-100, 1, 1e-160}, {1e-140, 1e-40, 1e-70})},
      {"large at both ends", Graded(chain, valley, valley)},
      {"large here and there", Graded(chain, shuffled, shuffled)},
      {"a kernel that is large in the middle", Graded(KernelMatrix<T>(n, 0.3, 0), hill, hill)}};
  for (const auto& [name, a] : examples) {
    SCOPED_TRACE(name);
    Check(Syev<T>, a);
  }
}

/// Programs may forbid divisions by zero and overflows, and this matrix invites to them: with zeros
/// on the diagonal and ones beside it, its eigenvalue in the middle is zero. They may also choose
/// how to round, which decides over the signs of such zeros.
TYPED_TEST(EigenDrivers, FindAnEigenvalueOfZeroWithoutDividingByIt) {
  using T = TypeParam;
  const int n = 101;
  const TestMatrix<T> a = TridiagonalMatrix<T>(std::vector(n, 0.0), std::vector(n, 1.0));
  const probes::Threads scope(4);
  for (const int rounding : {FE_TONEAREST, FE_DOWNWARD, FE_UPWARD, FE_TOWARDZERO}) {
    std::fesetround(rounding);
    std::feclearexcept(FE_ALL_EXCEPT);
    const Solution<T> x = Solve(Syev<T>, "N", "L", a, Query(Syev<T>, "N", n));
    EXPECT_EQ(std::fetestexcept(FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW), 0);
    std::fesetround(FE_TONEAREST);
    for (int i = 0; i < n; ++i) {
      const double expected = -2 * std::cos((i + 1) * std::numbers::pi / (n + 1));
      EXPECT_NEAR(x.values[i], expected, 50 * std::numeric_limits<Real<T>>::epsilon())
          << i << ", rounding " << rounding;
    }
  }
}

/// The least lengths that the drivers take, with vectors.
template <class T>
Lengths LeastForSyev(int n) {
  return {kIsComplex<T> ? 2 * n - 1 : 3 * n - 1, 3 * n - 2, 1};
}
template <class T>
Lengths LeastForSyevd(int n) {
  const int squares = 2 * n * n;
  return {kIsComplex<T> ? n * n + 2 * n : squares + 6 * n + 1, squares + 5 * n + 1, 5 * n + 3};
}

TYPED_TEST(EigenDrivers, WorkWithTheLeastWorkspaceWhenMemoryIsShortAndInParallelRegions) {
  using T = TypeParam;
  const int n = 70;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  const Lengths forSyev = LeastForSyev<T>(n), forSyevd = LeastForSyevd<T>(n);
  const auto check = [&](Driver<T> driver, const Lengths& lengths) {
    const Solution<T> x = Solve(driver, "V", "L", a, lengths);
    EXPECT_EQ(x.info, 0);
    ExpectEigenpairs(a, x.values, x.vectors);
  };
  const probes::Threads scope(4);
  check(Syev<T>, forSyev);
  WithEachAllocationFailing([&] { check(Syevd<T>, forSyevd); });
  InsideParallelRegions([&] {
    check(Syev<T>, forSyev);
    check(Syevd<T>, forSyevd);
  });
}

TYPED_TEST(EigenDrivers, SolveSmallProblemsInTheCallersWorkspace) {
  using T = TypeParam;
  const int n = 20;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  const Lengths forSyev = LeastForSyev<T>(n), forSyevd = LeastForSyevd<T>(n);
  for (const char* const jobz : {"N", "V"}) {
    probes::FailAllocation(1);
    const Solution<T> x = Solve<T>(Syev<T>, jobz, "L", a, forSyev);
    const Solution<T> y = Solve<T>(Syevd<T>, jobz, "L", a, forSyevd);
    EXPECT_EQ(probes::StopFailing(), 0) << jobz;
    EXPECT_EQ(x.info, 0);
    EXPECT_LE(Difference(x.values, y.values), 100);
  }
}

/// For values alone, the least WORK is too short to reduce a large matrix by blocks.
TYPED_TEST(EigenDrivers, TakeAWorkArrayOfTheirOwnIfThereIsMemory) {
  using T = TypeParam;
  const int n = 300, lwork = kIsComplex<T> ? n + 1 : 2 * n + 1, one = 1;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  const std::vector<Real<T>> expected =
      Solve(Syevd<T>, "N", "L", a, Query(Syevd<T>, "N", n)).values;
  for (const bool hasMemory : {true, false}) {
    Solution<T> x = Unsolved("L", a);
    std::vector<T> work(lwork + 1, 7);
    std::vector<Real<T>> rwork(n);
    int iwork = 0;
    if (!hasMemory) probes::FailAllocation(1);
    Syevd<T>({"N", "L", &n, x.vectors.data.data(), &x.vectors.ld, x.values.data(), work.data(),
              &lwork, rwork.data(), &n, &iwork, &one},
             &x.info);
    probes::StopFailing();
    EXPECT_EQ(x.info, 0);
    EXPECT_LE(Difference(x.values, expected), 100);
    EXPECT_EQ(work[1] == T(7), hasMemory);
    EXPECT_EQ(work.back(), T(7));
    EXPECT_EQ(probes::LiveBlocks(), 0);
  }
}

TYPED_TEST(EigenDrivers, EndWithNaN) {
  using T = TypeParam;
  TestMatrix<T> a = RandomHermitian<T>(30);
  a(20, 10) = a(10, 20) = std::numeric_limits<Real<T>>::quiet_NaN();
  TestMatrix<T> pair(2, 2, 2, std::numeric_limits<Real<T>>::quiet_NaN());
  pair(0, 0) = 1;
  pair(1, 1) = 2;
  const probes::Threads scope(4);
  for (const TestMatrix<T>& example : {a, pair}) {
    for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
      for (const char* const jobz : {"N", "V"}) {
        const Solution<T> x = Solve(driver, jobz, "L", example, Query(driver, jobz, example.rows));
        EXPECT_TRUE(x.info != 0 || std::isnan(x.values.back())) << jobz << ", " << example.rows;
      }
    }
  }
}

TYPED_TEST(EigenDrivers, KeepTheSmallValuesOfGradedMatrices) {
  using T = TypeParam;
  using R = Real<T>;
  const int n = 120;
  TestMatrix<T> a(n, n, n);
  for (int i = 0; i < n; ++i) {
    const R size = std::pow(R(10), R(-30) * i / n);
    a(i, i) = size;
    if (i > 0) a(i, i - 1) = a(i - 1, i) = size / 2;
  }
  for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
    std::vector<R> smallest;
    for (const int threads : {1, 4}) {
      const probes::Threads scope(threads);
      smallest.push_back(Solve(driver, "N", "L", a, Query(driver, "N", n)).values[0]);
    }
    smallest.push_back(Solve(Syev<T>, "V", "L", a, Query(Syev<T>, "V", n)).values[0]);
    for (const R value : smallest) EXPECT_NEAR(value / smallest[0], 1, 1e-4) << smallest[0];
    EXPECT_GT(smallest[0], R(1e-31));
  }
}

/// The product of the eigenvalues is the determinant, and there the smallest counts as much as the
/// largest. With 4 threads, values alone are found by bisection.
TYPED_TEST(EigenDrivers, KeepAllValuesOfMatricesGradedOverTheWholeRange) {
  using T = TypeParam;
  const int n = 100, top = std::numeric_limits<Real<T>>::max_exponent / 5;
  for (const auto& [first, negative] : {std::pair(top, 0), {-top, 0}, {top, 70}}) {
    std::vector d(n, 1.0);
    std::fill_n(d.begin(), negative, -1);
    const std::vector<int> grades = Grades(n, first, -first);
    const TestMatrix<T> a = Graded(TridiagonalMatrix<T>(d, std::vector(n, 0.25)), grades, grades);
    for (const auto& [jobz, threads] : {std::pair("N", 1), {"N", 4}, {"V", 1}}) {
      const probes::Threads scope(threads);
      std::vector<Real<T>> values = Solve(Syev<T>, jobz, "L", a, Query(Syev<T>, jobz, n)).values;
      std::ranges::sort(values, {}, [](Real<T> x) { return std::abs(x); });
      double pivot = 1, quotient = 1;
      for (int i = 0; i < n; ++i) {
        pivot = d[i] - (i > 0 ? 0.25 * 0.25 / pivot : 0);
        quotient *= values[first < 0 ? i : n - 1 - i] / std::ldexp(pivot, 2 * grades[i]);
      }
      EXPECT_NEAR(quotient, 1, 20 * n * std::numeric_limits<Real<T>>::epsilon())
          << jobz << ", " << threads << " threads, from 4^" << first << ", " << negative
          << " negative";
    }
  }
}

/// A string whose ends are held by penalties: shifts of their size must not round the rest away.
TYPED_TEST(EigenDrivers, KeepSmallValuesBetweenLargeElements) {
  using T = TypeParam;
  const int n = 12;
  std::vector d(n, 2.0);
  d.front() = 1e20;
  d.back() = 3e20;
  const TestMatrix<T> a = TridiagonalMatrix<T>(d, std::vector(n, -1.0));
  for (const Driver<T> driver : {Syev<T>, Syevd<T>}) {
    const Solution<T> x = Solve(driver, "V", "L", a, Query(driver, "V", n));
    for (int i = 0; i < n - 2; ++i) {
      const double expected = 2 - 2 * std::cos((i + 1) * std::numbers::pi / (n - 1));
      EXPECT_NEAR(x.values[i], expected, 50 * std::numeric_limits<Real<T>>::epsilon()) << i;
    }
  }
}

/// An upper triangle is for matrices whose large end is the last, with two stages as with one.
TYPED_TEST(EigenDrivers, KeepSmallEigenvaluesInTwoStages) {
  using T = TypeParam;
  const int n = 70;
  for (const char* const uplo : {"L", "U"}) {
    const int least = -std::numeric_limits<Real<T>>::digits;
    const std::vector<int> grades = *uplo == 'L' ? Grades(n, 0, least) : Grades(n, least, 0);
    const Reduction plan = *PlanTwoStageReduction<T>("N", uplo, n);
    std::vector<T> work(2 * n + plan.reflectors + plan.work);
    std::vector<Real<T>> rwork(3 * n);
    Solution<T> x = Unsolved(uplo, GradedDefinite<T>(grades));
    EXPECT_EQ(SolveByIteration("N", uplo, n, x.vectors.data.data(), x.vectors.ld, x.values.data(),
                               work.data(), work.size(), rwork.data(), plan),
              0);
    EXPECT_LE(ErrorOfDeterminant(x.values, grades), 500000) << uplo;
  }
}

/// As they do for large matrices.
TYPED_TEST(EigenDrivers, SolveMatricesReducedInTwoStages) {
  using T = TypeParam;
  const int n = 70;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  std::vector<Real<T>> rwork(5 * n * n);
  std::vector<int> iwork(10 * n);
  const int lrwork = rwork.size(), liwork = iwork.size();
  std::vector<Real<T>> expected;
  for (const char* const uplo : {"L", "U"}) {
    for (const char* const jobz : {"N", "V"}) {
      const std::optional<Reduction> plan = PlanTwoStageReduction<T>(jobz, uplo, n);
      ASSERT_TRUE(plan.has_value());
      std::vector<T> work(4 * n * n + 9 * n + plan->reflectors + plan->work);
      const int lwork = work.size();
      const auto check = [&](const char* name, const auto& solve) {
        SCOPED_TRACE(std::string(name) + " " + jobz + uplo);
        Solution<T> x = Unsolved(uplo, a);
        solve(x);
        EXPECT_EQ(x.info, 0);
        if (expected.empty()) expected = x.values;
        EXPECT_LE(Difference(x.values, expected), 100);
        if (*jobz == 'V') ExpectEigenpairs(a, x.values, x.vectors);
      };
      check("iteration", [&](Solution<T>& x) {
        x.info = SolveByIteration(jobz, uplo, n, x.vectors.data.data(), x.vectors.ld,
                                  x.values.data(), work.data(), lwork, rwork.data(), *plan);
      });
      check("division", [&](Solution<T>& x) {
        x.info = 0;
        SolveByDivideAndConquer<T>(
            {jobz, uplo, &n, x.vectors.data.data(), &x.vectors.ld, x.values.data(), work.data(),
             &lwork, rwork.data(), &lrwork, iwork.data(), &liwork, &x.info},
            *plan, work.data(), lwork);
      });
    }
  }
}

TYPED_TEST(EigenDrivers, ChooseTheReduction) {
  using T = TypeParam;
  const int values = PerPrecision<T>(8000, 6000, 6000, 4000);
  const int vectors = PerPrecision<T>(8000, 7000, 7000, 8000);
  EXPECT_EQ(SyevPathSelect<T>(false, values, 1), 2);
  EXPECT_EQ(SyevPathSelect<T>(false, values - 1, 64), 1);
  EXPECT_EQ(SyevPathSelect<T>(true, vectors, 49), 2);
  EXPECT_EQ(SyevPathSelect<T>(true, vectors, 48), 1);
  EXPECT_EQ(SyevPathSelect<T>(true, vectors - 1, 64), 1);
}

TYPED_TEST(EigenDrivers, TellTheirWorkspace) {
  using T = TypeParam;
  const probes::Threads scope(4);
  const Lengths lengths = Query<T>(Syevd<T>, "N", 100);
  EXPECT_EQ(lengths.work, kIsComplex<T> ? 10101 : 20601);
  EXPECT_EQ(lengths.iwork, 503);
  if constexpr (kIsComplex<T>) {
    EXPECT_EQ(lengths.rwork, 20401);
  }
  EXPECT_EQ(Query<T>(Syev<T>, "V", 0).work, 1);

  // What a query answers can be said in the call.
  const int large = 32768, query = -1;
  T work = 0;
  Real<T> rwork = 0;
  int iwork = 0, info = 99;
  Syevd<T>(
      {"N", "L", &large, nullptr, &large, nullptr, &work, &query, &rwork, &query, &iwork, &query},
      &info);
  EXPECT_EQ(info, 0);
  EXPECT_LT(std::real(work), 0x1p31);
  EXPECT_LT(rwork, 0x1p31);
  if constexpr (std::is_same_v<T, double>) {
    EXPECT_EQ(Query<T>(Syev<T>, "N", 100).work, 1096);
    EXPECT_EQ(Query<T>(Syev<T>, "N", 5999).work, 611934);
    EXPECT_EQ(Query<T>(Syev<T>, "N", 6000).work, 1976448);
  }
}

TYPED_TEST(EigenDrivers, TellTheirWorkspaceAfterTheSmallestCallsToo) {
  using T = TypeParam;
  const int one = 1;
  for (const int n : {0, 1}) {
    T a = 3, work = 7;
    Real<T> w = 0, rwork = 7;
    int iwork = 7, info = 99;
    Syevd<T>({"V", "L", &n, &a, &one, &w, &work, &one, &rwork, &one, &iwork, &one}, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(work, T(1));
    EXPECT_EQ(iwork, 1);
    EXPECT_EQ(w, n == 0 ? 0 : 3);
  }
}

TYPED_TEST(EigenDrivers, ReportBadArguments) {
  using T = TypeParam;
  struct Example {
    int badArgument;
    const char* jobz;
    const char* uplo;
    int n, lda, lwork;
  };
  T a[9] = {}, work[100];
  Real<T> w[3], rwork[100];
  int iwork[100];
  const int length = 100;
  for (const Example& x : {Example{1, "X", "L", 3, 3, 100}, Example{2, "V", "X", 3, 3, 100},
                           Example{3, "V", "L", -1, 3, 100}, Example{5, "V", "L", 3, 2, 100},
                           Example{8, "V", "L", 3, 3, 1}, Example{1, nullptr, "L", 3, 3, 100}}) {
    const Call<T> call = {x.jobz, x.uplo,   &x.n,  a,       &x.lda, w,
                          work,   &x.lwork, rwork, &length, iwork,  &length};
    const bool isNull = x.jobz == nullptr;
    ExpectReport<T>(kIsComplex<T> ? "HEEV" : "SYEV", x.badArgument, isNull,
                    [&](int* info) { Syev(call, info); });
    ExpectReport<T>(kIsComplex<T> ? "HEEVD" : "SYEVD", x.badArgument, isNull,
                    [&](int* info) { Syevd(call, info); });
  }
}

}  // namespace
}  // namespace qlapack
