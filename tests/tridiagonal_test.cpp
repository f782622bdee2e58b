/*
 * Runs the exported tridiagonal factorizations, solvers and drivers in four precisions and judges
 * them by the reference routines, by residuals, or by what one thread computes. A matrix starts as
 * Bands; Factors and PositiveFactors factor a copy of it in their constructors, and SolveWith and
 * Pttrs hand those factors to the solvers. SolveResidual and Difference turn the outcome into
 * units of rounding, while tests of reproducibility compare elements or bits. A probes::Threads
 * object sets the thread count for the scope it lives in, so it has to exist before the call that
 * it is meant for. WithEachSolver sends one system through all solvers and leaves the verdict to
 * its caller.
 */
#include <gtest/gtest.h>
#include <omp.h>
#include <pthread.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <map>
#include <numeric>
#include <string>

#include "frame/options.h"
#include "frame/reference.h"
#include "lapack/tridiagonal_systems/gttrs.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/probes.h"
#include "support/reports.h"

namespace qlapack {
namespace {

template <class T>
class Tridiagonal : public testing::Test {};
TYPED_TEST_SUITE(Tridiagonal, Precisions);

// The exported routines as a C program sees them.
template <class T>
constexpr auto kGttrf = PerPrecision<T>(sgttrf_, dgttrf_, cgttrf_, zgttrf_);
template <class T>
constexpr auto kGttrs = PerPrecision<T>(sgttrs_, dgttrs_, cgttrs_, zgttrs_);
template <class T>
constexpr auto kGtsv = PerPrecision<T>(sgtsv_, dgtsv_, cgtsv_, zgtsv_);
template <class T>
constexpr auto kPttrf = PerPrecision<T>(spttrf_, dpttrf_, cpttrf_, zpttrf_);
template <class T>
constexpr auto kPtsv = PerPrecision<T>(sptsv_, dptsv_, cptsv_, zptsv_);

// Kept as a double even for float elements, so that the measures below divide in double.
template <class T>
constexpr double kEpsilon = std::numeric_limits<Real<T>>::epsilon();

/// A tridiagonal matrix: the diagonal, and beside it the elements below and above.
template <class T>
struct Bands {
  // All three bands get n elements, though the matrix has only n - 1 beside its diagonal. The
  // spare last ones let loops fill the bands without a special case, and they start as zeros like
  // the rest.
  explicit Bands(int n) : n(n), below(n), diagonal(n), above(n) {}

  int n;
  // below[i] stands in row i + 1 and column i, above[i] in row i and column i + 1.
  std::vector<T> below, diagonal, above;
};

/// Random elements, of which the diagonal ones are `weight` larger.
template <class T>
Bands<T> RandomBands(int n, Real<T> weight) {
  // One column of random numbers for each band.
  const TestMatrix<T> numbers = RandomMatrix<T>(n, 3, n);
  Bands<T> a(n);
  for (int i = 0; i < n; ++i) {
    a.below[i] = numbers(i, 0);
    a.diagonal[i] = numbers(i, 1) + weight;
    a.above[i] = numbers(i, 2);
  }
  return a;
}

/// The matrix with 2 on the diagonal and -1 beside it.
template <class T>
Bands<T> SecondDifferences(int n) {
  Bands<T> a(n);
  std::fill(a.diagonal.begin(), a.diagonal.end(), T(2));
  std::fill(a.below.begin(), a.below.end(), T(-1));
  a.above = a.below;
  return a;
}

template <class T>
Bands<T> Adjoint(Op op, const Bands<T>& a) {
  // Element below[i] at (i + 1, i) moves to (i, i + 1), the place of above[i], so swapping the two
  // bands transposes the matrix. Only ConjTranspose needs the conjugates as well.
  if (op == Op::None) return a;
  Bands<T> b = a;
  std::swap(b.below, b.above);
  if (op == Op::ConjTranspose) {
    for (auto* band : {&b.below, &b.diagonal, &b.above}) {
      for (T& x : *band) x = Conj(x);
    }
  }
  return b;
}

/// The largest element of A X - B, in units of rounding of |A| |X|. The rows of X behind the
/// matrix have to be as in B.
template <class T>
double SolveResidual(const Bands<T>& a, const TestMatrix<T>& x, const TestMatrix<T>& b) {
  double residual = 0, largest = 0;
  for (int j = 0; j < x.columns; ++j) {
    for (int i = 0; i < a.n; ++i) {
      using Wide = std::complex<double>;
      // Computed in double complex for all precisions, so that for float the residual shows the
      // rounding of the solver and hardly that of this check.
      Wide sum = Wide(a.diagonal[i]) * Wide(x(i, j)) - Wide(b(i, j));
      if (i > 0) sum += Wide(a.below[i - 1]) * Wide(x(i - 1, j));
      if (i < a.n - 1) sum += Wide(a.above[i]) * Wide(x(i + 1, j));
      // std::max(residual, NaN) would return the old residual, as comparisons with a NaN are
      // false, and a solution full of NaNs would pass.
      if (std::isnan(std::abs(sum))) return std::numeric_limits<double>::infinity();
      residual = std::max(residual, std::abs(sum));
      // The scale is the largest product of a diagonal element and its unknown, over all columns;
      // the elements beside the diagonal don't enter.
      largest = std::max<double>(largest, std::abs(a.diagonal[i]) * std::abs(x(i, j)));
    }
    // Callers that pass a leading dimension of n + 2 have two rows behind the matrix in each
    // column. A solver that writes there gets an infinite residual.
    for (int i = a.n; i < x.ld; ++i) {
      if (x(i, j) != b(i, j)) return std::numeric_limits<double>::infinity();
    }
  }
  // A residual of 0 is answered first, since without right-hand sides, or with zeros only, the
  // division would be 0 / 0.
  return residual == 0 ? 0 : residual / largest / kEpsilon<T>;
}

// Compares the first count elements. Equal ones are skipped, which also keeps infinity - infinity
// from making a NaN, and the scale is the largest y among those that differ. If all of these are 0
// in y, the result is infinite and fails any bound.
template <class T>
double Difference(const std::vector<T>& x, const std::vector<T>& y, int count) {
  double difference = 0, largest = 0;
  for (int i = 0; i < count; ++i) {
    if (x[i] == y[i]) continue;
    difference = std::max<double>(difference, std::abs(x[i] - y[i]));
    largest = std::max<double>(largest, std::abs(y[i]));
  }
  return difference == 0 ? 0 : difference / largest / kEpsilon<T>;
}

/// The LU factors of a general tridiagonal matrix.
template <class T>
struct Factors {
  // The sevens in du2 and ipiv are there before the call. Elements that the routine has no
  // business with, such as the last two of du2, have to keep them, and the comparison with the
  // reference over all n elements covers that.
  explicit Factors(const Bands<T>& a) : u(a), du2(a.n, T(7)), ipiv(a.n, 7) {
    kGttrf<T>(&a.n, u.below.data(), u.diagonal.data(), u.above.data(), du2.data(), ipiv.data(),
              &info);
  }

