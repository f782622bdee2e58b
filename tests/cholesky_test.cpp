#include <gtest/gtest.h>
#include <omp.h>
#include <sys/mman.h>

#include <algorithm>
#include <limits>

#include "frame/reference.h"
#include "lapack/cholesky/potrf_threaded.h"
#include "lapack/cholesky/potrf_tuning.h"
#include "lapack/cholesky/potrs.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/reports.h"

namespace qlapack {
namespace {

template <class T>
class Cholesky : public testing::Test {};
using Precisions = testing::Types<float, double, std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Cholesky, Precisions);

template <class T>
T NaN() {
  return std::numeric_limits<Real<T>>::quiet_NaN();
}

/// Fills what the factorization has no business with: the other triangle and the rows below.
template <class T>
void HideAllBut(Triangle triangle, TestMatrix<T>& a) {
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.ld; ++i) {
      const bool isUsed = i < a.rows && (triangle == Triangle::Upper ? i <= j : i >= j);
      if (!isUsed) a(i, j) = NaN<T>();
    }
  }
}

constexpr double kRounding = 50;

template <class T>
int ReferencePotrf(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf_netlib<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

// The exported routines as a C program sees them.
template <class T>
constexpr auto kPotrf = PerPrecision<T>(spotrf_, dpotrf_, cpotrf_, zpotrf_);
template <class T>
constexpr auto kPpsv = PerPrecision<T>(sppsv_, dppsv_, cppsv_, zppsv_);
template <class T>
constexpr auto kTrtrs = PerPrecision<T>(strtrs_, dtrtrs_, ctrtrs_, ztrtrs_);

/// Runs the check for both triangles, several thread counts and all policies.
template <class Check>
void ForEachSetting(Check check) {
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    for (const int threads : {1, 2, 8}) {
      for (const int policy : {ThreadPolicyAll, ThreadPolicyAuto, ThreadPolicyTuned}) {
        SCOPED_TRACE(testing::Message()
                     << char(triangle) << ", " << threads << " threads, policy " << policy);
        const probes::Threads scope(threads, policy);
        check(triangle);
      }
    }
  }
}

/// Compares factor(triangle, n, a, lda) with the reference routine.
template <class T, class Factor>
void CheckFactor(Triangle triangle, int n, Factor factor) {
  TestMatrix<T> a = RandomPositiveDefinite<T>(n, n + 3);
  HideAllBut(triangle, a);
  TestMatrix<T> expected = a;
  ReferencePotrf(triangle, n, expected.data.data(), a.ld);
  EXPECT_EQ(factor(triangle, n, a.data.data(), a.ld), 0);
  EXPECT_LE(Difference(a.data, expected.data), kRounding) << "n = " << n;
}

template <class T>
void CheckPotrf(Triangle triangle, int n) {
  CheckFactor<T>(triangle, n, lapack::Potrf<T>);
}

TYPED_TEST(Cholesky, PotrfGivesTheReferenceFactorAndTouchesNothingElse) {
  ForEachSetting([](Triangle triangle) {
    for (const int n : {1, 17, 59, 60, 61, 131, 300}) CheckPotrf<TypeParam>(triangle, n);
  });
  const probes::Threads scope(8);
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    CheckPotrf<TypeParam>(triangle, 700);
  }
}

TYPED_TEST(Cholesky, PotrfWorksInsideParallelRegions) {
  const probes::Threads scope(4, ThreadPolicyAll);
  omp_set_max_active_levels(2);
#pragma omp parallel num_threads(2)
  CheckPotrf<TypeParam>(omp_get_thread_num() ? Triangle::Upper : Triangle::Lower, 300);
  omp_set_max_active_levels(1);
}

TYPED_TEST(Cholesky, PotrfTakesTilesOfAnyOrderWithPanelsPackedOrNot) {
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    for (const PotrfPlan& plan : {PotrfPlan{3, 16, true},
                                  {2, 37, true},
                                  {4, 37, false},
                                  {3, 299, true},
                                  {1, 50, true},
                                  {20, 250, false}}) {
      CheckFactor<TypeParam>(triangle, 300, [&](Triangle, int n, TypeParam* a, int lda) {
        return PotrfThreaded(triangle, n, a, lda, plan);
      });
    }
  }
}

