#include <gtest/gtest.h>
#include <omp.h>

#include <algorithm>
#include <limits>

#include "frame/reference.h"
#include "lapack/lu/getrs.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

template <class T>
class Lu : public testing::Test {};
using Precisions = testing::Types<float, double, std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Lu, Precisions);

// The exported routines as a C program sees them.
template <class T>
constexpr auto kGetrf = PerPrecision<T>(sgetrf_, dgetrf_, cgetrf_, zgetrf_);
template <class T>
constexpr auto kGesv = PerPrecision<T>(sgesv_, dgesv_, cgesv_, zgesv_);

/// The largest element of op(A) X - B, in units of rounding of a sum of |op(A)| |X|.
template <class T>
double SolveResidual(Op op, const TestMatrix<T>& a, const TestMatrix<T>& x, TestMatrix<T> b) {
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
  return residual / largest / a.rows / std::numeric_limits<Real<T>>::epsilon();
}

TYPED_TEST(Lu, GesvSolvesAndLeavesTheFactorsForGetrs) {
  using T = TypeParam;
  for (const int n : {1, 7, 120}) {
    for (const int nrhs : {0, 1, 60}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", nrhs = " << nrhs);
      const TestMatrix<T> a = RandomMatrix<T>(n, n, n + 1);
      const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
      TestMatrix<T> factors = a;
      TestMatrix<T> x = b;
      std::vector<int> ipiv(n);
      int info = 99;
      kGesv<T>(&n, &nrhs, factors.data.data(), &a.ld, ipiv.data(), x.data.data(), &b.ld, &info);
      EXPECT_EQ(info, 0);
      if (nrhs == 0) continue;
      EXPECT_LE(SolveResidual(Op::None, a, x, b), 10);
      for (const char* trans : {"n", "t", "C"}) {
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
  for (const int i : {0, 1, 3}) a(i, i) = 2;
  const std::vector<T> b(n, 5);
  std::vector<T> x = b;
  int ipiv[n] = {};
  int info = 0;
  kGesv<T>(&n, &nrhs, a.data.data(), &n, ipiv, x.data(), &n, &info);
  EXPECT_EQ(info, 3);
  EXPECT_EQ(x, b);
  EXPECT_EQ(ipiv[3], 4);
}

// ---- arguments -------------------------------------------------------------------------------

/// Calls with one bad argument each; the call gives INFO, and the report has to name the same.
template <class T, class Call>
void ExpectReport(const char* routine, int badArgument, bool isNull, Call call) {
  SCOPED_TRACE(testing::Message() << routine << ", argument " << badArgument);
  probes::TakeReports();
  int info = 99;
  call(&info);
  EXPECT_EQ(info, -badArgument);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + routine;
  EXPECT_EQ(probes::TakeReports(),
            (std::vector<probes::Report>{{name, badArgument + (isNull ? 100000 : 0)}}));
}

TYPED_TEST(Lu, ReportsBadValues) {
  using T = TypeParam;
  struct Case {
    const char* trans;
    int n, nrhs, lda, ldb;
    int getrf, gesv, getrs;  ///< the bad argument; 0: none
  };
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
  kGetrf<T>(&zero, &zero, &a, &zero, &ipiv, nullptr);
  kGesv<T>(&zero, &zero, &a, &zero, &ipiv, &a, &zero, nullptr);
  const std::string letter(1, ElementTraits<T>::kLetter);
  EXPECT_EQ(probes::TakeReports(),
            (std::vector<probes::Report>{{letter + "GETRF", 100006}, {letter + "GESV", 100008}}));
}

}  // namespace
}  // namespace qlapack