  Bands<T> u;
  std::vector<T> du2;
  std::vector<int> ipiv;
  // A routine that forgets to set info leaves 99 here, which the comparisons with 0 or with the
  // reference then show.
  int info = 99;
};

template <class T>
Factors<T> ReferenceFactors(const Bands<T>& a) {
  // The constructor factors a matrix of zeros, which merely gives the vectors their sizes. The
  // bands are then replaced by those of a, and the reference routine writes its own results and
  // info over the rest.
  Factors<T> factors{Bands<T>(a.n)};
  factors.u = a;
  fortran::gttrf_netlib<T>(&a.n, factors.u.below.data(), factors.u.diagonal.data(),
                           factors.u.above.data(), factors.du2.data(), factors.ipiv.data(),
                           &factors.info);
  return factors;
}

// Pivot rows have to agree exactly, for any other choice gives different factors. The elements may
// differ by rounding, as the two routines need not compute in the same order.
TYPED_TEST(Tridiagonal, GttrfGivesTheReferenceFactors) {
  using T = TypeParam;
  for (const int n : {1, 2, 3, 4, 5, 50, 200, 5000}) {
    for (const Real<T> weight : {0, 3}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", weight " << weight);
      const Bands<T> a = RandomBands<T>(n, weight);
      const Factors<T> own(a);
      const Factors<T> reference = ReferenceFactors(a);
      EXPECT_EQ(own.info, reference.info);
      EXPECT_EQ(own.ipiv, reference.ipiv);
      EXPECT_LE(Difference(own.u.below, reference.u.below, n), 1000);
      EXPECT_LE(Difference(own.u.diagonal, reference.u.diagonal, n), 1000);
      EXPECT_LE(Difference(own.u.above, reference.u.above, n), 1000);
      EXPECT_LE(Difference(own.du2, reference.du2, n), 1000);
    }
  }
}

TYPED_TEST(Tridiagonal, GttrfChoosesPivotsAsTheReferenceDoes) {
  using T = TypeParam;
  constexpr Real<T> kNaN = std::numeric_limits<Real<T>>::quiet_NaN();
  // Its modulus is less than 3, the sum of its parts is more.
  const T slanting = kIsComplex<T> ? T(2) + std::sqrt(T(-4)) : T(4);
  // Pairs of a diagonal element and the one below it, where the choice hangs on the exact form of
  // the comparison. A tie like 2 over -2 tells >= from >, and a NaN makes either of them false.
  // The slanting 2 + 2i has modulus 2.83 but parts that add up to 4, so against 3 the two measures
  // choose different rows.
  const std::pair<T, T> columns[] = {{2, -2},   {0, 0},    {kNaN, 1},
                                     {kNaN, 0}, {1, kNaN}, {3, slanting}};
  for (const auto& [diagonal, below] : columns) {
    Bands<T> a = RandomBands<T>(4, 3);
    a.diagonal[0] = diagonal;
    a.below[0] = below;
    const Factors<T> own(a);
    const Factors<T> reference = ReferenceFactors(a);
    EXPECT_EQ(own.info, reference.info) << diagonal << " over " << below;
    EXPECT_EQ(own.ipiv, reference.ipiv) << diagonal << " over " << below;
  }
}

TYPED_TEST(Tridiagonal, GttrfGoesOnAfterZeroPivotsAndReportsTheFirst) {
  using T = TypeParam;
  const int n = 40000;
  Bands<T> a = RandomBands<T>(n, 4);
  // Row 123 gets zeros in diagonal[122], below[121] and below[122]. The one to its left keeps
  // elimination from changing the pivot, and the one beneath it leaves nothing to interchange
  // with, so the pivot is exactly 0. The rows come out of order here, yet info has to name the
  // smallest.
  for (const int row : {30001, 123, n}) {
    a.diagonal[row - 1] = 0;
    a.below[row - 2] = 0;
    if (row < n) a.below[row - 1] = 0;
  }
  const Factors<T> factors(a);
  EXPECT_EQ(factors.info, 123);
  EXPECT_EQ(factors.u.diagonal[n - 1], T(0));
  // Row 20000 lies far behind the first zero pivot; a multiplier in place of the old element shows
  // that elimination went on.
  EXPECT_NE(factors.u.below[n / 2], a.below[n / 2]);
}

// The right-hand sides come by value and are solved in place, so the caller's b remains for the
// residual.
template <class T>
TestMatrix<T> SolveWith(const Factors<T>& factors, Op op, TestMatrix<T> x) {
  int info = 99;
  kGttrs<T>(fortran::Letter(op), &factors.u.n, &x.columns, factors.u.below.data(),
            factors.u.diagonal.data(), factors.u.above.data(), factors.du2.data(),
            factors.ipiv.data(), x.data.data(), &x.ld, &info);
  EXPECT_EQ(info, 0);
  return x;
}

TYPED_TEST(Tridiagonal, SolvesGeneralSystems) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    const probes::Threads scope(threads);
    for (const int n : {1, 2, 3, 4, 33, 200, 5121, 20001}) {
      // Odd sizes get a heavier diagonal, even ones none, which leaves more to the choice of
      // pivots.
      const Bands<T> a = RandomBands<T>(n, n % 2 ? 2 : 0);
      const Factors<T> factors(a);
      // Up to n = 200 this takes 0 to 9 columns one by one; for larger n it starts at 1 and takes
      // 1, 5 and 9.
      for (int nrhs = n > 200; nrhs <= 9; nrhs += n > 200 ? 4 : 1) {
        SCOPED_TRACE(testing::Message() << threads << " threads, " << n << ", " << nrhs);
        const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
        for (const Op op : {Op::None, Op::Transpose, Op::ConjTranspose}) {
          EXPECT_LE(SolveResidual(Adjoint(op, a), SolveWith(factors, op, b), b), 50) << char(op);
        }
        TestMatrix<T> x = b;
        int info = 99;
        Bands<T> u = a;
        kGtsv<T>(&n, &nrhs, u.below.data(), u.diagonal.data(), u.above.data(), x.data.data(), &x.ld,
                 &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(SolveResidual(a, x, b), 50);
        // ?GTSV eliminates by itself, and its pivots must equal those of ?GTTRF exactly, with any
        // number of columns, including none.
        EXPECT_EQ(u.diagonal, factors.u.diagonal);
        if (n > 1) {
          EXPECT_EQ(u.below[n - 2], a.below[n - 2]);
        }
        // ?GTSV has no argument for the second superdiagonal of U and leaves it in the band below.
        // That has n - 2 elements, so the last of the n - 1 below stays as it was, which the check
        // before this one asks for.
        for (int i = 0; i < n - 2; ++i) ASSERT_EQ(u.below[i], factors.du2[i]);
      }
    }
  }
}