TYPED_TEST(Cholesky, PotrfWorksWhenMemoryIsShort) {
  for (const int failing : {1, 2}) {
    CheckFactor<TypeParam>(Triangle::Lower, 100, [&](Triangle triangle, int n, auto* a, int lda) {
      probes::FailAllocation(failing);
      const int info = PotrfThreaded(triangle, n, a, lda, {2, 30, true});
      EXPECT_GE(probes::StopFailing(), failing);
      return info;
    });
  }
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TYPED_TEST(Cholesky, PotrfReportsTheFirstBadMinor) {
  const probes::Threads scope(8);
  const int n = 300;
  for (int run = 0; run < 100; ++run) {
    const int first = 1 + 37 * run % n;
    const int second = std::min(n, first + 1 + 13 * run % 100);
    TestMatrix<TypeParam> a(n, n, n);
    for (int i = 0; i < n; ++i) a(i, i) = i + 1 == first || i + 1 == second ? -1 : 1;
    const Triangle triangle = run % 2 ? Triangle::Upper : Triangle::Lower;
    ASSERT_EQ(lapack::Potrf(triangle, n, a.data.data(), n), first);
  }
}

TEST(Cholesky, PotrfCountsElementsBeyond32Bits) {
  const int n = 300;
  const int lda = 10'000'000;
  const std::size_t bytes = std::size_t{lda} * n * sizeof(float);
  void* const memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE,
                            MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  float* const a = static_cast<float*>(memory);
  const auto diagonal = [&](std::int64_t i) -> float& { return a[i + i * lda]; };
  for (int i = 0; i < n; ++i) diagonal(i) = 4;

  const probes::Threads scope(4);
  EXPECT_EQ(lapack::Potrf(Triangle::Lower, n, a, lda), 0);
  for (int i = 0; i < n; ++i) EXPECT_EQ(diagonal(i), 2);
  munmap(memory, bytes);
}

TYPED_TEST(Cholesky, PotrfTuningKeepsItsBounds) {
  using T = TypeParam;
  constexpr int kLargestTile = PerPrecision<T>(672, 352, 512, 512);
  for (const int threads : {1, 2, 3, 8, 9, 96, 200}) {
    for (const int n : {0, 64, 65, 500, 801, 1000, 2500, 50000, 100000}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", " << threads << " threads");
      const int tuned = PotrfTune<T>(n, threads, kPotrfThreads);
      EXPECT_EQ(tuned == 1, threads == 1);
      EXPECT_LE(tuned, n <= 128 ? std::min(threads, 4) : threads);
      const int order = PotrfTune<T>(n, threads, kPotrfTileOrder);
      EXPECT_GE(order, 16);
      EXPECT_LE(order, kLargestTile);
    }
  }
  EXPECT_EQ(PotrfTune<T>(1000, 4, kPotrfTileOrder), 96);
  EXPECT_EQ(PotrfTune<T>(801, 8, kPotrfTileOrder), 64);
  EXPECT_EQ(PotrfTune<T>(1000, 96, kPotrfThreads), PerPrecision<T>(16, 24, 32, 48));
  EXPECT_EQ(PotrfTune<T>(60000, 96, kPotrfThreads), 96);
  EXPECT_EQ(PotrfTune<T>(3000, 32, kPotrfPackedPanels), PerPrecision<T>(1, 1, 0, 1));
}

/// The packed form of one triangle.
template <class T>
std::vector<T> Pack(Triangle triangle, const TestMatrix<T>& a) {
  std::vector<T> packed;
  for (int j = 0; j < a.columns; ++j) {
    const bool isUpper = triangle == Triangle::Upper;
    for (int i = isUpper ? 0 : j; i < (isUpper ? j + 1 : a.rows); ++i) packed.push_back(a(i, j));
  }
  return packed;
}

template <class T>
void CheckPpsv(Triangle triangle, int n, int nrhs) {
  std::vector<T> ap = Pack(triangle, RandomPositiveDefinite<T>(n, n));
  TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
  std::vector<T> expectedFactor = ap;
  TestMatrix<T> expected = b;
  const char* uplo = fortran::Letter(triangle);
  int info = 0;
  fortran::ppsv_netlib<T>(uplo, &n, &nrhs, expectedFactor.data(), expected.data.data(), &b.ld,
                          &info, 1);
  kPpsv<T>(uplo, &n, &nrhs, ap.data(), b.data.data(), &b.ld, &info);
  EXPECT_EQ(info, 0);
  EXPECT_LE(Difference(ap, expectedFactor), kRounding) << "n = " << n;
  EXPECT_LE(Difference(b.data, expected.data), kRounding) << "n = " << n;
}

