/*
 * Checks the reduction of Hermitian matrices to tridiagonal form by way of a band matrix. Reduce
 * goes through the public entry with the lengths that Query gets from it, while ReduceByPlan goes
 * past the entry with a plan of the test's choice; both fill a Result, whose Q, d and e are then
 * held against the input. OnPaper does both stages by plain loops and so gives the reflectors that
 * the library should leave in A, TAU and HOUS2. Further tests cover extreme scales, short memory,
 * nested parallel regions, the reference drivers and bad arguments.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "householder/reflector.h"
#include "lapack/reduction/sytrd_2stage.h"
#include "lapack/reduction/sytrd_2stage_tuning.h"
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
class TwoStages : public testing::Test {};
TYPED_TEST_SUITE(TwoStages, Precisions);

template <class T>
constexpr auto kReduce = PerPrecision<T>(ssytrd_2stage_, dsytrd_2stage_, chetrd_2stage_,
                                         zhetrd_2stage_);

// The input is copied into a, which the call then overwrites. T has only n - 1 elements beside its
// diagonal, so the last element of e stays zero unless the call writes it.
template <class T>
struct Result {
  explicit Result(const TestMatrix<T>& matrix)
      : a(matrix), d(matrix.columns), e(matrix.columns), tau(matrix.columns) {}

  TestMatrix<T> a;
  std::vector<Real<T>> d, e;
  std::vector<T> tau, hous2;
  T work = 0;
  // A successful call sets 0, so a call that leaves INFO alone is noticed.
  int info = 99;

  /// Q, n x n, where the call has put it.
  TestMatrix<T> Q(char vect) const {
    // 'V' puts Q in place of A, and 'U' puts it at the front of HOUS2 with n rows and no gaps. Not
    // to be called after 'N': HOUS2 then has no Q, and may be shorter than the n * n elements
    // copied here.
    if (vect == 'V') return a;
    TestMatrix<T> q(a.columns, a.columns, a.columns);
    std::copy_n(hous2.begin(), q.data.size(), q.data.begin());
    return q;
  }
};

/// The lengths that a call asks for.
template <class T>
std::pair<double, double> Query(char vect, char uplo, int n) {
  // One length of -1 makes the whole call a query, although the other length is an ordinary 1. The
  // arrays may then be null, and the answers come back in the first elements of HOUS2 and WORK.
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
  // One guard stands behind each length that the query gave. The call may fill the arrays up to
  // these lengths, and a changed guard shows that it went further.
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
  // Sterf works in place: it leaves the eigenvalues in d in ascending order and destroys e. Both
  // are taken by value, so the caller's T survives, and the order lets two results be compared
  // element by element.
  EXPECT_EQ(lapack::Sterf(d.size(), d.data(), e.data()), 0);
  return d;
}

template <class T>
void Check(const TestMatrix<T>& a) {
  // The bound grows slowly with the order: about 31 for n = 130.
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
      // With 'V' all of A becomes Q. Otherwise only the named triangle may change, and then
      // passing the result through Stored once more makes no difference.
      if (vect != 'V') {
        EXPECT_TRUE(HasSameBits(x.a, Stored(triangle, x.a))) << "the other triangle has changed";
      }
      // The first of the six runs sets the values that the other five are held against.
      if (values.empty()) values = ValuesOf(x.d, x.e);
      // Two reductions, by way of different bands, differ by up to a quarter of n.
      EXPECT_LE(Difference(ValuesOf(x.d, x.e), values), 20 + a.columns / 2);
    }
  }
}

TYPED_TEST(TwoStages, GiveASimilarTridiagonalMatrixAndItsVectors) {
  for (const int threads : {1, 4}) {
    const probes::Threads scope(threads, ThreadPolicyAll);
    // Bands are 32 to 64 elements wide: some of these matrices have no more, or one row.
    for (const int n : {1, 2, 3, 6, 11, 33, 49, 65, 130}) Check(RandomHermitian<TypeParam>(n));
  }
}

/// Both stages as on paper: one reflector after the other, on the whole matrix.
template <class T>
struct OnPaper {
  // HOUS2 needs at least four columns of n: without keepsAll, two take reflectors and two their
  // factors. With n = 3 the last place used is 2 + 3 + 6 = 11, of 12.
  OnPaper(const TestMatrix<T>& matrix, int band, bool keepsAll)
      : n(matrix.columns), whole(matrix), a(matrix), hous2(n * std::max(n, 4)) {
    std::vector<std::vector<T>> reflectors;
    // Column c is cleared below row c + band. A matrix with n = band + 1 is a band already and
    // gets no reflector, which the second condition ensures; n = band + 2 gets two, the second of
    // a single row.
    for (int c = 0; c < n - band && n > band + 1; ++c) {
      tau.push_back(Reflect(c, c + band, n));
      // Reflect reuses v for each step, so the reflector has to be copied now.
      reflectors.push_back(v);
    }
    // The second stage goes on changing whole, so the band matrix must be kept before it starts.
    a = bandMatrix = whole;
    for (int c = 0; c < int(tau.size()); ++c) {
      // The reflectors of a panel are stored with their zeros and leading ones. With a band of 4,
      // column 5 belongs to the panel whose rows start at 8: row 8 becomes zero, and the reflector
      // starts with its one in row 9.
      std::fill(&a(c / band * band + band, c), &a(c + band, c), T(0));
      std::copy(reflectors[c].begin(), reflectors[c].end(), &a(c + band, c));
    }
    for (int sweep = 0; sweep < n - 1; ++sweep) {
      // Clearing a column fills elements outside the band further down, and each next step clears
      // the first column of that bulge. With a band of 4, sweep 0 treats column 0 from row 1,
      // column 1 from row 5 and column 5 from row 9.
      for (int c = sweep, begin = sweep + 1; begin < n; c = begin, begin += band) {
        const T tauOfStep = Reflect(c, begin, std::min(begin + band, n));
        // With keepsAll each sweep has its own column of HOUS2. Otherwise even and odd sweeps take
        // turns in two columns, so a reflector replaces one from two sweeps before, and a place
        // can occur in written more than once. What counts is the last value there.
        const int place = begin + n * (keepsAll ? sweep : sweep % 2);
        std::copy(v.begin(), v.end(), &hous2[place]);
        // The factor lies two columns behind the first element of its reflector.
        if (!keepsAll) hous2[place + 2 * n] = tauOfStep;
        for (int i = 0; i < int(v.size()); ++i) written.push_back(place + i);
        if (!keepsAll) written.push_back(place + 2 * n);
      }
    }
  }

  /// Eliminates the rows behind `begin` of a column, from both sides. Leaves v, and returns tau.
  T Reflect(int column, int begin, int end) {
    // The end is reached from the last row because end can be n, which is no row of the matrix.
    v.assign(&whole(begin, column), &whole(end - 1, column) + 1);
    const T t = Larfg<T>(v.size(), v[0], v.data() + 1, 1);
    // Larfg leaves the new matrix element in v[0]. The products below bring the same value into
    // whole, so v[0] is free for the one that belongs to the reflector.
    v[0] = 1;
    // With H = I - t v v^H, this loop forms H^H A and the next one multiplies by H from the right,
    // so the eigenvalues stay. Both go over the full matrix, which leaves roundings instead of
    // exact zeros where elements are eliminated.
    for (int j = 0; j < n; ++j) {
      T sum = 0;
      for (int i = begin; i < end; ++i) sum += Conj(t * v[i - begin]) * whole(i, j);
      for (int i = begin; i < end; ++i) whole(i, j) -= v[i - begin] * sum;
    }
    for (int i = 0; i < n; ++i) {
      T sum = 0;
      for (int j = begin; j < end; ++j) sum += whole(i, j) * v[j - begin] * t;
      for (int j = begin; j < end; ++j) whole(i, j) -= sum * Conj(v[j - begin]);
    }
    return t;
  }

  const int n;
  TestMatrix<T> whole, a, bandMatrix = a;
  std::vector<T> v, tau, hous2;
  std::vector<int> written;  ///< the places of HOUS2 that reflectors take
};

/// A reduction magnifies the rounding errors in its reflectors. Of those of the last sweeps half
/// the digits of a double are left, and none of a single.
constexpr double kMagnified = 20000, kMagnifiedBySweeps = 1e9;

TYPED_TEST(TwoStages, LeaveTheReflectorsOfBothStages) {
  using T = TypeParam;
  for (const char vect : {'N', 'V', 'U'}) {
    // The expected reflectors depend on the band. It is asked for here with order 100 and one
    // thread, so the tuning must give the same band for the orders and the 1 or 3 threads below,
    // or the comparison fails.
    const int band = Sytrd2StageBand<T>(vect != 'N', 100, 1);
    // The orders lie around the edges of the first stage: band + 1 has no reflector, band + 2 the
    // first ones, and 2 * band + 1 has band + 1 of them, one more than a panel holds.
    for (const int n : {2, 7, band + 1, band + 2, 2 * band + 1, 2 * band + 5}) {
      const TestMatrix<T> a = RandomHermitian<T>(n);
      OnPaper<T> expected(a, band, vect == 'V');
      // The first stage gives fewer than n factors. The zeros added here match the elements of TAU
      // that Reduce sets to zero and the call leaves alone.
      expected.tau.resize(n);
      // OnPaper works on the columns of the lower triangle. A call with the upper one should leave
      // the conjugate mirror image, reflectors included.
      TestMatrix<T> mirrored = expected.a;
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < j; ++i) mirrored(i, j) = Conj(mirrored(j, i));
      }
      for (const Triangle triangle : {Triangle::Lower, Triangle::Upper}) {
        SCOPED_TRACE(testing::Message() << "n = " << n << ", " << char(triangle) << ", " << vect);
        const probes::Threads scope(n % 2 == 0 ? 1 : 3, ThreadPolicyAll);
        const Result<T> x = Reduce(vect, triangle, a);
        EXPECT_LE(Difference(x.tau, expected.tau), kMagnified);
        if (vect != 'V') {
          EXPECT_LE(Difference(x.a.data, Stored(triangle, mirrored).data), kMagnified);
        }
        // 'U' has Q in HOUS2, so there are no reflectors to compare.
        if (vect == 'U') continue;
        // Reflectors start at place 1 or later, which leaves the first element free for this
        // length, 4 * n for 'V' too.
        EXPECT_EQ(x.hous2[0], T(4 * n));
        if (std::is_same_v<Real<T>, float>) continue;
        std::vector<T> found, wanted;
        for (const int place : expected.written) {
          found.push_back(x.hous2[place]);
          wanted.push_back(expected.hous2[place]);
        }
        EXPECT_LE(Difference(found, wanted), kMagnifiedBySweeps);
      }
    }
  }
}

TYPED_TEST(TwoStages, OfferTheFirstStageOnItsOwn) {
  using T = TypeParam;
  // A band of 0 goes only with n = 1, where OnPaper has no step to do. With a larger n its sweeps
  // would never advance. A band of 9 is wider than its matrix of order 5.
  for (const auto& [n, band, threads] :
       {std::array{1, 0, 1}, {5, 4, 3}, {5, 9, 1}, {9, 1, 1}, {40, 7, 3}, {45, 12, 8}}) {
    const probes::Threads scope(threads);
    const TestMatrix<T> a = RandomHermitian<T>(n);
    const OnPaper<T> expected(a, band, false);
    for (const char vect : {'N', 'V', 'U'}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", band " << band << ", " << vect);
      Result<T> x(Stored(Triangle::Lower, a));
      // AB has one row more than the band fills, and wanted starts with the same sevens. So the
      // comparison also covers the spare row and the corner behind the ends of the last columns.
      TestMatrix<T> ab(band + 1, n, band + 2, T(7)), wanted = ab, q(n, n, n + 1);
      for (int j = 0; j < n; ++j) {
        // The diagonal goes into row 0 of AB and the elements below it follow. The last columns
        // have fewer: for n = 5 and a band of 4, column 3 has only two.
        std::copy_n(&expected.bandMatrix(j, j), std::min(band + 1, n - j), &wanted(0, j));
      }
      const auto call = [&, n = n, band = band](int lwork) {
        Sy2sbEntry(&vect, "L", n, band, x.a.data.data(), a.ld, ab.data.data(), ab.ld, x.tau.data(),
                   &x.work, lwork, q.data.data(), q.ld, &x.info);
        EXPECT_EQ(x.info, 0);
      };
      call(-1);
      if (n == 40) {
        // With n = 40 and a band of 7 this is 2 * band * band + 2 * n * band = 658.
        EXPECT_EQ(x.work, T(2 * 49 + 280 + 280));
      }
      // A length of 1, however much the query asked for, has to be enough.
      call(1);
      EXPECT_LE(Difference(ab.data, wanted.data), 1000);
      if (vect == 'N') continue;
      // Q is right if A Q equals Q B, where B is the band matrix from paper with both its
      // triangles.
      TestMatrix<T> aq(n, n, n), qb = aq;
      if (vect == 'V') q = x.a;
      blas::Gemm(Op::None, Op::None, n, n, n, T(1), a.data.data(), a.ld, q.data.data(), q.ld, T(0),
                 aq.data.data(), n);
      blas::Gemm(Op::None, Op::None, n, n, n, T(1), q.data.data(), q.ld,
                 expected.bandMatrix.data.data(), a.ld, T(0), qb.data.data(), n);
      EXPECT_LE(Difference(aq.data, qb.data), 1000);
      // No reflector reaches the first row, since they start at row band, so this element is
      // exactly one.
      EXPECT_EQ(q(0, 0), T(1));
    }
  }
}

/// The large end is the first column, whichever triangle is stored. So it stays without memory.
/// From the other end no digit would be left.
TYPED_TEST(TwoStages, KeepTheSmallEigenvaluesOfGradedMatrices) {
  using T = TypeParam;
  // 320 for doubles, from 1024 * 5 / 16, and 40 for singles.
  const int most = std::numeric_limits<Real<T>>::max_exponent * 5 / 16;
  const int digits = std::numeric_limits<Real<T>>::digits;
  for (const Triangle triangle : {Triangle::Lower, Triangle::Upper}) {
    for (const int n : {2, 12, 70}) {
      const std::vector<int> grades = n < 70 ? Grades(n, most, -most) : Grades(n, 0, -digits);
      WithEachAllocationFailing([&] {
        const Result<T> x = Reduce('N', triangle, GradedDefinite<T>(grades));
        EXPECT_LE(ErrorOfDeterminant(x.d, x.e, grades), 500000) << char(triangle) << ", n = " << n;
      });
    }
  }
  // Takes away what the failed allocations have reported, so that later tests find no messages
  // from here.
  probes::TakeMessages();
}

/// TAU has as many elements as the first stage has reflectors, and gets no more from one stage.
TYPED_TEST(TwoStages, LeaveTheReflectorsOfOneStageWhenMemoryIsShort) {
  using T = TypeParam;
  const int n = 90, one = 1;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  Result<T> expected(Stored(Triangle::Lower, a));
  PerPrecision<T>(ssytrd_, dsytrd_, chetrd_, zhetrd_)(
      "L", &n, expected.a.data.data(), &a.ld, expected.d.data(), expected.e.data(),
      expected.tau.data(), &expected.work, &one, &expected.info);
  // The one-stage routine sets n - 1 factors, but the two-stage call only n - band. The last ones
  // keep the zeros that Reduce starts with.
  std::fill(expected.tau.end() - Sytrd2StageBand<T>(false, n, 1), expected.tau.end(), T(0));
  probes::FailAllocation(1);
  const Result<T> x = Reduce('N', Triangle::Lower, a);
  probes::StopFailing();
  // The fallback is reported once, but it is no error for the caller: INFO is 0.
  EXPECT_EQ(probes::TakeMessages().size(), 1u);
  EXPECT_EQ(x.info, 0);
  EXPECT_EQ(x.d, expected.d);
  EXPECT_EQ(x.tau, expected.tau);
  EXPECT_EQ(x.work, expected.work);
  EXPECT_TRUE(HasSameBits(x.a, expected.a));
}

/// Callers may know the least lengths without asking, and TAU has no element for the first rows:
/// not even where many threads would be served best by a narrow band.
TYPED_TEST(TwoStages, WorkWithTheLeastWorkspace) {
  using T = TypeParam;
  // The narrowest band of 32 leaves the most factors, 70 - 32 = 38. The 32 guards behind them must
  // survive whatever band is chosen.
  const int n = 70, lhous2 = n * n, lwork = n, ltau = n - 32;
  const TestMatrix<T> a = RandomHermitian<T>(n);
  for (const auto& [threads, vect] :
       {std::pair{1, 'N'}, {1, 'V'}, {1, 'U'}, {64, 'N'}, {64, 'V'}, {64, 'U'}}) {
    const probes::Threads scope(threads);
    Result<T> x(Stored(Triangle::Lower, a));
    const T guard = 7;
    std::vector<T> tau(n, guard), work(lwork + 1, guard);
    x.hous2.assign(lhous2 + 1, guard);
    kReduce<T>(&vect, "L", &n, x.a.data.data(), &a.ld, x.d.data(), x.e.data(), tau.data(),
               x.hous2.data(), &lhous2, work.data(), &lwork, &x.info);
    EXPECT_EQ(x.info, 0);
    EXPECT_EQ(work.back(), guard);
    EXPECT_EQ(x.hous2.back(), guard);
    EXPECT_EQ(std::count(tau.begin() + ltau, tau.end(), guard), n - ltau) << threads << vect;
    if (vect != 'N') {
      EXPECT_LE(ReductionResidual(a, x.Q(vect), x.d, x.e), 30) << vect;
    }
  }
}

/// The same by any plan, with Q in HOUS2.
template <class T>
bool ReduceByPlan(const TwoStagePlan& plan, Triangle triangle, const TestMatrix<T>& a,
                  Result<T>& x) {
  const int n = a.columns;
  x.hous2.assign(n * n, T(0));
  // Returns false if the reduction wasn't done. INFO and WORK belong to the entry point, so x.info
  // and x.work keep their first values.
  return ReduceInTwoStages(VectCode::kApart, triangle, n, x.a.data.data(), a.ld, x.d.data(),
                           x.e.data(), x.tau.data(), x.hous2.data(), plan);
}

TYPED_TEST(TwoStages, WorkWithAnyPlan) {
  const TestMatrix<TypeParam> a = RandomHermitian<TypeParam>(60);
  // Groups of reflectors that are wider than the band would be applied in the wrong order.
  for (const TwoStagePlan& plan : {TwoStagePlan{1, 32, 1, 48},
                                   {3, 8, 1, 11},
                                   {2, 16, 3, 3},
                                   {4, 24, 2, 16},
                                   {4, 64, 1, 8},
                                   {3, 9, 1, 9},
                                   {2, 12, 2, 48}}) {
    for (const Triangle triangle : {Triangle::Lower, Triangle::Upper}) {
      SCOPED_TRACE(testing::Message() << "band " << plan.band << ", " << char(triangle));
      Result<TypeParam> x(Stored(triangle, a));
      if constexpr (kIsComplex<TypeParam>) {  // which count nothing
        for (int i = 0; i < a.rows; ++i) x.a(i, i).imag(1000);
      }
      EXPECT_TRUE(ReduceByPlan(plan, triangle, a, x));
      // The residual is taken against a, whose diagonal is real, so any use of the imaginary parts
      // set above would show.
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
  EXPECT_TRUE(ReduceByPlan({1, 8, 1, 8}, Triangle::Lower, a, expected));
  const int half = std::numeric_limits<R>::max_exponent / 2;
  // For doubles the exponents are 532 and -532, so squares are near 2^1064, beyond the largest
  // double, or near 2^-1064.
  for (const int exponent : {half + 20, -half - 20}) {
    // A power of two changes no digits, so T can be scaled back exactly. Q doesn't depend on the
    // scale.
    const R factor = std::ldexp(R(1), exponent);
    TestMatrix<T> scaled = a;
    for (T& element : scaled.data) element *= factor;
    Result<T> x(scaled);
    // The flags stay set until they are cleared, so older ones would be taken for those of this
    // call.
    std::feclearexcept(FE_ALL_EXCEPT);
    EXPECT_TRUE(ReduceByPlan({1, 8, 1, 8}, Triangle::Lower, scaled, x));
    EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), 0);
    for (R& element : x.d) element /= factor;
    for (R& element : x.e) element /= factor;
    EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30) << exponent;
  }
}

/// So are their roundings, which would add up in long running sums.
TYPED_TEST(TwoStages, StayExactWhereElementsAreAlike) {
  using T = TypeParam;
  using R = Real<T>;
  const int n = 500;
  const R beside = R(0.9);
  TestMatrix<T> a(n, n, n, beside);
  for (int i = 0; i < n; ++i) a(i, i) = 1;
  const Result<T> x = Reduce('N', Triangle::Lower, a);
  // The matrix has the eigenvalue 1 - beside n - 1 times, and 1 + (n - 1) * beside once, here
  // about 450.1. The large one goes last because ValuesOf sorts upwards.
  std::vector<R> expected(n, 1 - beside);
  expected.back() = 1 + (n - 1) * double(beside);
  // The values are found in double precision, so that the errors measured are those of the
  // reduction.
  const std::vector<double> values =
      ValuesOf<double>({x.d.begin(), x.d.end()}, {x.e.begin(), x.e.end()});
  EXPECT_LE(Difference(expected, {values.begin(), values.end()}), 50);
}

TYPED_TEST(TwoStages, GiveTheSameBitsInEveryRun) {
  ExpectTheSameBitsInEveryRun(RandomHermitian<TypeParam>(170), [](TestMatrix<TypeParam>& a) {
    Result<TypeParam> x(a);
    EXPECT_TRUE(ReduceByPlan({4, 16, 2, 16}, Triangle::Lower, a, x));
    a = x.Q('U');
  });
}

TYPED_TEST(TwoStages, WorkInsideParallelRegionsAndWhenMemoryIsShort) {
  using T = TypeParam;
  const TestMatrix<T> a = RandomHermitian<T>(80);
  const probes::Threads scope(4);
  const TwoStagePlan plan = {4, 16, 1, 16};
  InsideParallelRegions([&] {
    Result<T> x(a);
    EXPECT_TRUE(ReduceByPlan(plan, Triangle::Lower, a, x));
    EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30);
  });
  WithEachAllocationFailing([&] {
    Result<T> x(a);
    // A plan may be given up when memory is short, with one message; a reduction that is done must
    // be silent.
    const bool isDone = ReduceByPlan(plan, Triangle::Lower, a, x);
    if (isDone) {
      EXPECT_LE(ReductionResidual(a, x.Q('U'), x.d, x.e), 30);
    }
    const std::vector<std::string> messages = probes::TakeMessages();
    EXPECT_EQ(messages.size(), isDone ? 0u : 1u);
    for (const std::string& text : messages) {
      EXPECT_TRUE(text.starts_with("SYTRD_2STAGE_ORV_THREAD")) << text;
    }
  });
  // The entry point may not give up: it has to return a complete T and Q whichever allocation
  // fails.
  for (const char vect : {'V', 'U'}) {
    WithEachAllocationFailing([&] {
      const Result<T> x = Reduce(vect, vect == 'V' ? Triangle::Upper : Triangle::Lower, a);
      EXPECT_EQ(x.info, 0);
      EXPECT_LE(ReductionResidual(a, x.Q(vect), x.d, x.e), 30);
    });
  }
}

// Drivers of the reference LAPACK, which know the workspace without asking for it.
extern "C" {
// The last two arguments are the hidden lengths that Fortran passes for the two letters, 1 each.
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
    // Complex drivers take RWORK before INFO, so the argument lists differ and only the fitting
    // call may be compiled.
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
  // Small letters count as well.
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
  // Where several arguments are bad, the first must be reported. The lengths of HOUS2 are one too
  // short: 35 for 4 * 9 and 80 for 9 * 9. The square of 46341 is 2147488281, more than an int
  // holds, so not even the largest length is enough.
  constexpr Case kCases[] = {{1, 'X', 'X', -1, 0, 0, 0},
                             {2, 'N', 'X', -1, 0, 0, 0},
                             {3, 'N', 'U', -1, 0, 0, 0},
                             {5, 'V', 'L', 2, 1, 0, 0},
                             {10, 'N', 'L', 9, 9, 35, 0},
                             {10, 'V', 'L', 9, 9, 80, 0},
                             {10, 'U', 'L', 46341, 46341, std::numeric_limits<int>::max(), 0},
                             {12, 'U', 'L', 9, 9, 81, 0}};
  // One element each is enough, as these calls have to return before they touch the arrays.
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
  // The lengths are sufficient here, so the null matrix is the only thing to report.
  expect({4, 'N', 'L', 2, 2, 8, 1000}, true, nullptr);
}

}  // namespace
}  // namespace qlapack