TYPED_TEST(Tridiagonal, Gtts2SolvesAsGttrsDoes) {
  using T = TypeParam;
  const probes::Threads scope(3);
  constexpr Op kOps[] = {Op::None, Op::Transpose, Op::ConjTranspose};
  for (const auto& [n, nrhs] : {std::pair(1, 1), {33, 3}, {17000, 1}}) {
    const Factors<T> f(RandomBands<T>(n, 0));
    const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
    // Here the operation is a number, 0 to 2, in the order of kOps. The solutions have to agree
    // with those of ?GTTRS to the last bit.
    for (int itrans = 0; itrans < 3; ++itrans) {
      TestMatrix<T> x = b;
      Gtts2(&itrans, &n, &nrhs, f.u.below.data(), f.u.diagonal.data(), f.u.above.data(),
            f.du2.data(), f.ipiv.data(), x.data.data(), &x.ld);
      EXPECT_TRUE(HasSameBits(x, SolveWith(f, kOps[itrans], b))) << n << ", " << itrans;
    }
  }
}

TYPED_TEST(Tridiagonal, SolvesManyTinySystems) {
  using T = TypeParam;
  const probes::Threads scope(7);
  for (const int n : {1, 2}) {
    const Bands<T> a = RandomBands<T>(n, 2);
    // With one or two rows there is nothing to divide among threads but the 20000 columns.
    const TestMatrix<T> b = RandomMatrix<T>(n, 20000, n);
    EXPECT_LE(SolveResidual(a, SolveWith(Factors<T>(a), Op::None, b), b), 50);
  }
}

/// Factors with so many zeros that all unknowns are small integers, which no rounding changes.
template <class T>
Factors<T> ExactFactors(int n) {
  Factors<T> factors{Bands<T>(n)};
  for (int i = 0; i < n; ++i) {
    const int sign = i % 7 < 3 ? 1 : -1;
    factors.u.diagonal[i] = i % 5 ? 1 : 2;
    // With du2 this keeps chains of unknowns short: in the solution with U, row 2 needs row 4, row
    // 4 needs row 5, and odd rows need no other.
    factors.u.above[i] = i % 4 == 0 ? sign : 0;
    factors.du2[i] = i % 4 == 2 ? -sign : 0;
    factors.u.below[i] = i % 3 == 0 ? sign : 0;
    // Where i % 6 is 4, row i + 1 is interchanged with the next one, as i = 4 gives 6. The last
    // row must not be among these, or its pivot would lie outside the matrix; for n = 20000, 19999
    // % 6 is 1.
    factors.ipiv[i] = i + 1 + (i % 6 == 4);
  }
  return factors;
}

TYPED_TEST(Tridiagonal, ExactSolutionsAreTheSameWithAnyThreads) {
  using T = TypeParam;
  const int n = 20000;
  const Factors<T> factors = ExactFactors<T>(n);
  TestMatrix<T> b(n, 3, n);
  // Gives multiples of 64 from -320 (i % 11 = 0) to 320 (i % 11 = 10). The only divisions are by
  // 2, and a multiple of 64 can be halved six times before it stops being whole.
  for (std::size_t i = 0; i < b.data.size(); ++i) b.data[i] = static_cast<int>(i % 11) * 64 - 320;
  for (const Op op : {Op::None, Op::Transpose, Op::ConjTranspose}) {
    const probes::Threads one(1);
    const TestMatrix<T> expected = SolveWith(factors, op, b);
    for (int threads = 2; threads <= 8; ++threads) {
      const probes::Threads scope(threads);
      EXPECT_EQ(SolveWith(factors, op, b).data, expected.data) << char(op) << threads;
    }
  }
}

/// Factors of U alone, which has ones on its diagonal.
template <class T>
Factors<T> UpperFactors(const std::vector<T>& above) {
  const int n = above.size();
  Factors<T> factors{Bands<T>(n)};
  // Each row names itself, so there are no interchanges.
  std::iota(factors.ipiv.begin(), factors.ipiv.end(), 1);
  std::fill(factors.du2.begin(), factors.du2.end(), T(0));
  std::fill(factors.u.diagonal.begin(), factors.u.diagonal.end(), T(1));
  factors.u.above = above;
  return factors;
}

/// The unknowns of such a matrix feel those far away the more, the farther they are: there is no
/// solving one part before the other.
TYPED_TEST(Tridiagonal, SolvesWhereInfluenceGrows) {
  using T = TypeParam;
  const int n = 20000;
  const Factors<T> factors = UpperFactors(std::vector<T>(n, T(-2)));
  // Row i reads x(i) - 2 x(i + 1) = -1 and the last row x = 1, so all unknowns are 1. An error in
  // one unknown doubles with each row further up, to 2^100 times its size after 100 rows, so a
  // start from a guess can't end in the exact ones asked for.
  TestMatrix<T> b(n, 1, n, T(-1));
  b(n - 1, 0) = 1;
  const probes::Threads scope(8);
  EXPECT_EQ(SolveWith(factors, Op::None, b).data, std::vector<T>(n, T(1)));
}

