// ?GEQRF, ?GEQLF, ?GELQF and ?GERQF against the reference routines.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>
#include <limits>
#include <numbers>

#include "frame/reference.h"
#include "lapack/qr/blocks.h"
#include "qlapack.h"
#include "support/hard_matrices.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class Qr : public testing::Test {};
TYPED_TEST_SUITE(Qr, Precisions);

// A routine under test beside the one that it is compared with. isRow is set where the reflectors
// act on rows, which makes the least workspace m elements instead of n.
template <class T>
struct Routine {
  const char* name;
  fortran::QrfCall<T>* own;
  fortran::QrfCall<T>* reference;
  bool isRow;
};

// The order matters: tests pick GEQRF as element 0, SeenAsQr takes odd positions for the backward
// routines, and ErrorsOf finds the routine that forms Q by the same position.
template <class T>
const Routine<T> kRoutines[] = {
    {"GEQRF", PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_), fortran::geqrf_reference<T>,
     false},
    {"GEQLF", PerPrecision<T>(sgeqlf_, dgeqlf_, cgeqlf_, zgeqlf_), fortran::geqlf_netlib<T>, false},
    {"GELQF", PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_), fortran::gelqf_netlib<T>, true},
    {"GERQF", PerPrecision<T>(sgerqf_, dgerqf_, cgerqf_, zgerqf_), fortran::gerqf_netlib<T>, true}};

// What a call leaves behind: the matrix with the triangle and the reflectors in place of A, their
// factors tau, and the workspace size that the routine wrote to work[0].
template <class T>
struct Factored {
  TestMatrix<T> a;
  std::vector<T> tau;
  int workspace;
};

/// Calls with the least workspace.
template <class T>
Factored<T> Factor(const Routine<T>& routine, fortran::QrfCall<T>* call, TestMatrix<T> a) {
  // For 40 x 30 this is 30 for GEQRF and 40 for GELQF. Empty matrices still need one element, as
  // LAPACK asks for at least 1.
  const int least = std::max(1, routine.isRow ? a.rows : a.columns);
  std::vector<T> tau(std::max(1, std::min(a.rows, a.columns))), work(least);
  // Guards around the matrix. The installed BLAS reads on after the last element of a strided
  // vector, here of a row.
  const T guard = 7;
  // A row is read in strides of ld, so sixteen further elements of it reach 16 * ld behind the
  // end. With ld = 43 the rear guard has 16 * 43 + 64 = 752 elements.
  const std::int64_t before = 64, behind = 16 * std::int64_t{a.ld} + 64;
  a.data.insert(a.data.begin(), before, guard);
  a.data.insert(a.data.end(), behind, guard);
  // A routine that forgets to set info is noticed, since -1 is not the 0 expected below.
  int info = -1;
  call(&a.rows, &a.columns, &a.data[before], &a.ld, tau.data(), work.data(), &least, &info);
  EXPECT_EQ(info, 0);
  // Reading the guards is allowed, but writing is not: an element that no longer equals 7 lowers
  // one of these counts.
  EXPECT_EQ(std::count(a.data.begin(), a.data.begin() + before, guard), before);
  EXPECT_EQ(std::count(a.data.end() - behind, a.data.end(), guard), behind);
  // Without the guards, the data are again ld * columns elements from the first one on, as the
  // comparisons expect.
  a.data.erase(a.data.end() - behind, a.data.end());
  a.data.erase(a.data.begin(), a.data.begin() + before);
  return {a, tau, static_cast<int>(std::real(work[0]))};
}

// Makes a workspace query, lwork = -1, which has to leave A and tau alone, as they are NULL here.
// m is passed as lda too, so a matrix without rows comes with lda = 0, and the query has to accept
// that as well.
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