TYPED_TEST(Cholesky, PpsvSolvesAndReturnsTheFactor) {
  ForEachSetting([](Triangle triangle) {
    for (const int n : {1, 95, 96, 129}) CheckPpsv<TypeParam>(triangle, n, 3);
  });
  const probes::Threads scope(3);
  CheckPpsv<TypeParam>(Triangle::Upper, 385, 1);
  CheckPpsv<TypeParam>(Triangle::Lower, 386, 0);
  probes::FailAllocationsFrom(1);
  CheckPpsv<TypeParam>(Triangle::Lower, 100, 2);
  probes::StopFailing();
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TYPED_TEST(Cholesky, PpsvLeavesTheRightSideAloneWhenTheMatrixIsIndefinite) {
  const int n = 120;
  const int nrhs = 1;
  TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  a(70, 70) = -1;
  std::vector<TypeParam> ap = Pack(Triangle::Lower, a);
  const std::vector<TypeParam> b(n, 5);
  std::vector<TypeParam> x = b;
  int info = 0;
  kPpsv<TypeParam>("l", &n, &nrhs, ap.data(), x.data(), &n, &info);
  EXPECT_EQ(info, 71);
  EXPECT_EQ(x, b);
  EXPECT_NE(ap.front(), a(0, 0));  // the part of the factor before that row
}

TYPED_TEST(Cholesky, TrtrsSolvesWithEveryFormOfTheTriangle) {
  const int n = 5;
  const int nrhs = 2;
  const TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  for (const char* uplo : {"U", "l"}) {
    for (const char* trans : {"n", "T", "C"}) {
      for (const char* diag : {"N", "u"}) {
        SCOPED_TRACE(std::string(uplo) + trans + diag);
        const TestMatrix<TypeParam> x = RandomMatrix<TypeParam>(n, nrhs, n);
        TestMatrix<TypeParam> b = x;
        const TypeParam one = 1;
        fortran::trmm<TypeParam>("L", uplo, trans, diag, &n, &nrhs, &one, a.data.data(), &n,
                                 b.data.data(), &n, 1, 1, 1, 1);
        int info = 0;
        kTrtrs<TypeParam>(uplo, trans, diag, &n, &nrhs, a.data.data(), &n, b.data.data(), &n,
                          &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(Difference(b.data, x.data), 20 * kRounding);
      }
    }
  }
}

TYPED_TEST(Cholesky, TrtrsReportsTheFirstZeroOnTheDiagonal) {
  const int n = 5;
  const int nrhs = 1;
  TestMatrix<TypeParam> a(n, n, n);
  for (const int i : {0, 2, 4}) a(i, i) = 1;
  const std::vector<TypeParam> b(n, 3);
  std::vector<TypeParam> x = b;
  int info = 0;
  kTrtrs<TypeParam>("U", "N", "N", &n, &nrhs, a.data.data(), &n, x.data(), &n, &info);
  EXPECT_EQ(info, 2);
  kTrtrs<TypeParam>("U", "N", "U", &n, &nrhs, a.data.data(), &n, x.data(), &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(x, b);
}

// ---- arguments -------------------------------------------------------------------------------

TYPED_TEST(Cholesky, ReportsBadValues) {
  using T = TypeParam;
  struct Case {
    const char* options;  ///< UPLO, TRANS, DIAG
    int n, nrhs, lda, ldb;
    int potrf, potrs, ppsv, trtrs;  ///< the bad argument; 0: none
  };
  constexpr Case kCases[] = {
      {"XNN", -1, -1, 0, 0, 1, 1, 1, 1}, {"UXN", 2, 0, 2, 2, 0, 0, 0, 2},
      {"UNX", 2, 0, 2, 2, 0, 0, 0, 3},   {"UNN", -1, -1, 0, 0, 2, 2, 2, 4},
      {"LNN", 2, -1, 1, 1, 4, 3, 3, 5},  {"LNN", 2, 0, 1, 1, 4, 5, 6, 7},
      {"LNN", 2, 0, 2, 1, 0, 7, 6, 9},   {"LNN", 0, 5, 1, 0, 0, 7, 6, 9},
  };
  T a[4] = {1, 0, 0, 1};
  T b[4] = {};
  for (const auto& [o, n, nrhs, lda, ldb, potrf, potrs, ppsv, trtrs] : kCases) {
    SCOPED_TRACE(testing::Message() << o << " " << n << " " << nrhs << " " << lda << " " << ldb);
    const auto expect = [](const char* routine, int badArgument, auto call) {
      if (badArgument) ExpectReport<T>(routine, badArgument, false, call);
    };
    expect("POTRF", potrf, [&](int* info) { kPotrf<T>(o, &n, a, &lda, info); });
    expect("POTRS", potrs, [&](int* info) { Potrs(o, &n, &nrhs, a, &lda, b, &ldb, info); });
    expect("POSV", potrs, [&](int* info) { Posv(o, &n, &nrhs, a, &lda, b, &ldb, info); });
    expect("PPSV", ppsv, [&](int* info) { kPpsv<T>(o, &n, &nrhs, a, b, &ldb, info); });
    expect("TRTRS", trtrs,
           [&](int* info) { kTrtrs<T>(o, o + 1, o + 2, &n, &nrhs, a, &lda, b, &ldb, info); });
  }
}

TYPED_TEST(Cholesky, ReportsNullPointers) {
  using T = TypeParam;
  const int n = 1;
  T* const null = nullptr;
  T a = 1;
  ExpectReport<T>("POTRF", 3, true, [&](int* info) { kPotrf<T>("U", &n, null, &n, info); });
  ExpectReport<T>("PPSV", 4, true, [&](int* info) { kPpsv<T>("U", &n, &n, null, &a, &n, info); });
  ExpectReport<T>("TRTRS", 8, true,
                  [&](int* info) { kTrtrs<T>("U", "N", "N", &n, &n, &a, &n, null, &n, info); });
  kPotrf<T>(nullptr, &n, &a, &n, nullptr);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + "POTRF";
  EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, 100005}}));
}

}  // namespace
}  // namespace qlapack