/// Here it grows for some rows and then fades. What a thread finds there without the unknowns
/// before is far larger than the solution, and so are its rounding errors.
TYPED_TEST(Tridiagonal, SolvesWhereInfluenceGrowsForAWhile) {
  using T = TypeParam;
  const int n = 20000;
  std::vector<T> above(n);
  // In 23 rows influence grows by 2 nine times and shrinks by 4 fourteen times: 2^9 / 2^28 = 2^-19
  // over the period, but up to 512 in between.
  for (int i = 0; i < n; ++i) above[i] = i % 23 < 9 ? -2 : Real<T>(-0.25);
  const Factors<T> factors = UpperFactors(above);
  const TestMatrix<T> x = RandomMatrix<T>(n, 1, n);
  TestMatrix<T> b = x;
  // Makes b = U x for the known x. It reads x and not b, whose next element may not have its own
  // addition yet. The last row has no element above the diagonal and stays as it is.
  for (int i = 0; i < n - 1; ++i) b(i, 0) += above[i] * x(i + 1, 0);
  for (int threads = 2; threads <= 8; ++threads) {
    const probes::Threads scope(threads);
    EXPECT_LE(SolveResidual(factors.u, SolveWith(factors, Op::None, b), b), 20) << threads;
  }
}

TYPED_TEST(Tridiagonal, GtsvStopsAtAZeroPivot) {
  using T = TypeParam;
  const int n = 50;
  for (const int nrhs : {1, 3}) {
    for (const int row : {1, 20, n}) {
      SCOPED_TRACE(testing::Message() << nrhs << " columns, row " << row);
      Bands<T> a = RandomBands<T>(n, 3);
      a.diagonal[row - 1] = 0;
      if (row > 1) a.below[row - 2] = 0;
      // Without an element below it the zero pivot can't be exchanged for the next row, so info
      // must be this row. For row n this is the spare element, which is not part of the matrix.
      a.below[row - 1] = 0;
      Bands<T> u = a;
      const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n);
      TestMatrix<T> x = b;
      int info = 99;
      kGtsv<T>(&n, &nrhs, u.below.data(), u.diagonal.data(), u.above.data(), x.data.data(), &n,
               &info);
      EXPECT_EQ(info, row);
      // With one or more rows left, these must not have been touched, since elimination ends at
      // the zero pivot.
      for (int i = row; i < n; ++i) EXPECT_EQ(u.diagonal[i], a.diagonal[i]);
      // The right-hand sides are eliminated to the end, or those of several columns not at all.
      EXPECT_EQ(x.data == b.data, row == 1 || (row < n && nrhs > 1));
    }
  }
}

TYPED_TEST(Tridiagonal, AnInfiniteRightHandSideStaysInItsBlock) {
  using T = TypeParam;
  for (const int nrhs : {1, 2}) {
    const int n = 6;
    Bands<T> a = SecondDifferences<T>(n);
    // Splits the matrix into two blocks of three rows. Row 3 must not take 0 times the infinity
    // from row 2, for that is a NaN and would spoil the second block.
    a.below[2] = a.above[2] = 0;
    TestMatrix<T> x(n, nrhs, n, T(1));
    x(0, 0) = std::numeric_limits<Real<T>>::infinity();
    int info = 99;
    kGtsv<T>(&n, &nrhs, a.below.data(), a.diagonal.data(), a.above.data(), x.data.data(), &n,
             &info);
    EXPECT_FALSE(std::isfinite(std::abs(x(0, 0))));
    // The second block has right-hand sides of 1 and the solution 1.5, 2, 1.5; row 4 is its
    // middle: 2 * 2 - 1.5 - 1.5 = 1.
    EXPECT_LE(std::abs(x(4, 0) - T(2)), 1e-6);
  }
}

// ---- positive definite -----------------------------------------------------------------------

/// A positive definite matrix whose diagonal outweighs the rest the more, the larger `weight` is.
template <class T>
Bands<T> RandomPositiveBands(int n, Real<T> weight) {
  Bands<T> a = RandomBands<T>(n, 0);
  for (int i = 0; i < n; ++i) {
    a.above[i] = Conj(a.below[i]);
    // Row i has the elements below[i - 1] and above[i] beside the diagonal, which exceeds the sum
    // of their moduli by the weight. The last row also counts the spare below[n - 1], and that
    // makes the matrix definite even with weight 0, unless this element is 0.
    a.diagonal[i] = weight + std::abs(a.below[i]) + (i > 0 ? std::abs(a.below[i - 1]) : 0);
  }
  return a;
}

// ?PTTRF and ?PTSV take a real diagonal in complex precisions too.
template <class T>
std::vector<Real<T>> RealParts(const std::vector<T>& x) {
  std::vector<Real<T>> parts(x.size());
  std::transform(x.begin(), x.end(), parts.begin(), [](T value) { return std::real(value); });
  return parts;
}

/// The factors of a positive definite matrix.
template <class T>
struct PositiveFactors {
  // The subdiagonal goes in, so the factors are those of L D L^H, which Pttrs solves with "L".
  explicit PositiveFactors(const Bands<T>& a) : d(RealParts(a.diagonal)), e(a.below) {
    kPttrf<T>(&a.n, d.data(), e.data(), &info);
  }

  std::vector<Real<T>> d;
  std::vector<T> e;
  int info = 99;
};

/// ?PTTRS; real precisions have no UPLO.
template <class T>
int Pttrs(const char* uplo, const PositiveFactors<T>& factors, int n, TestMatrix<T>& x) {
  int info = 99;
  const auto solve = PerPrecision<T>(spttrs_, dpttrs_, cpttrs_, zpttrs_);
  // The pack holds UPLO or nothing, so that one argument list serves both signatures. In real
  // precisions uplo is dropped, and "L" and "U" then solve the same system.
  const auto call = [&](auto... options) {
    solve(options..., &n, &x.columns, factors.d.data(), factors.e.data(), x.data.data(), &x.ld,
          &info);
  };
  if constexpr (kIsComplex<T>) {
    call(uplo);
  } else {
    call();
  }
  return info;
}