// Compares the reflectors and tau with the reference, not just R. The routine must therefore
// choose the same signs as the reference; another valid factorization would fail. The expected
// result comes from the caller, which can reuse it for many settings.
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
    for (const auto [m, n] : {Shape{0, 5},
                              {5, 0},
                              {1, 1},
                              {40, 30},
                              {107, 211},
                              {211, 107},
                              {150, 150},
                              {600, 41},
                              {2, 150},
                              {150, 2},
                              {7, 1},
                              {4, 1},
                              {1, 300},
                              {300, 1},
                              {5003, 3},
                              {33, 700},
                              {700, 33}}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      // The leading dimension exceeds the number of rows by three, so that code that mixes up the
      // two gives wrong results.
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
    for (const auto [m, n] :
         {Shape{303, 455}, {455, 303}, {303, 303}, {901, 130}, {130, 901}, {35, 3001}}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      const auto a = RandomMatrix<TypeParam>(m, n, m);
      const auto first = Factor(routine, routine.own, a);
      const auto expected = Factor(routine, routine.reference, a);
      EXPECT_LE(Difference(first.a.data, expected.a.data), kRounding);
      EXPECT_LE(Difference(first.tau, expected.tau), kRounding);
      // The size reported after a factorization with the least workspace has to be the one that a
      // query tells, not the one that was passed.
      EXPECT_EQ(first.workspace, AskWorkspace(routine, m, n));
      // For the square shape, 303 x 303, a second run with the same four threads has to repeat the
      // first bit by bit. The comparison with the reference above allows for rounding.
      if (m == n) {
        EXPECT_TRUE(HasSameBits(first.a, Factor(routine, routine.own, a).a));
      }
    }
  }
}

TEST(QrOfDoubles, FactorsWideMatricesInOneRegion) {
  using T = double;
  const probes::Threads threads(4);
  constexpr int order = 255, others = 4900;  // the square part is for several threads, too
  for (const Routine<T>& routine : {kRoutines<T>[0], kRoutines<T>[3]}) {
    SCOPED_TRACE(routine.name);
    // GEQRF gets 255 x 5155 and GERQF the turned shape, 5155 x 255, so both have 255 reflectors
    // and far more vectors to apply them to.
    const auto a = routine.isRow ? RandomMatrix<T>(order + others, order, order + others)
                                 : RandomMatrix<T>(order, order + others, order);
    const auto expected = Factor(routine, routine.reference, a);
    // Drops the regions counted so far, which may include some of the reference, so that the count
    // below is that of the one call between.
    probes::TakeRegions();
    ExpectAsReference(routine, expected, a);
    EXPECT_EQ(probes::TakeRegions(), 1);
  }
}

/// Wide ones, which are factored by block columns of their own, are for much larger matrices, and
/// narrow ones for more threads.
TEST(QrOfDoubles, FactorsPanelsOfAnyWidth) {
  using T = double;
  const probes::Threads threads(3);
  constexpr int m = 220, n = 200;
  const auto a = RandomMatrix<T>(m, n, m);
  for (const bool isBackward : {false, true}) {
    // false and true serve as positions 0 and 1 in kRoutines, which are GEQRF and GEQLF.
    const Routine<T>& routine = kRoutines<T>[isBackward];
    const auto expected = Factor(routine, routine.reference, a);
    for (const int width : {8, WidePanels<T>::kWidth}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", width " << width);
      // Factoring works in place, so each width starts from a fresh copy of A. There are n = 200
      // reflectors, the smaller dimension. The workspace is not compared and stays 0.
      Factored<T> actual = {a, std::vector<T>(n), 0};
      ASSERT_TRUE(FactorByBlocks(View<T>{actual.a.data.data(), m, n, m}, isBackward,
                                 actual.tau.data(), {3, width, 2}));
      EXPECT_LE(Difference(actual.a.data, expected.a.data), kRounding);
      EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
    }
  }
}

TYPED_TEST(Qr, NeedsNeitherMemoryNorThreads) {
  const probes::Threads threads(4, ThreadPolicyAll);
  struct Shape {
    int m, n;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto [m, n] : {Shape{500, 50}, {150, 100}, {30, 700}}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << m << " x " << n);
      const auto a = RandomMatrix<TypeParam>(m, n, m);
      const auto expected = Factor(routine, routine.reference, a);
      // The reference has been computed by now, so that only the comparison and the routine under
      // test run under the conditions below.
      const auto check = [&] { ExpectAsReference(routine, expected, a); };
      WithEachAllocationFailing(check);
      InsideParallelRegions(check);
    }
  }
}

