#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "lapack/reduction/sytrd_2stage.h"
#include "qlapack.h"
#include "support/blas.h"
#include "support/eigenpairs.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class TwoStages : public testing::Test {};
TYPED_TEST_SUITE(TwoStages, Precisions);

template <class T>
constexpr auto kReduce = PerPrecision<T>(ssytrd_2stage_, dsytrd_2stage_, chetrd_2stage_,
                                         zhetrd_2stage_);

template <class T>
struct Result {
  explicit Result(const TestMatrix<T>& matrix)
      : a(matrix), d(matrix.columns), e(matrix.columns), tau(matrix.columns) {}

  TestMatrix<T> a;
  std::vector<Real<T>> d, e;
  std::vector<T> tau, hous2;
  T work = 0;
  int info = 99;

  /// Q, n x n, where the call has put it.
  TestMatrix<T> Q(char vect) const {
    if (vect == 'V') return a;
    TestMatrix<T> q(a.columns, a.columns, a.columns);
    std::copy_n(hous2.begin(), q.data.size(), q.data.begin());
    return q;
  }
};

/// The lengths that a call asks for.
template <class T>
std::pair<double, double> Query(char vect, char uplo, int n) {
  const int query = -1, any = 1, lda = std::max(1, n);
  T hous2 = 0, work = 0;
  int info = 99;
  kReduce<T>(&vect, &uplo, &n, nullptr, &lda, nullptr, nullptr, nullptr, &hous2, &query, &work,
             &any, &info);
  EXPECT_EQ(info, 0);
  return {std::real(hous2), std::real(work)};
}

template <class T>
Result<T> Reduce(char vect, Triangle triangle, const TestMatrix<T>& a) {
  Result<T> x(Stored(triangle, a));
  const auto [lhous2, lwork] = Query<T>(vect, char(triangle), a.columns);
  const int hous2Length = lhous2, workLength = lwork;
  const T guard = 7;
  x.hous2.assign(hous2Length + 1, guard);
  std::vector<T> work(workLength + 1, guard);
  kReduce<T>(&vect, fortran::Letter(triangle), &a.columns, x.a.data.data(), &a.ld, x.d.data(),
             x.e.data(), x.tau.data(), x.hous2.data(), &hous2Length, work.data(), &workLength,
             &x.info);
  EXPECT_EQ(x.hous2.back(), guard);
  EXPECT_EQ(work.back(), guard);
  x.work = work[0];
  return x;
}

/// The eigenvalues of T.
template <class R>
std::vector<R> ValuesOf(std::vector<R> d, std::vector<R> e) {
  EXPECT_EQ(lapack::Sterf(d.size(), d.data(), e.data()), 0);
  return d;
}

template <class T>
void Check(const TestMatrix<T>& a) {
  const double allowed = 20 + std::sqrt(a.columns);
  std::vector<Real<T>> values;
  for (const Triangle triangle : {Triangle::Lower, Triangle::Upper}) {
    for (const char vect : {'N', 'V', 'U'}) {
      SCOPED_TRACE(testing::Message()
                   << "n = " << a.columns << ", " << char(triangle) << ", " << vect);
      const Result<T> x = Reduce(vect, triangle, a);
      EXPECT_EQ(x.info, 0);
      if (vect != 'N') {
        EXPECT_LE(ReductionResidual(a, x.Q(vect), x.d, x.e), allowed);
      }
      if (vect != 'V') {
        EXPECT_TRUE(HasSameBits(x.a, Stored(triangle, x.a))) << "the other triangle has changed";
      }
      if (values.empty()) values = ValuesOf(x.d, x.e);
      // Two reductions in one stage, in different orders, differ by up to a quarter of n.
      EXPECT_LE(Difference(ValuesOf(x.d, x.e), values), 20 + a.columns / 2);
    }
  }
}

TYPED_TEST(TwoStages, GiveASimilarTridiagonalMatrixAndItsVectors) {
  for (const int threads : {1, 4}) {
    const probes::Threads scope(threads);
    // Bands are 32 to 64 elements wide: some of these matrices have no more, or one row.
    for (const int n : {1, 2, 33, 49, 65, 130}) Check(RandomHermitian<TypeParam>(n));
  }
}