TYPED_TEST(Tridiagonal, PttrfGivesTheSameFactorsWithAnyThreads) {
  using T = TypeParam;
  for (const int n : {1, 2, 3, 200, 5120, 5121, 6001, 51201}) {
    for (const Real<T> weight : {0.01, 1.0}) {
      const Bands<T> a = RandomPositiveBands<T>(n, weight);
      const probes::Threads one(1);
      const PositiveFactors<T> expected(a);
      EXPECT_EQ(expected.info, 0);
      for (const int threads : {2, 8}) {
        SCOPED_TRACE(testing::Message() << n << ", " << weight << ", " << threads << " threads");
        const probes::Threads scope(threads);
        const PositiveFactors<T> factors(a);
        EXPECT_EQ(factors.info, 0);
        // Equality, not a tolerance: the number of threads must not show in the factors.
        EXPECT_EQ(factors.d, expected.d);
        EXPECT_EQ(factors.e, expected.e);
      }
    }
  }
}

/// Everything that the factorizations and ?GTSV leave of a matrix, for one right-hand side.
template <class T>
std::vector<T> AllResults(const Bands<T>& a) {
  const int one = 1;
  std::vector<T> results;
  const auto add = [&](const auto& band) {
    results.insert(results.end(), band.begin(), band.end());
  };
  const Factors<T> factors(a);
  for (const auto* band : {&factors.u.below, &factors.u.diagonal, &factors.u.above, &factors.du2}) {
    add(*band);
  }
  // The pivot rows become elements of type T; up to 70000 they are exact even in float.
  add(factors.ipiv);

  Bands<T> u = a;
  // The band above serves as the right-hand side, as it has n elements already.
  std::vector<T> x = a.above;
  int info = 99;
  kGtsv<T>(&a.n, &one, u.below.data(), u.diagonal.data(), u.above.data(), x.data(), &a.n, &info);
  for (const auto* band : {&u.below, &u.diagonal, &u.above}) add(*band);
  if (info != 0) add(x);  // otherwise the substitution rounds in another order

  // Few of the matrices given here are positive definite. For the others the factorization stops
  // with info set, and what it leaves up to that point has to be reproducible as well.
  const PositiveFactors<T> positive(a);
  add(positive.d);
  add(positive.e);
  add(std::vector<int>{factors.info, info, positive.info});
  for (T& x : results) {
    // A complex x differs from itself when either part is a NaN, and then both parts are replaced.
    if (x != x) x = T(7);  // the sign of a NaN is up to the compiler
  }
  return results;
}

/// Threads guess where others will be in the elimination. Some matrices make that easy, some
/// impossible, and some only in parts.
TYPED_TEST(Tridiagonal, EliminationLeavesTheSameBitsWithAnyThreads) {
  using T = TypeParam;
  const int n = 7000;
  std::map<std::string, Bands<T>> matrices = {{"forgetful", RandomBands<T>(70000, 3)},
                                              {"with interchanges", RandomBands<T>(n, 0)},
                                              {"stubborn", SecondDifferences<T>(n)}};
  Bands<T> partly = SecondDifferences<T>(n);
  // Rows 2333 to 4665 get the heavier diagonal, where the influence of earlier rows fades quickly;
  // on either side it doesn't.
  std::fill(partly.diagonal.begin() + n / 3, partly.diagonal.begin() + 2 * n / 3, T(4));
  matrices.emplace("partly stubborn", partly);
  Bands<T> singular = RandomBands<T>(n, 4);
  for (const int row : {2001, 5000}) {
    singular.diagonal[row - 1] = singular.below[row - 2] = singular.below[row - 1] = 0;
  }
  matrices.emplace("singular", singular);
  Bands<T> invalid = RandomBands<T>(n, 3);
  invalid.diagonal[1500] = std::numeric_limits<Real<T>>::quiet_NaN();
  matrices.emplace("with a NaN", invalid);

  for (const auto& [name, matrix] : matrices) {
    const probes::Threads one(1);
    const std::vector<T> expected = AllResults(matrix);
    for (int threads = 2; threads <= 8; ++threads) {
      const probes::Threads scope(threads);
      const std::vector<T> results = AllResults(matrix);
      // Compares bytes, so that 0 and -0 count as different, which == would let pass.
      EXPECT_EQ(std::memcmp(results.data(), expected.data(), expected.size() * sizeof(T)), 0)
          << name << ", " << threads << " threads";
    }
  }
}

TYPED_TEST(Tridiagonal, SolvesPositiveDefiniteSystems) {
  using T = TypeParam;
  for (const int threads : {1, 3, 8}) {
    const probes::Threads scope(threads);
    for (const int n : {1, 2, 3, 4, 33, 200, 5121, 20001}) {
      const Bands<T> a = RandomPositiveBands<T>(n, n % 2);
      const PositiveFactors<T> factors(a);
      for (int nrhs = n > 200; nrhs <= 9; nrhs += n > 200 ? 4 : 1) {
        SCOPED_TRACE(testing::Message() << threads << " threads, " << n << ", " << nrhs);
        const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
        TestMatrix<T> x = b;
        EXPECT_EQ(Pttrs("L", factors, n, x), 0);
        EXPECT_LE(SolveResidual(a, x, b), 50);
        // The same numbers as the superdiagonal of U belong to the transposed matrix.
        x = b;
        EXPECT_EQ(Pttrs("u", factors, n, x), 0);
        EXPECT_LE(SolveResidual(Adjoint(Op::Transpose, a), x, b), 50);

        x = b;
        PositiveFactors<T> own(a);
        // The constructor has already factored these, and ?PTSV factors by itself, so it must get
        // the matrix back first.
        own.d = RealParts(a.diagonal);
        own.e = a.below;
        kPtsv<T>(&n, &nrhs, own.d.data(), own.e.data(), x.data.data(), &x.ld, &own.info);
        EXPECT_EQ(own.info, 0);
        EXPECT_EQ(own.d, factors.d);
        EXPECT_LE(SolveResidual(a, x, b), 50);
      }
    }
  }
}

/// In these matrices every unknown feels all others.
TYPED_TEST(Tridiagonal, SolvesSecondDifferencesAsWellOnManyThreads) {
  using T = TypeParam;
  for (const int n : {51200, std::is_same_v<T, double> ? 1000000 : 6000}) {
    const Bands<T> a = SecondDifferences<T>(n);
    const TestMatrix<T> b = RandomMatrix<T>(n, 1, n);
    double residuals[2];
    for (const int threads : {1, 8}) {
      const probes::Threads scope(threads);
      TestMatrix<T> x = b;
      std::vector<Real<T>> d = RealParts(a.diagonal);
      std::vector<T> e = a.below;
      int info = 99;
      kPtsv<T>(&n, &x.columns, d.data(), e.data(), x.data.data(), &x.ld, &info);
      EXPECT_EQ(info, 0);
      // Element 0 is for one thread, element 1 for eight. The residual is bounded and not the
      // error in x, since the condition of this matrix grows with the square of n.
      residuals[threads > 1] = SolveResidual(a, x, b);
    }
    EXPECT_LE(residuals[0], 10) << n;
    EXPECT_LE(residuals[1], 10) << n;
  }
}