TEST(QrOfDoubles, TellsItsWorkspace) {
  const probes::Threads threads(4, ThreadPolicyAll);
  // The names follow the order of kRoutines.
  const auto [qr, ql, lq, rq] = kRoutines<double>;
  // Exact numbers, so a change to how the size is chosen shows here. They depend on the shape and
  // the number of threads, and the backward routines ask for as much as their forward partners.
  EXPECT_EQ(AskWorkspace(qr, 1000, 1000), 65536);
  EXPECT_EQ(AskWorkspace(qr, 600, 900), 36288);
  EXPECT_EQ(AskWorkspace(qr, 500, 125), 78125);
  EXPECT_EQ(AskWorkspace(ql, 600, 900), 36288);
  EXPECT_EQ(AskWorkspace(lq, 600, 900), 28800);
  EXPECT_EQ(AskWorkspace(rq, 600, 900), 28800);

  // With one thread it is 32 times the least workspace: 900 * 32 = 28800 for the columns and 600 *
  // 32 = 19200 for the rows.
  const probes::Threads one(1);
  EXPECT_EQ(AskWorkspace(qr, 600, 900), 28800);
  EXPECT_EQ(AskWorkspace(lq, 600, 900), 19200);
}

TYPED_TEST(Qr, FactorsSmallMatricesWithoutThreadsOrMemory) {
  const probes::Threads threads(4);
  const auto factor = [](const Routine<TypeParam>& routine, int m, int n) {
    const auto a = RandomMatrix<TypeParam>(m, n, m + 1);
    probes::TakeRegions();
    // Failing starts with the first allocation, so a routine that tried to get memory could not
    // hide it behind a success. Both counters are read before the reference runs, because that one
    // is free to allocate or to start threads.
    probes::FailAllocationsFrom(1);
    const auto actual = Factor(routine, routine.own, a);
    EXPECT_EQ(probes::StopFailing(), 0);
    EXPECT_EQ(probes::TakeRegions(), 0);
    const auto expected = Factor(routine, routine.reference, a);
    EXPECT_LE(Difference(actual.a.data, expected.a.data), kRounding);
    EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const int n : {1, 2, 3, 4, 5, 7, 8, 9, 12, 16, 17, 25, 33, 50}) {
      SCOPED_TRACE(testing::Message() << routine.name << ", " << n);
      factor(routine, n, n);
      // With n = 50 these are 50 x 103 and 103 x 50, so each order is tried with the longer side
      // in either direction.
      factor(routine, n, 2 * n + 3);
      factor(routine, 2 * n + 3, n);
    }
  }
}

// ?GGEV factors a matrix alone or with more columns beside it, and its eigenvalues should agree.
TYPED_TEST(Qr, GivesSmallMatricesTheSameBitsWithMoreColumnsBesideThem) {
  using T = TypeParam;
  const Routine<T>& geqrf = kRoutines<T>[0];
  for (int n = 1; n <= 10; ++n) {
    const TestMatrix<T> wide = RandomMatrix<T>(n, n + 10, n);
    TestMatrix<T> square(n, n, n);
    // Columns are stored one after the other with leading dimension n, so the first n * n elements
    // are the square part. For n = 4, those are 16 of 56.
    std::copy_n(wide.data.begin(), n * n, square.data.begin());
    std::vector<T> expected = Factor(geqrf, geqrf.own, wide).a.data;
    // Cuts off the ten further columns. What is left has to be equal without any tolerance,
    // although the routine may treat a wider matrix in another way.
    expected.resize(n * n);
    EXPECT_EQ(Factor(geqrf, geqrf.own, square).a.data, expected) << n;
  }
}

TYPED_TEST(Qr, AsksForWorkspaceThatSuffices) {
  struct Shape {
    int m, n;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    for (const auto [m, n] : {Shape{0, 0}, {0, 700}, {700, 0}, {30, 0}, {0, 30}, {1, 7}, {7, 1}}) {
      // Even where the matrix is empty, the answer must be valid as lwork: at least 700 for GEQRF
      // of 0 x 700, but at least 1 for GELQF.
      EXPECT_GE(AskWorkspace(routine, m, n), std::max(1, routine.isRow ? m : n))
          << routine.name << ", " << m << " x " << n;
    }
  }
}

