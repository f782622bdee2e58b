// ?GEQRF, ?GEQLF, ?GELQF and ?GERQF against the reference routines.
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "frame/reference.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class Qr : public testing::Test {};
TYPED_TEST_SUITE(Qr, Precisions);

template <class T>
struct Routine {
  const char* name;
  fortran::QrfCall<T>* own;
  fortran::QrfCall<T>* reference;
  bool isRow;
};

template <class T>
const Routine<T> kRoutines[] = {
    {"GEQRF", PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_), fortran::geqrf_reference<T>,
     false},
    {"GEQLF", PerPrecision<T>(sgeqlf_, dgeqlf_, cgeqlf_, zgeqlf_), fortran::geqlf_netlib<T>, false},
    {"GELQF", PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_), fortran::gelqf_netlib<T>, true},
    {"GERQF", PerPrecision<T>(sgerqf_, dgerqf_, cgerqf_, zgerqf_), fortran::gerqf_netlib<T>, true}};

template <class T>
struct Factored {
  TestMatrix<T> a;
  std::vector<T> tau;
  int workspace;
};

/// Calls with the least workspace.
template <class T>
Factored<T> Factor(const Routine<T>& routine, fortran::QrfCall<T>* call, TestMatrix<T> a) {
  const int least = std::max(1, routine.isRow ? a.rows : a.columns);
  std::vector<T> tau(std::max(1, std::min(a.rows, a.columns))), work(least);
  int info = -1;
  call(&a.rows, &a.columns, a.data.data(), &a.ld, tau.data(), work.data(), &least, &info);
  EXPECT_EQ(info, 0);
  return {a, tau, static_cast<int>(std::real(work[0]))};
}

template <class T>
int AskWorkspace(const Routine<T>& routine, int m, int n) {
  T work;
  const int query = -1;
  int info = -1;
  routine.own(&m, &n, nullptr, &m, nullptr, &work, &query, &info);
  EXPECT_EQ(info, 0);
  return std::real(work);
}

/// What a backward stable algorithm may differ by: a matrix of random numbers is well conditioned
/// enough for that, unless it is square.
constexpr double kRounding = 2000;

template <class T>
void ExpectAsReference(const Routine<T>& routine, const Factored<T>& expected,
                       const TestMatrix<T>& a) {
  const Factored<T> actual = Factor(routine, routine.own, a);
  EXPECT_LE(Difference(actual.a.data, expected.a.data), kRounding);
  EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
}

TYPED_TEST(Qr, FactorsAsTheReferenceInAllSettings) {
  struct Shape {
    int m, n;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto [m, n] :
         {Shape{0, 5}, {5, 0}, {1, 1}, {40, 30}, {107, 211}, {211, 107}, {150, 150}, {600, 41}}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      const auto a = RandomMatrix<TypeParam>(m, n, m + 3);
      const auto expected = Factor(routine, routine.reference, a);
      ForEachSetting([&] { ExpectAsReference(routine, expected, a); });
    }
  }
}

TYPED_TEST(Qr, FactorsLargeMatricesToTheSameBits) {
  const probes::Threads threads(4);
  struct Shape {
    int m, n;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto [m, n] : {Shape{303, 455}, {455, 303}, {303, 303}}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      const auto a = RandomMatrix<TypeParam>(m, n, m);
      const auto first = Factor(routine, routine.own, a);
      const auto expected = Factor(routine, routine.reference, a);
      EXPECT_LE(Difference(first.a.data, expected.a.data), kRounding);
      EXPECT_LE(Difference(first.tau, expected.tau), kRounding);
      EXPECT_EQ(first.workspace, AskWorkspace(routine, m, n));
      if (m == n) {
        EXPECT_TRUE(HasSameBits(first.a, Factor(routine, routine.own, a).a));
      }
    }
  }
}

TYPED_TEST(Qr, NeedsNeitherMemoryNorThreads) {
  const probes::Threads threads(4, ThreadPolicyAll);
  struct Shape {
    int m, n;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto [m, n] : {Shape{500, 50}, {150, 100}}) {  // the first one is a single panel
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      const auto a = RandomMatrix<TypeParam>(m, n, m);
      const auto expected = Factor(routine, routine.reference, a);
      const auto check = [&] { ExpectAsReference(routine, expected, a); };
      WithEachAllocationFailing(check);
      InsideParallelRegions(check);
    }
  }
}

TEST(QrOfDoubles, TellsItsWorkspace) {
  const probes::Threads threads(4, ThreadPolicyAll);
  const auto [qr, ql, lq, rq] = kRoutines<double>;
  EXPECT_EQ(AskWorkspace(qr, 1000, 1000), 65536);
  EXPECT_EQ(AskWorkspace(qr, 600, 900), 36288);
  EXPECT_EQ(AskWorkspace(qr, 500, 125), 78125);
  EXPECT_EQ(AskWorkspace(ql, 600, 900), 36288);
  EXPECT_EQ(AskWorkspace(lq, 600, 900), 28800);
  EXPECT_EQ(AskWorkspace(rq, 600, 900), 28800);
}

/// Single precision can't hold the squares of these columns.
TEST(QrOfFloats, FactorsColumnsOfAnySize) {
  const probes::Threads threads(4);
  auto a = RandomMatrix<float>(600, 400, 600);
  for (int i = 0; i < a.rows; ++i) {
    a(i, 1) *= 1e10f;
    a(i, 2) *= 1e30f;
  }
  const Routine<float>& qr = kRoutines<float>[0];
  const auto expected = Factor(qr, qr.reference, a), actual = Factor(qr, qr.own, a);
  for (int j = 0; j < a.columns; ++j) {
    const auto column = [&](const TestMatrix<float>& x) {
      return std::vector<float>(&x.data[j * a.ld], &x.data[j * a.ld] + a.ld);
    };
    EXPECT_LE(Difference(column(actual.a), column(expected.a)), kRounding) << "column " << j;
  }
}

TYPED_TEST(Qr, ReportsTheFirstFault) {
  struct Example {
    int null;  ///< the position of a NULL argument
    int m, n, lda, lwork, badArgument;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto& [null, m, n, lda, lwork, badArgument] : {Example{1, 2, 2, 2, 2, 1},
                                                              {2, 2, 2, 2, 2, 2},
                                                              {3, 2, 2, 2, 2, 3},
                                                              {4, 2, 2, 2, 2, 4},
                                                              {5, 2, 2, 2, 2, 5},
                                                              {6, 2, 2, 2, -1, 6},
                                                              {7, 2, 2, 2, 2, 7},
                                                              {0, -1, 2, 2, 2, 1},
                                                              {0, 2, -1, 2, 2, 2},
                                                              {0, 2, 2, 1, 2, 4},
                                                              {0, 2, 2, 2, 1, 7},
                                                              {0, -1, 2, 0, 2, 4},
                                                              {0, -1, 2, 0, -1, 1},
                                                              {0, -1, -1, 1, 0, 7}}) {
      TypeParam a[4] = {}, tau[2] = {}, work[2] = {};
      const auto pass = [&, null = null](int position, auto* argument) {
        return position == null ? nullptr : argument;
      };
      ExpectReport<TypeParam>(routine.name, badArgument, null != 0, [&](int* info) {
        routine.own(pass(1, &m), pass(2, &n), pass(3, a), pass(4, &lda), pass(5, tau),
                    pass(6, work), pass(7, &lwork), info);
      });
    }
  }
}

}  // namespace
}  // namespace qlapack