TYPED_TEST(Tridiagonal, PttrfLeavesDiagonalMatricesAlone) {
  using T = TypeParam;
  const probes::Threads scope(8);
  Bands<T> a(6000);
  // With zeros beside the diagonal, the pivots are the diagonal itself. Neighbours are 1e40 apart,
  // a ratio beyond the range of float, so nothing of one row may leak into the next.
  for (int i = 0; i < a.n; ++i) a.diagonal[i] = i % 2 ? 1e-20 : 1e20;
  const PositiveFactors<T> factors(a);
  EXPECT_EQ(factors.info, 0);
  EXPECT_EQ(factors.d, RealParts(a.diagonal));
}

TYPED_TEST(Tridiagonal, PttrfReportsTheFirstPivotThatIsNotPositive) {
  using T = TypeParam;
  const probes::Threads scope(8);
  const int n = 40000;
  for (const int first : {1, 2, 123, 5000, 5001, 30001, n}) {
    for (const Real<T> bad : {0, -1}) {
      Bands<T> a = RandomPositiveBands<T>(n, 1);
      a.diagonal[first - 1] = bad;
      // A second bad pivot lies 7000 rows on, at 37001 for first = 30001, but at most in row n.
      // Another thread may come upon it sooner, and info still has to name the first.
      a.diagonal[std::min(first + 7000, n) - 1] = bad;
      EXPECT_EQ(PositiveFactors<T>(a).info, first);
    }
  }
}

/// All solvers, for a positive definite matrix; each leaves the solution in x.
template <class T, class Check>
void WithEachSolver(const Bands<T>& a, const TestMatrix<T>& b, const Check& check) {
  for (const Op op : {Op::None, Op::Transpose, Op::ConjTranspose}) {
    check(std::string("gttrs ") + static_cast<char>(op), SolveWith(Factors<T>(a), op, b));
  }
  int info = 99;
  TestMatrix<T> x = b;
  Bands<T> u = a;
  kGtsv<T>(&a.n, &x.columns, u.below.data(), u.diagonal.data(), u.above.data(), x.data.data(),
           &x.ld, &info);
  check("gtsv", x);
  for (const char* uplo : {"L", "U"}) {
    x = b;
    Pttrs(uplo, PositiveFactors<T>(a), a.n, x);
    check("pttrs " + std::string(uplo), x);
  }
  x = b;
  std::vector<Real<T>> d = RealParts(a.diagonal);
  std::vector<T> e = a.below;
  kPtsv<T>(&a.n, &x.columns, d.data(), e.data(), x.data.data(), &x.ld, &info);
  check("ptsv", x);
}

/// The matrix with 10 on the diagonal and 1 beside it.
template <class T>
Bands<T> TenAndOnes(int n) {
  Bands<T> a(n);
  std::fill(a.diagonal.begin(), a.diagonal.end(), T(10));
  std::fill(a.below.begin(), a.below.end(), T(1));
  a.above = a.below;
  return a;
}

/// Threads that solve chunks of the rows have to hand on what one thread would carry along.
TYPED_TEST(Tridiagonal, NaNsAndInfinitiesSpreadAcrossThreads) {
  using T = TypeParam;
  using Limits = std::numeric_limits<Real<T>>;
  const int n = 20000;
  const auto finite = [](const TestMatrix<T>& x) {
    std::vector<bool> isFinite;
    // Only whether an element is finite is kept: NaN and infinity count alike here.
    for (const T& value : x.data) isFinite.push_back(std::isfinite(std::abs(value)));
    return isFinite;
  };
  for (const Real<T> odd : {Limits::quiet_NaN(), Limits::infinity()}) {
    for (const bool isInMatrix : {false, true}) {
      Bands<T> a = TenAndOnes<T>(n);
      TestMatrix<T> b(n, 1, n, T(1));
      (isInMatrix ? a.diagonal[n / 2] : b(n / 2, 0)) = odd;
      // Starts empty for each odd value and each place of it, so the run with one thread fills it
      // and those with 2 and 8 are compared with that.
      std::map<std::string, std::vector<bool>> expected;
      for (const int threads : {1, 2, 8}) {
        SCOPED_TRACE(testing::Message()
                     << odd << " in " << (isInMatrix ? "A, " : "B, ") << threads);
        const probes::Threads scope(threads);
        WithEachSolver(a, b, [&](const std::string& solver, const TestMatrix<T>& x) {
          // If the solver has an entry already, emplace leaves it as it is, and one points to the
          // result of the first run.
          const auto [one, isFirst] = expected.emplace(solver, finite(x));
          EXPECT_EQ(one->second == finite(x), true) << solver;
        });
      }
    }
  }
}

/// An element that outweighs the others by far is felt at a distance, until it is not.
TYPED_TEST(Tridiagonal, HugeElementsVanishAcrossThreadsAsTheyShould) {
  using T = TypeParam;
  const int n = 100000;
  const Bands<T> a = TenAndOnes<T>(n);
  const probes::Threads scope(8);
  // The unknown beside it is about a tenth of this, so ten times that unknown still fits into the
  // type.
  const Real<T> huge = std::is_same_v<Real<T>, float> ? 1e35 : 1e300;
  // Cut into eight equal parts, the rows have 12500 as the first of the second part and 12499 as
  // the last of the first; 0 and 99999 are the ends of the matrix.
  for (const int place : {12500, 12499, 50010, 99999, 0}) {
    TestMatrix<T> b(n, 1, n, T(1));
    b(place, 0) = huge;
    WithEachSolver(a, b, [&](const std::string& solver, const TestMatrix<T>& x) {
      double error = 0;
      for (int i = 1; i < n - 1; ++i) {
        // The matrix is symmetric and real, so this row sum holds for transposed systems too. The
        // first and last rows lack a neighbour and are left out.
        const T sum = x(i - 1, 0) + T(10) * x(i, 0) + x(i + 1, 0);
        const double size = std::abs(x(i - 1, 0)) + 10 * std::abs(x(i, 0)) + std::abs(x(i + 1, 0));
        // Measured against the size of its own row. On the scale of the huge element, errors in
        // rows far from it would vanish.
        error = std::max(error, std::abs(sum - b(i, 0)) / size);
      }
      EXPECT_LE(error, 10 * kEpsilon<T>) << solver << ", " << place;
    });
  }
}