/// Elements whose squares are too large or too small, also beside others. A program may trap
/// overflow.
TYPED_TEST(Qr, FactorsColumnsOfAnySize) {
  using R = Real<TypeParam>;
  constexpr R kLargest = std::numeric_limits<R>::max(), kLeast = std::numeric_limits<R>::min();
  // Squares of the second and third overflow, the square of the fourth falls below the least
  // normal number, and those of the last two vanish. The elements themselves are normal numbers.
  const R sizes[] = {1,
                     kLargest / 1000,
                     std::sqrt(kLargest) * 10,
                     std::sqrt(kLeast) / 10,
                     std::pow(kLeast, R(0.8)),
                     kLeast * 1000};
  struct Shape {
    int m, n;
  };
  const Routine<TypeParam>& qr = kRoutines<TypeParam>[0];
  // In the first matrix, all of them are small.
  for (const auto [m, n] : {Shape{9, 3}, {9, 6}, {100, 40}, {40, 100}, {600, 400}, {3000, 60}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    // With m = 9, columns 0 to 2 get the sizes at 3, 4 and 5, and three more columns go on with
    // those at 0, 1 and 2.
    const auto sizeOf = [&](int j) { return sizes[(m + j) % std::size(sizes)]; };
    const auto plain = RandomMatrix<TypeParam>(m, n, m);
    auto a = plain;
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < m; ++i) a(i, j) *= sizeOf(j);
    }
    // Scaling columns by D turns A = Q R into A D = Q (R D): Q and tau stay, and column j of R is
    // scaled like that of A. The reference thus works on the plain matrix and needs no large or
    // small numbers.
    const auto expected = Factor(qr, qr.reference, plain);
    // The flag is sticky, so it is cleared right before the call. It would tell of an overflow
    // even if the routine had repaired the result afterwards.
    std::feclearexcept(FE_OVERFLOW);
    const auto actual = Factor(qr, qr.own, a);
    EXPECT_EQ(std::fetestexcept(FE_OVERFLOW), 0);
    EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
    for (int j = 0; j < n; ++j) {
      std::vector<TypeParam> r, expectedR;
      // Only the part in R is divided by the size of its column. Reflectors do not change with it,
      // and in wide matrices R ends at row m - 1.
      for (int i = 0; i <= std::min(j, m - 1); ++i) {
        r.push_back(actual.a(i, j) / sizeOf(j));
        expectedR.push_back(expected.a(i, j));
      }
      EXPECT_LE(Difference(r, expectedR), kRounding) << "column " << j;
    }
  }
}

/// Elements below the diagonal whose squares vanish are to be reflected nevertheless.
TYPED_TEST(Qr, ReflectsTinyElements) {
  using T = TypeParam;
  // The squares, 1e-50 and 1e-340, are zero even as subnormal numbers of their type.
  const Real<T> tiny = std::is_same_v<Real<T>, float> ? 1e-25 : 1e-170;
  for (const int m : {2, 9, 40, 70000}) {
    const probes::Threads threads(3);
    SCOPED_TRACE(m);
    TestMatrix<T> a = RandomMatrix<T>(m, 2, m);
    for (int j = 0; j < 2; ++j) {
      // With 1 above tiny elements, beta is -1 and tau = (beta - 1) / beta = 2. A routine that
      // took the sum of squares for zero would skip the reflection and return tau = 0.
      a(0, j) = 1;
      for (int i = 1; i < m; ++i) a(i, j) *= tiny;
    }
    const auto expected = Factor(kRoutines<T>[0], kRoutines<T>[0].reference, a);
    const auto actual = Factor(kRoutines<T>[0], kRoutines<T>[0].own, a);
    EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
    // This element is tiny itself, about the second column less the first one. It is therefore
    // measured by its own size, with a wider tolerance for what cancels in the subtraction.
    EXPECT_LE(std::abs(actual.a(1, 1) - expected.a(1, 1)), 1e-4 * std::abs(expected.a(1, 1)));
  }
}

/// So are large ones far apart, which members of a team find for themselves.
TYPED_TEST(Qr, FactorsFiniteColumnsOfLargestElements) {
  using T = TypeParam;
  const probes::Threads threads(4);
  const int m = 100000, n = 3;
  const auto plain = RandomMatrix<T>(m, n, m);
  TestMatrix<T> a = plain;
  // The norm of the two is sqrt(2) / 2 of the largest number and so finite, though the square of
  // each overflows. Being almost the whole length apart, they test that the scaling found for
  // separate parts is put together properly.
  for (const int i : {10, m - 10}) a(i, 1) = std::numeric_limits<Real<T>>::max() / 2;
  const auto actual = Factor(kRoutines<T>[0], kRoutines<T>[0].own, a);
  // ASSERT ends the test at the first bad element instead of reporting up to 300000 of them.
  for (const T& x : actual.a.data) ASSERT_TRUE(std::isfinite(std::abs(x)));
}