/// Callers may know the least lengths without asking, and TAU has no element for the first rows.
TYPED_TEST(TwoStages, WorkWithTheLeastWorkspace) {
  using T = TypeParam;
  const int n = 40, lhous2 = n * n, lwork = n;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  for (const char vect : {'N', 'V', 'U'}) {
    Result<T> x(Stored(Triangle::Lower, a));
    const T guard = 7;
    std::vector<T> tau(1, guard), work(lwork + 1, guard);
    x.hous2.assign(lhous2 + 1, guard);
    kReduce<T>(&vect, "L", &n, x.a.data.data(), &a.ld, x.d.data(), x.e.data(), tau.data(),
               x.hous2.data(), &lhous2, work.data(), &lwork, &x.info);
    EXPECT_EQ(x.info, 0);
    EXPECT_EQ(work.back(), guard);
    EXPECT_EQ(x.hous2.back(), guard);
    EXPECT_EQ(tau.back(), guard);
    if (vect != 'N') {
      EXPECT_LE(ReductionResidual(a, x.Q(vect), x.d, x.e), 30) << vect;
    }
  }
}

/// The same in two stages, whatever the order.
template <class T>
bool ReduceByPlan(const TwoStagePlan& plan, Triangle triangle, const TestMatrix<T>& a, Result<T>& x,
                  bool mayUseA) {
  const int n = a.columns;
  x.hous2.assign(n * n, T(0));
  return ReduceInTwoStages(triangle, n, x.a.data.data(), a.ld, x.d.data(), x.e.data(), x.tau.data(),
                           x.hous2.data(), mayUseA, plan);
}

TYPED_TEST(TwoStages, WorkWithAnyPlan) {
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(60);
  // Groups of reflectors that are wider than the band would be applied in the wrong order.
  for (const TwoStagePlan& plan :
       {TwoStagePlan{1, 32, 1, 48}, {3, 8, 1, 11}, {2, 16, 3, 3}, {4, 24, 2, 16}, {4, 64, 1, 8}}) {
    for (const Triangle triangle : {Triangle::Lower, Triangle::Upper}) {
      SCOPED_TRACE(testing::Message() << "band " << plan.band << ", " << char(triangle));
      Result<TypeParam> x(Stored(triangle, a));
      if constexpr (kIsComplex<TypeParam>) {  // which count nothing
        for (int i = 0; i < a.rows; ++i) x.a(i, i).imag(1000);
      }
      EXPECT_TRUE(ReduceByPlan(plan, triangle, a, x, plan.threads == 3));
      EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30);
    }
  }
}

/// Squares of such elements overflow or vanish.
TYPED_TEST(TwoStages, ScaleExtremeMatrices) {
  using T = TypeParam;
  using R = Real<T>;
  const int n = 60;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  Result<T> expected(a);
  EXPECT_TRUE(ReduceByPlan({1, 8, 1, 8}, Triangle::Lower, a, expected, false));
  const int half = std::numeric_limits<R>::max_exponent / 2;
  for (const int exponent : {half + 20, -half - 20}) {
    const R factor = std::ldexp(R(1), exponent);
    TestMatrix<T> scaled = a;
    for (T& element : scaled.data) element *= factor;
    Result<T> x(scaled);
    std::feclearexcept(FE_ALL_EXCEPT);
    EXPECT_TRUE(ReduceByPlan({1, 8, 1, 8}, Triangle::Lower, scaled, x, false));
    EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), 0);
    for (R& element : x.d) element /= factor;
    for (R& element : x.e) element /= factor;
    EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30) << exponent;
  }
}

TYPED_TEST(TwoStages, GiveTheSameBitsInEveryRun) {
  ExpectTheSameBitsInEveryRun(RandomHermitian<TypeParam>(170), [](TestMatrix<TypeParam>& a) {
    Result<TypeParam> x(a);
    EXPECT_TRUE(ReduceByPlan({4, 16, 2, 16}, Triangle::Lower, a, x, false));
    a = x.Q('U');
  });
}

TYPED_TEST(TwoStages, WorkInsideParallelRegionsAndWhenMemoryIsShort) {
  using T = TypeParam;
  const TestMatrix<T> a = RandomHermitian<T>(120);
  const probes::Threads scope(4);
  const TwoStagePlan plan = {4, 16, 1, 16};
  InsideParallelRegions([&] {
    Result<T> x(a);
    EXPECT_TRUE(ReduceByPlan(plan, Triangle::Lower, a, x, false));
    EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30);
  });
  WithEachAllocationFailing([&] {
    Result<T> x(a);
    const bool isDone = ReduceByPlan(plan, Triangle::Lower, a, x, false);
    if (isDone) {
      EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30);
    }
    const std::vector<std::string> messages = probes::TakeMessages();
    EXPECT_EQ(messages.size(), isDone ? 0u : 1u);
    for (const std::string& text : messages) {
      EXPECT_TRUE(text.starts_with("SYTRD_2STAGE_ORV_THREAD")) << text;
    }
  });
  const TestMatrix<T> large = RandomHermitian<T>(250);  // its work memory outgrows the stack
  for (const char vect : {'V', 'U'}) {
    WithEachAllocationFailing([&] {
      const Result<T> x = Reduce(vect, Triangle::Lower, large);
      EXPECT_EQ(x.info, 0);
      EXPECT_LE(ReductionResidual(large, x.Q(vect), x.d, x.e), 30);
    });
  }
}