/// The solution for one large element of B fades on both sides of it. What a chunk takes over of
/// that from the one before must not underflow on the way: neither because the whole matrix is
/// tiny, nor because its rows are joined so loosely.
TYPED_TEST(Tridiagonal, FadingSolutionsKeepTheirDigitsAcrossThreads) {
  using T = TypeParam;
  using R = Real<T>;
  const int n = 17600, top = std::numeric_limits<R>::max_exponent;
  // In float, top is 128, so tiny is 2^-118, not far above the smallest normal number 2^-126, and
  // loose is 2^-80, whose square is already too small for a float.
  const R tiny = std::ldexp(R(1), 10 - top), loose = std::ldexp(R(1), -top * 5 / 8);
  for (const auto& [diagonal, beside, load] :
       {std::array<R, 3>{3 * tiny, tiny, 1}, {1, loose, 1 / tiny}}) {
    Bands<T> a(n);
    std::fill(a.diagonal.begin(), a.diagonal.end(), diagonal);
    std::fill(a.below.begin(), a.below.end(), beside);
    a.above = a.below;
    TestMatrix<T> b(n, 1, n);
    // With the loose rows in float, the load of 2^118 gives 2^38 one row away, then 2^-42 and
    // 2^-122, and after that nothing. The product of the couplings alone would underflow two rows
    // away, while the unknown there is still an ordinary number.
    b(n / 4 - 1, 0) = b(n / 2, 0) = load;  // where chunks end, in either direction
    std::map<std::string, std::vector<T>> expected;
    for (const int threads : {1, 4}) {
      const probes::Threads scope(threads);
      WithEachSolver(a, b, [&](const std::string& solver, const TestMatrix<T>& x) {
        // The run with one thread comes first and puts its solution here; the later emplace
        // returns that one unchanged.
        const std::vector<T>& alone = expected.emplace(solver, x.data).first->second;
        for (int i = 0; i < n; ++i) {
          // The second term is for unknowns near the bottom of the range, which lose digits by
          // underflow. An error of the smallest normal number in a row becomes that number over
          // the diagonal in the unknown.
          ASSERT_LE(std::abs(x(i, 0) - alone[i]),
                    100 * kEpsilon<T> * std::abs(alone[i]) +
                        100 * std::numeric_limits<R>::min() / diagonal)
              << solver << ", row " << i << ", " << beside << " beside " << diagonal;
        }
      });
    }
  }
}

/// One right-hand side is divided: a reciprocal of 49 would leave 1 - 1e-16, and one of a subnormal
/// number nothing at all.
TYPED_TEST(Tridiagonal, DividesOneRightHandSide) {
  using T = TypeParam;
  // In float this is 2^-128. Its reciprocal 2^128 is above the largest float and becomes infinity,
  // while the quotient of the number by itself is exactly 1.
  const Real<T> subnormal = std::numeric_limits<Real<T>>::min() / 4;
  for (const int n : {1, 2, 17000}) {
    for (const Real<T> pivot : {Real<T>(49), subnormal}) {
      Bands<T> a(n);
      std::fill(a.diagonal.begin(), a.diagonal.end(), T(pivot));
      // The rows are independent and the right-hand side equals the pivot, so all unknowns are
      // exactly 1.
      WithEachSolver(a, TestMatrix<T>(n, 1, n, T(pivot)), [&](auto solver, const auto& x) {
        EXPECT_EQ(x.data == std::vector<T>(n, T(1)), true) << solver << " " << n << " " << pivot;
      });
    }
  }
}

TYPED_TEST(Tridiagonal, AnInfinitePivotLeavesNothing) {
  using T = TypeParam;
  for (const int n : {1, 2}) {
    Bands<T> a(n);
    std::fill(a.diagonal.begin(), a.diagonal.end(), std::numeric_limits<Real<T>>::infinity());
    // 1 / infinity is 0. With two rows the multiplier 0 / infinity is 0 too, so elimination has no
    // cause to make a NaN.
    WithEachSolver(a, TestMatrix<T>(n, 1, n, T(1)), [&](const auto& solver, const auto& x) {
      EXPECT_EQ(x.data, std::vector<T>(n, T(0))) << solver << " " << n;
    });
  }
}

TYPED_TEST(Tridiagonal, RepeatsTheSameBits) {
  using T = TypeParam;
  const int n = 20001;
  const Bands<T> a = RandomPositiveBands<T>(n, 0.01);
  const probes::Threads scope(4);
  for (const int nrhs : {1, 2, 9}) {
    const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n);
    std::map<std::string, TestMatrix<T>> first;
    for (int run = 0; run < 5; ++run) {
      WithEachSolver(a, b, [&](const std::string& solver, const TestMatrix<T>& x) {
        // The first of the five runs is kept, and the other four have to repeat its bits with the
        // same four threads.
        const auto [one, isFirst] = first.emplace(solver, x);
        EXPECT_TRUE(HasSameBits(one->second, x)) << solver << ", " << nrhs << " columns";
      });
    }
  }
}