/// The last row of a wide matrix has nothing below it that a NaN could be reflected with.
TYPED_TEST(Qr, KeepsColumnsCleanOfNaN) {
  using T = TypeParam;
  if (kIsComplex<T>) GTEST_SKIP() << "there, the diagonal element becomes real";
  for (const int m : {5, 30, 60}) {
    // Half as many columns again lie to the right of the square part. For m = 5 these are columns
    // 5 and 6, and they have to stay free of NaN.
    const int n = m + m / 2;
    TestMatrix<T> a = RandomMatrix<T>(m, n, m);
    // The NaN is in the last column that has a reflector. For real numbers that reflector is the
    // identity, with tau = 0, so nothing of the column may reach those behind it.
    a(2, m - 1) = std::numeric_limits<Real<T>>::quiet_NaN();
    const auto actual = Factor(kRoutines<T>[0], kRoutines<T>[0].own, a);
    for (int j = 0; j < n; ++j) {
      // A sum is NaN as soon as one element is, so one number tells about the whole column.
      T sum = 0;
      for (int i = 0; i < m; ++i) sum += actual.a(i, j);
      EXPECT_EQ(std::isnan(std::abs(sum)), j == m - 1) << m << ", column " << j;
    }
  }
}

/// A reflector I - tau v v^H is unitary if |tau|^2 v^H v = 2 Re tau. Long sums have to be exact
/// enough for that.
TYPED_TEST(Qr, LeavesUnitaryReflectorsInLongMatrices) {
  const probes::Threads threads(4);
  const int m = 300000, n = 10;
  auto a = RandomMatrix<TypeParam>(m, n, m);
  for (int j = 0; j < n; ++j) {
    // Rows fade evenly from 1 to nearly 1e-10, with 1e-5 in the middle, so the sums have terms of
    // very different size.
    for (int i = 0; i < m; ++i) a(i, j) *= std::pow(1e-10, double(i) / m);
  }
  const auto [factors, tau, workspace] =
      Factor(kRoutines<TypeParam>[0], kRoutines<TypeParam>[0].own, a);
  for (int j = 0; j < n; ++j) {
    // The first element of v is 1 and is not stored, as its place holds the diagonal of R. The sum
    // starts with its square and is kept in long double to add little error of its own.
    long double square = 1;
    for (int i = j + 1; i < m; ++i)
      square += std::norm(std::complex<double>(factors.data[i + std::int64_t{j} * m]));
    // Zero for a unitary reflector: with tau = 1 and v^H v = 2, it is 1 * 2 - 2 * 1. The identity,
    // tau = 0, passes too.
    const double error = std::norm(std::complex<double>(tau[j])) * square - 2 * std::real(tau[j]);
    EXPECT_LE(std::abs(error) / std::numeric_limits<Real<TypeParam>>::epsilon(), 20)
        << "column " << j;
  }
}