// Drivers of the reference LAPACK, which know the workspace without asking for it.
extern "C" {
void ssyev_2stage_(const char*, const char*, const int*, float*, const int*, float*, float*,
                   const int*, int*, std::size_t, std::size_t);
void dsyev_2stage_(const char*, const char*, const int*, double*, const int*, double*, double*,
                   const int*, int*, std::size_t, std::size_t);
void cheev_2stage_(const char*, const char*, const int*, std::complex<float>*, const int*, float*,
                   std::complex<float>*, const int*, float*, int*, std::size_t, std::size_t);
void zheev_2stage_(const char*, const char*, const int*, std::complex<double>*, const int*, double*,
                   std::complex<double>*, const int*, double*, int*, std::size_t, std::size_t);
}

TYPED_TEST(TwoStages, ServeTheDriversOfTheReference) {
  using T = TypeParam;
  constexpr auto kSyev =
      PerPrecision<T>(ssyev_2stage_, dsyev_2stage_, cheev_2stage_, zheev_2stage_);
  const probes::Threads scope(8);
  const int n = 200;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  const Result<T> reduced = Reduce('N', Triangle::Lower, a);
  TestMatrix<T> copy = a;
  std::vector<Real<T>> values(n), rwork(3 * n);
  std::vector<T> work(1);
  int info = 99;
  const auto call = [&](int lwork) {
    if constexpr (kIsComplex<T>) {
      kSyev("N", "L", &n, copy.data.data(), &a.ld, values.data(), work.data(), &lwork, rwork.data(),
            &info, 1, 1);
    } else {
      kSyev("N", "L", &n, copy.data.data(), &a.ld, values.data(), work.data(), &lwork, &info, 1, 1);
    }
  };
  call(-1);
  work.resize(static_cast<std::size_t>(std::real(work[0])));
  call(work.size());
  EXPECT_EQ(info, 0);
  EXPECT_LE(Difference(values, ValuesOf(reduced.d, reduced.e)), 100);
}

TEST(TwoStageWorkspace, IsAsLongAsDocumented) {
  using Lengths = std::pair<double, double>;
  const probes::Threads scope(4);
  EXPECT_EQ(Query<double>('N', 'L', 1000), Lengths(4000, 164176));
  EXPECT_EQ(Query<double>('V', 'L', 1000), Lengths(1000000, 246800));
  EXPECT_EQ(Query<double>('n', 'U', 1), Lengths(4, 4));
  EXPECT_EQ(Query<double>('U', 'L', 50000).first, 2.5e9);  // more than LHOUS2 can tell
}

TYPED_TEST(TwoStages, ReportBadArguments) {
  using T = TypeParam;
  struct Case {
    int badArgument;
    char vect, uplo;
    int n, lda, lhous2, lwork;
  };
  constexpr Case kCases[] = {{1, 'X', 'X', -1, 0, 0, 0},
                             {2, 'N', 'X', -1, 0, 0, 0},
                             {3, 'N', 'U', -1, 0, 0, 0},
                             {5, 'V', 'L', 2, 1, 0, 0},
                             {10, 'N', 'L', 9, 9, 35, 0},
                             {10, 'V', 'L', 9, 9, 80, 0},
                             {10, 'U', 'L', 46341, 46341, std::numeric_limits<int>::max(), 0},
                             {12, 'U', 'L', 9, 9, 81, 0}};
  T a[1], tau[1], hous2[1], work[1];
  Real<T> d[1], e[1];
  const auto expect = [&](const Case& x, bool isNull, T* matrix) {
    ExpectReport<T>(kIsComplex<T> ? "HETRD_2STAGE" : "SYTRD_2STAGE", x.badArgument, isNull,
                    [&](int* info) {
                      kReduce<T>(&x.vect, &x.uplo, &x.n, matrix, &x.lda, d, e, tau, hous2,
                                 &x.lhous2, work, &x.lwork, info);
                    });
  };
  for (const Case& x : kCases) expect(x, false, a);
  expect({4, 'N', 'L', 2, 2, 8, 1000}, true, nullptr);
}

}  // namespace
}  // namespace qlapack