/// A thread with a small stack, as programs give to their threads when they have many.
TYPED_TEST(Tridiagonal, NeedsLittleStack) {
  using T = TypeParam;
  // Captures nothing, as only such a lambda converts to the plain function pointer that
  // pthread_create takes.
  const auto work = [](void*) -> void* {
    const int n = 20000;
    const probes::Threads scope(4);
    const Bands<T> a = RandomPositiveBands<T>(n, 1);
    const TestMatrix<T> b = RandomMatrix<T>(n, 1, n);
    // The results don't matter here; the test is that the calls return at all.
    WithEachSolver(a, b, [](const std::string&, const TestMatrix<T>&) {});
    return nullptr;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  // These are 262144 bytes. One vector of 20000 double complex elements takes 320000, so a single
  // work array of that length on the stack would already overflow it.
  ASSERT_EQ(pthread_attr_setstacksize(&attributes, 256 << 10), 0);
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, work, nullptr), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TYPED_TEST(Tridiagonal, WorksInsideRegionsAndCriticalSectionsAndWithoutMemory) {
  using T = TypeParam;
  const probes::Threads scope(4);
  const int n = 17001;
  const Bands<T> a = RandomPositiveBands<T>(n, 1);
  const TestMatrix<T> b = RandomMatrix<T>(n, 2, n);
  const auto check = [&] {
    EXPECT_LE(SolveResidual(a, SolveWith(Factors<T>(a), Op::None, b), b), 50);
    TestMatrix<T> x = b;
    EXPECT_EQ(Pttrs("L", PositiveFactors<T>(a), n, x), 0);
    EXPECT_LE(SolveResidual(a, x, b), 50);
    x = b;
    Bands<T> u = a;
    int info = 99;
    kGtsv<T>(&n, &x.columns, u.below.data(), u.diagonal.data(), u.above.data(), x.data.data(), &n,
             &info);
    EXPECT_LE(SolveResidual(a, x, b), 50);
  };
  // With one level, a region that a routine opens inside the program's region gets a single
  // thread; with two it may get more.
  for (const int levels : {1, 2}) {
    omp_set_max_active_levels(levels);
#pragma omp parallel num_threads(2)
    check();
  }
  omp_set_max_active_levels(1);
#pragma omp critical
  // Unnamed critical sections all share one lock. A routine that entered one itself would wait
  // forever here.
  check();

  probes::FailAllocationsFrom(1);
  check();
  // Shows that allocations were refused at all, or the call before would prove nothing; the next
  // check asks that no block is left behind.
  EXPECT_GT(probes::StopFailing(), 0);
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

// ---- arguments -------------------------------------------------------------------------------

TYPED_TEST(Tridiagonal, ReportsBadArguments) {
  using T = TypeParam;
  T a[4] = {};
  Real<T> d[4] = {};
  int ipiv[4] = {};
  const auto gttrs = kGttrs<T>;
  struct Case {
    const char* option;
    int n, nrhs, ldb;
    // Of several bad arguments the first counts: with "X", -1, -1 and 0 that is 1 for ?GTTRS, and
    // with "T" it is 2, for n. The leading dimension has to be at least 1 even for n = 0, so the
    // last case reports it.
    int gttrf, gttrs, gtsv, pttrf, pttrs;  ///< the bad argument; 0: none
  };
  constexpr int kOption = kIsComplex<T>;  // ?PTTRS has UPLO in complex precisions only
  constexpr Case kCases[] = {
      {"X", -1, -1, 0, 1, 1, 1, 1, 1}, {"T", -1, -1, 0, 1, 2, 1, 1, 1},
      {"N", 2, -1, 1, 0, 3, 2, 0, 2},  {"N", 2, 0, 1, 0, 10, 7, 0, 6},
      {"c", 0, 1, 0, 0, 10, 7, 0, 6},
  };
  for (const auto& [option, n, nrhs, ldb, trf, trs, sv, ptrf, ptrs] : kCases) {
    SCOPED_TRACE(testing::Message() << option << " " << n << " " << nrhs << " " << ldb);
    const auto expect = [](const char* routine, int badArgument, auto call) {
      if (badArgument) ExpectReport<T>(routine, badArgument, false, call);
    };
    expect("GTTRF", trf, [&](int* info) { kGttrf<T>(&n, a, a, a, a, ipiv, info); });
    expect("GTTRS", trs,
           [&](int* info) { gttrs(option, &n, &nrhs, a, a, a, a, ipiv, a, &ldb, info); });
    expect("GTSV", sv, [&](int* info) { kGtsv<T>(&n, &nrhs, a, a, a, a, &ldb, info); });
    expect("PTTRF", ptrf, [&](int* info) { kPttrf<T>(&n, d, a, info); });
    expect("PTSV", ptrs, [&](int* info) { kPtsv<T>(&n, &nrhs, d, a, a, &ldb, info); });
    // UPLO moves the other arguments one place on, so a bad leading dimension is 6 in real and 7
    // in complex precisions. The sum needs a bad argument in each row of kCases, for 0 + 1 would
    // no longer mean none.
    expect("PTTRS", ptrs + kOption, [&](int* info) {
      const auto solve = PerPrecision<T>(spttrs_, dpttrs_, cpttrs_, zpttrs_);
      if constexpr (kIsComplex<T>) {
        solve("L", &n, &nrhs, d, a, a, &ldb, info);
      } else {
        solve(&n, &nrhs, d, a, a, &ldb, info);
      }
    });
  }

  // A null array is to be reported even for an empty system. The leading dimension, also 0, is
  // invalid too in the last two calls, but the pointer goes first.
  const int n = 0;
  T* const null = nullptr;
  ExpectReport<T>("GTTRF", 5, true, [&](int* info) { kGttrf<T>(&n, a, a, a, null, ipiv, info); });
  ExpectReport<T>("GTTRS", 7, true,
                  [&](int* info) { gttrs("N", &n, &n, a, a, a, null, ipiv, a, &n, info); });
  ExpectReport<T>("PTSV", 4, true, [&](int* info) { kPtsv<T>(&n, &n, d, null, a, &n, info); });
}

TYPED_TEST(Tridiagonal, Gtts2ReportsBadArgumentsWithoutInfo) {
  using T = TypeParam;
  T b[2] = {5, 6};
  const int n = 2, itrans = 3;
  const auto call = [&](const int* ipiv) {
    // Throws away what earlier calls reported, so that only this one is returned.
    probes::TakeReports();
    Gtts2(&itrans, &n, &n, b, b, b, b, ipiv, b, &n);
    return probes::TakeReports();
  };
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + "GTTS2";
  // An itrans of 3 is outside 0 to 2. Here &n serves as ipiv merely because it isn't null; it
  // points to one number where two rows would need two.
  EXPECT_EQ(call(&n), (std::vector<probes::Report>{{name, 1}}));
  // A null array is reported as 100000 plus its position, here 8 for ipiv, and comes before the
  // invalid itrans.
  EXPECT_EQ(call(nullptr), (std::vector<probes::Report>{{name, 100008}}));
  EXPECT_EQ(b[1], T(6));
}

}  // namespace
}  // namespace qlapack