TYPED_TEST(Qr, ReportsTheFirstFault) {
  struct Example {
    int null;  ///< the position of a NULL argument
    int m, n, lda, lwork, badArgument;
  };
  for (const Routine<TypeParam>& routine : kRoutines<TypeParam>) {
    // With several faults, the highest position is the one to report: a bad lda goes before a bad
    // m, and a bad lwork before both dimensions. In a query, lda = 0 is not reported, but a
    // negative m or a NULL work is.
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
      // Positions count from 1, so null = 0 lets every argument through. The binding is copied
      // into a variable of the lambda, because not every compiler lets a lambda capture a
      // structured binding.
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

/// A sum of products, as exact as in twice the precision: what rounding takes away is added, too.
class ExactSum {
 public:
  // Multiplies without conjugating; callers that want an inner product pass Conj(x). Each part of
  // the result takes two real products, which are added separately so that neither loses its
  // rounding error.
  void Add(std::complex<double> x, std::complex<double> y) {
    real_.Add(x.real(), y.real());
    real_.Add(-x.imag(), y.imag());
    imag_.Add(x.real(), y.imag());
    imag_.Add(x.imag(), y.real());
  }
  std::complex<double> Total() const { return {real_.sum + real_.lost, imag_.sum + imag_.lost}; }

 private:
  struct Part {
    void Add(double x, double y) {
      const double product = x * y, before = sum;
      sum += product;
      const double added = sum - before;
      // The fma gives the rounding error of the product, the rest that of the addition. Adding 1
      // to 1e16 leaves sum = 1e16 and added = 0, so lost gets the 1. The order of operations
      // matters: a compiler that may reorder floating point arithmetic would reduce these terms to
      // zero.
      lost += std::fma(x, y, -product) + (before - (sum - added)) + (product - added);
    }
    double sum = 0, lost = 0;
  };
  Part real_, imag_;
};

/// The errors of A = Q R, in units of rounding: how far Q is from orthogonal, and the largest one
/// of a column of A beside that column.
struct Errors {
  double ofQ, ofColumns;
};

template <class T>
Errors ErrorsOf(const TestMatrix<T>& a, const TestMatrix<T>& q, const TestMatrix<T>& r) {
  double ofQ = 0, ofColumns = 0;
  for (int j = 0; j < a.columns; ++j) {
    // Q^H Q is Hermitian, so the pairs with k <= j are enough.
    for (int k = 0; k <= j; ++k) {
      ExactSum product;
      // Subtracting 1 within the exact sum leaves just the deviation of the squared length, before
      // it is rounded to double.
      if (k == j) product.Add(-1, 1);
      for (int i = 0; i < a.rows; ++i) product.Add(Conj(q(i, k)), q(i, j));
      ofQ = std::max(ofQ, std::abs(product.Total()));
    }
    double error = 0, size = 0;
    for (int i = 0; i < a.rows; ++i) {
      ExactSum rest;
      rest.Add(a(i, j), 1);
      // Stops at the diagonal: below it, r still holds reflectors, which are not part of R.
      for (int k = 0; k <= j; ++k) rest.Add(-q(i, k), r(k, j));
      error += std::norm(rest.Total());
      size += std::norm(std::complex<double>(a(i, j)));
    }
    ofColumns = std::max(ofColumns, std::sqrt(error / size));
  }
  constexpr double unit = std::numeric_limits<Real<T>>::epsilon();
  return {ofQ / unit, ofColumns / unit};
}

/// Each routine as Q R: rows are factored as columns, and backward ones from the far end.
template <class T>
class SeenAsQr {
 public:
  // The position is computed from the address, so the routine has to be an element of kRoutines
  // and not a copy. GEQLF at 1 and GERQF at 3 count as backward.
  explicit SeenAsQr(const Routine<T>& routine)
      : isRow_(routine.isRow), isBackward_((&routine - kRoutines<T>) % 2 == 1) {}

  /// What the routine is given for a matrix; and, once more, what its result stands for.
  TestMatrix<T> operator()(const TestMatrix<T>& a) const {
    const int m = a.rows, n = a.columns;
    TestMatrix<T> turned(isRow_ ? n : m, isRow_ ? m : n, isRow_ ? n : m);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < m; ++i) {
        // Reversing rows and columns turns a lower triangle into an upper one, and the conjugate
        // transpose turns L Q into Q R. Both undo themselves, so one operator serves both ways.
        // For GERQF and a 3 x 2 matrix, turned(0, 0) is Conj(a(2, 1)).
        const T x = isBackward_ ? a(m - 1 - i, n - 1 - j) : a(i, j);
        isRow_ ? turned(j, i) = Conj(x) : turned(i, j) = x;
      }
    }
    return turned;
  }

 private:
  const bool isRow_, isBackward_;
};

template <class T>
Errors ErrorsOf(const Routine<T>& routine, const TestMatrix<T>& a) {
  // Also the number of reflectors, so the matrix must have at least as many rows as columns.
  const int n = a.columns;
  const SeenAsQr<T> turn(routine);
  Factored<T> factored = Factor(routine, routine.own, turn(a));
  TestMatrix<T>& stored = factored.a;
  // R has to be copied out now, since forming Q overwrites the same storage.
  const TestMatrix<T> r = turn(stored);
  std::vector<T> work(n);
  int info = -1;
  constexpr auto kFormQ = std::array{PerPrecision<T>(sorgqr_, dorgqr_, cungqr_, zungqr_),
                                     PerPrecision<T>(sorgql_, dorgql_, cungql_, zungql_),
                                     PerPrecision<T>(sorglq_, dorglq_, cunglq_, zunglq_),
                                     PerPrecision<T>(sorgrq_, dorgrq_, cungrq_, zungrq_)};
  // Takes the routine that belongs to the factorization by its position. For rows, stored is n x
  // m, so n is the least workspace for all four.
  kFormQ[&routine - kRoutines<T>](&stored.rows, &stored.columns, &n, stored.data.data(),
                                  &stored.rows, factored.tau.data(), work.data(), &n, &info);
  EXPECT_EQ(info, 0);
  return ErrorsOf(a, turn(stored), r);
}

/// Orthogonal whatever the data are: that is what QR is for.
TYPED_TEST(Qr, IsExactOnHardData) {
  using T = TypeParam;
  for (unsigned seed = 0; seed < 12; ++seed) {
    const Routine<T>& routine = kRoutines<T>[seed % 4];
    SCOPED_TRACE(testing::Message() << routine.name << ", seed " << seed);
    TestMatrix<T> a = HardMatrix<T>::Make(1030 + 30 * seed, 2 + seed % 7, seed);
    // An early outlier makes a reflector that enlarges the columns behind, for the next to reduce.
    for (int j = 1; j < a.columns; ++j) a(2, j) = 1e9;
    // Four routines and three thread counts have no common divisor, so twelve seeds try each pair
    // once. GEQRF, for instance, gets seeds 0, 4 and 8 with 1, 2 and 3 threads.
    const probes::Threads scope(1 + seed % 3);
    const Errors errors = ErrorsOf(routine, a);
    // Far stricter than kRounding, because it measures the factors by what they must satisfy and
    // not by their distance from another rounded result.
    EXPECT_LE(errors.ofQ, 25);
    EXPECT_LE(errors.ofColumns, 25);
  }
}

/// Columns that change much in size while those before them are reflected: products that were made
/// earlier tell little about them.
TYPED_TEST(Qr, IsExactWhereColumnsCancel) {
  using T = TypeParam;
  using R = Real<T>;
  constexpr bool kIsSingle = std::is_same_v<R, float>;
  constexpr int m = 2048;
  TestMatrix<T> cosines(m, 8, m), unlike(m, 3, m);
  for (int i = 0; i < m; ++i) {
    double sum = 0;
    for (int j = 0; j < cosines.columns; ++j) {
      // These cosines are orthogonal to each other over the m rows and have equal length, so they
      // are the columns of Q up to scaling and sign.
      const double q = std::cos(std::numbers::pi * (i + 0.5) * (j + 1) / m);
      // R therefore has equal diagonal elements and -0.54 times them above. The last column has
      // the square 1 + 7 * 0.54^2 = 3.04 in units of q, and just 1 of it is left when its own turn
      // comes.
      cosines(i, j) = q - 0.54 * sum;
      sum += q;
    }
    unlike(i, 0) = 1;
    unlike(i, 1) = std::sin(1.0 * i * i);
    unlike(i, 2) = std::cos(i);
  }
  // One row outweighs the others in two columns but not in the first, so the first reflection
  // spreads it over these columns and the next one has to remove it.
  unlike(2, 1) = unlike(2, 2) = kIsSingle ? 1e5 : 1e9;
  const int unit = kIsSingle ? 40 : 300;
  const TestMatrix<T> matrices[] = {cosines,
                                    Graded(unlike, std::vector<int>(m), {unit, -unit, -unit}),
                                    WithHeavyRows(RandomMatrix<T>(m, 3, m), 1, unit, -unit)};
  for (const TestMatrix<T>& a : matrices) {
    for (const Routine<T>& routine : kRoutines<T>) {
      SCOPED_TRACE(testing::Message() << routine.name << ", matrix " << &a - matrices);
      const Errors errors = ErrorsOf(routine, a);
      EXPECT_LE(errors.ofQ, 25);
      EXPECT_LE(errors.ofColumns, 25);
    }
  }
}

/// The largest difference of two factorizations, in units of rounding of what each element is made
/// of: R(i,j) of sizes(i,j), and V(i,j) of sizes(i,j) / sizes(j,j).
template <class T>
double GradedDifference(const TestMatrix<T>& x, const TestMatrix<T>& y,
                        const TestMatrix<T>& sizes) {
  double largest = 0;
  for (int j = 0; j < x.columns; ++j) {
    for (int i = 0; i < x.rows; ++i) {
      // V(i, j) is an element of column j divided by one of the same column, so the unit of the
      // column cancels and just the ratio of the rows remains.
      const double size = std::real(sizes(i, j)) / (i > j ? std::real(sizes(j, j)) : 1);
      const double difference = Abs1(x(i, j) - y(i, j)) / size;
      // std::max(largest, NaN) would keep largest and hide the failure. Returned as it is, NaN
      // fails the comparison with the limit.
      if (std::isnan(difference)) return difference;
      largest = std::max(largest, difference);
    }
  }
  return largest / std::numeric_limits<Real<T>>::epsilon();
}

/// Light rows keep their digits beside heavy ones that come first, whatever the units of the
/// columns are.
TYPED_TEST(Qr, FactorsGradedMatricesAsTheReference) {
  using T = TypeParam;
  // Integer division drops the fraction: 90 percent is 115 of 128 for float and 921 of 1024 for
  // double.
  const auto percent = [](int x) { return x * std::numeric_limits<Real<T>>::max_exponent / 100; };
  /// In percent of the largest exponent.
  struct Grading {
    int heavyRows;  ///< if there are none, rows get lighter one by one
    int firstRow, lastRow, leastColumn, largestColumn;
  };
  constexpr Grading kGradings[] = {{0, 0, 0, -90, 90},   {0, 0, -75, -10, 90}, {0, 90, 15, -100, 0},
                                   {1, 35, -30, 0, 0},   {2, 90, 20, -50, 0},  {1, 0, -55, -32, 25},
                                   {3, -20, -85, 0, 100}};
  struct Shape {
    int m, n, threads;
  };
  unsigned seed = 0;
  for (const auto [m, n, threads] : {Shape{3, 2, 1},
                                     {9, 9, 1},
                                     {12, 3, 1},
                                     {50, 21, 1},
                                     {12, 70, 1},
                                     {1100, 8, 1},
                                     {1100, 10, 3},
                                     {400, 60, 3},
                                     {130, 110, 3}}) {
    const probes::Threads scope(threads, ThreadPolicyAll);
    TestMatrix<T> plain = RandomMatrix<T>(m, n, m);
    for (int i = 0; i < std::min(m, n); ++i) plain(i, i) += 3 * std::sqrt(n);  // no pivot is small
    for (const Grading& grading : kGradings) {
      // The seed is advanced once for each grading, when the lambda is made. Both calls below thus
      // scale with the same units, which sizes depends on.
      const auto grade = [&, seed = ++seed](const TestMatrix<T>& x) {
        const int first = percent(grading.firstRow), last = percent(grading.lastRow);
        // With heavy rows, the others all start at lastRow and the first ones are then
        // overwritten. {1, 35, -30, 0, 0} has row 0 at 35 percent and the rest at -30.
        std::vector<int> rows = Grades(m, grading.heavyRows > 0 ? last : first, last);
        std::fill_n(rows.begin(), grading.heavyRows, first);
        return Graded(
            x, rows, Grades(n, percent(grading.leastColumn), percent(grading.largestColumn), seed));
      };
      // Grading a matrix of ones yields the scale of each element, by which GradedDifference
      // measures the errors.
      const TestMatrix<T> a = grade(plain), sizes = grade(TestMatrix<T>(m, n, m, 1));
      // One reference result serves the four routines, as each of them gets the matrix turned and
      // has its result turned back. Heavy rows thus come first in the order in which the routine
      // eliminates.
      const auto expected = Factor(kRoutines<T>[0], kRoutines<T>[0].reference, a);
      for (const Routine<T>& routine : kRoutines<T>) {
        const SeenAsQr<T> turn(routine);
        const TestMatrix<T> actual = turn(Factor(routine, routine.own, turn(a)).a);
        EXPECT_LE(GradedDifference(actual, expected.a, sizes), kRounding)
            << routine.name << ", " << m << " x " << n << ", grading " << &grading - kGradings;
      }
    }
  }
}

/// It is its own R, though a column has elements whose squares are too large and too small.
TYPED_TEST(Qr, LeavesATriangleAsItIs) {
  using T = TypeParam;
  // The squares of large and 1 / large, 1e46 and 1e-46 or 1e340 and 1e-340, leave the range of
  // their type at either end.
  const Real<T> large = std::is_same_v<Real<T>, float> ? 1e23 : 1e170;
  TestMatrix<T> a(2, 2, 2);
  // By columns: large above 0, then large above 1 / large. Mixing the rows even slightly would
  // wipe out the small element.
  a.data = {large, 0, large, 1 / large};
  for (const Routine<T>& routine : kRoutines<T>) {
    const TestMatrix<T> stored = SeenAsQr<T>(routine)(a);
    // Nothing has to be eliminated, so even the rounding of a reflection would be wrong here, and
    // the elements are compared without tolerance.
    EXPECT_EQ(Factor(routine, routine.own, stored).a.data, stored.data) << routine.name;
  }
}

}  // namespace
}  // namespace qlapack
