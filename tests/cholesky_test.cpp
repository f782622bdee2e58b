/*
 * Compares the Cholesky routines, packed and full, with the reference ones, and checks what they
 * report, how many threads they use and what they do when memory runs out. A typical test makes a
 * positive definite matrix, lets a routine overwrite a copy, and holds the outcome against the
 * reference factor, or against a solution known beforehand. Factorization bundles such a matrix
 * with its expected factor, and its Expect can run many times because it works on copies.
 * Indefinite matrices get a -1 on the diagonal, whose place, counted from 1, must come back as
 * info.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "frame/reference.h"
#include "lapack/cholesky/compact.h"
#include "lapack/cholesky/packed.h"
#include "lapack/cholesky/potrf.h"
#include "lapack/cholesky/potrf_tuning.h"
#include "lapack/cholesky/potrs.h"
#include "qlapack.h"
#include "support/blas.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
class Cholesky : public testing::Test {};
TYPED_TEST_SUITE(Cholesky, Precisions);

// For complex T the real part is NaN and the imaginary part 0.
template <class T>
T NaN() {
  return std::numeric_limits<Real<T>>::quiet_NaN();
}

// The bound on Difference for results that may deviate by rounding only. Where results must agree
// exactly, the tests compare with == or with a Difference of 0.
constexpr double kRounding = 50;

// Factors a in place and returns info: 0, or the order of the first leading minor that isn't
// positive. The last argument is the length of the letter, which Fortran compilers expect behind
// the others.
template <class T>
int ReferencePotrf(Triangle triangle, int n, T* a, int lda) {
  int info = 0;
  fortran::potrf2<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
  return info;
}

// The exported routines as a C program sees them.
template <class T>
constexpr auto kPotrf = PerPrecision<T>(spotrf_, dpotrf_, cpotrf_, zpotrf_);
template <class T>
constexpr auto kPotri = PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_);
template <class T>
constexpr auto kPpsv = PerPrecision<T>(sppsv_, dppsv_, cppsv_, zppsv_);
template <class T>
constexpr auto kTrtrs = PerPrecision<T>(strtrs_, dtrtrs_, ctrtrs_, ztrtrs_);

constexpr Triangle kTriangles[] = {Triangle::Upper, Triangle::Lower};

/// A matrix, and the factor that the reference routine gives for it.
template <class T>
class Factorization {
 public:
  // Three spare rows below each column: Expect compares the whole storage, so a write into them
  // shows up as well.
  Factorization(Triangle triangle, int n) : Factorization(triangle, n, n + 3) {}
  Factorization(Triangle triangle, int n, int lda)
      : triangle_(triangle),
        a_(Stored(triangle, RandomPositiveDefinite<T>(n, lda))),
        expected_(a_) {
    ReferencePotrf(triangle, n, expected_.data.data(), a_.ld);
  }

  /// Compares what factor(triangle, n, a, lda) does.
  template <class Factor>
  void Expect(Factor factor) const {
    // The factor replaces its input, so a copy keeps a_ fresh for the next setting.
    TestMatrix<T> a = a_;
    EXPECT_EQ(factor(triangle_, a.rows, a.data.data(), a.ld), 0);
    EXPECT_LE(Difference(a.data, expected_.data), kRounding)
        << char(triangle_) << ", n = " << a.rows;
  }

 private:
  Triangle triangle_;
  // a_ has to stand before expected_, which is initialised as a copy of it and then factored in
  // place.
  TestMatrix<T> a_, expected_;
};

/// The packed form of one triangle.
template <class T>
std::vector<T> Pack(Triangle triangle, const TestMatrix<T>& a) {
  // Column after column without gaps. Of order 3, the upper triangle gives a00, a01, a11, a02,
  // a12, a22, and the lower one a00, a10, a20, a11, a21, a22.
  std::vector<T> packed;
  for (int j = 0; j < a.columns; ++j) {
    const bool isUpper = triangle == Triangle::Upper;
    for (int i = isUpper ? 0 : j; i < (isUpper ? j + 1 : a.rows); ++i) packed.push_back(a(i, j));
  }
  return packed;
}

TYPED_TEST(Cholesky, PotrfGivesTheReferenceFactorAndTouchesNothingElse) {
  for (const Triangle triangle : kTriangles) {
    for (const int n : {0, 1, 17, 59, 60, 131}) {
      const Factorization<TypeParam> factorization(triangle, n);
      ForEachSetting([&] { factorization.Expect(lapack::Potrf<TypeParam>); });
    }
    const Factorization<TypeParam> factorization(triangle, 350);  // in tiles
    for (const int threads : {1, 4}) {
      const probes::Threads scope(threads, ThreadPolicyAll);
      factorization.Expect(lapack::Potrf<TypeParam>);
    }
  }
}

TYPED_TEST(Cholesky, PotrfFactorsMatricesOfEveryShapeAlone) {
  const probes::Threads scope(1);
  for (const Triangle triangle : kTriangles) {
    for (int n = 0; n <= 50; ++n) {
      Factorization<TypeParam>(triangle, n).Expect(lapack::Potrf<TypeParam>);
    }
    for (const int n : {kFactorOrder<TypeParam>, 501}) {
      Factorization<TypeParam>(triangle, n).Expect(lapack::Potrf<TypeParam>);
    }
  }
}

// With a scale s, the matrix s A s has the factor U s. Nothing else may overflow or get lost.
TYPED_TEST(Cholesky, PotrfFactorsHugeAndTinyMatrices) {
  using R = Real<TypeParam>;
  // Half the exponent range, because an element of the matrix gets two scales. For float it is 64,
  // and the scales are 2^56 and 2^-56 in the first round, 2^-52 and 2^52 in the second.
  constexpr int kFar = std::numeric_limits<R>::max_exponent / 2;
  const int n = 21;
  const TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  TestMatrix<TypeParam> expected = a;
  ReferencePotrf(Triangle::Upper, n, expected.data.data(), n);
  for (const int first : {kFar - 8, -kFar + 12}) {
    SCOPED_TRACE(first);
    // For float the first round multiplies the leading block of order 10 by 2^112, the trailing
    // block by 2^-112, and what lies between them by 1. Powers of two change exponents alone, so
    // the scaling itself adds no rounding.
    const auto scale = [&](int i) { return std::ldexp(R(1), i < 10 ? first : -first); };
    TestMatrix<TypeParam> x = a;
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) x(i, j) = x(i, j) * scale(i) * scale(j);
    }
    EXPECT_EQ(lapack::Potrf(Triangle::Upper, n, x.data.data(), n), 0);
    // Column j of the factor carries scale(j), which is divided out here. Below the diagonal the
    // scaled input still stands; the expected elements replace it, so that only the upper triangle
    // counts.
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i <= j; ++i) x(i, j) /= scale(j);
      for (int i = j + 1; i < n; ++i) x(i, j) = expected(i, j);
    }
    EXPECT_LE(Difference(x.data, expected.data), kRounding);
  }
}

// The reciprocal of a single pivot would overflow. Other elements of its column aren't that small.
TYPED_TEST(Cholesky, PotrfTakesAPivotWithoutAReciprocal) {
  using R = Real<TypeParam>;
  // For float this is 2^-145. Its reciprocal, 2^145, is beyond the largest float, which lies just
  // below 2^128, while the reciprocal of its square root is an ordinary number.
  const R tiny = 16 * std::numeric_limits<R>::denorm_min();
  for (const int n : {2, 40}) {
    for (const int pivot : {0, n / 2}) {
      // L is the identity but for one column, which has the root of tiny on the diagonal and ones
      // below it. So the product can be written down without rounding errors from a matrix
      // multiplication.
      TestMatrix<TypeParam> l(n, n, n);  // A is L L^H
      for (int i = 0; i < n; ++i) l(i, i) = 1;
      l(pivot, pivot) = std::sqrt(tiny);
      for (int i = pivot + 1; i < n; ++i) l(i, pivot) = 1;
      TestMatrix<TypeParam> a = l;
      // Below the pivot, A has 1 times the root in the pivot's column, and to the right of it the
      // identity plus 1 everywhere in the lower triangle. For n = 2 and pivot 0 the rows of that
      // triangle are (tiny) and (root, 2).
      for (int i = pivot + 1; i < n; ++i) {
        a(i, pivot) = l(pivot, pivot);
        for (int j = pivot + 1; j <= i; ++j) a(i, j) += TypeParam(1);
      }
      // Set directly, since squaring the rounded root might not give tiny back.
      a(pivot, pivot) = tiny;
      EXPECT_EQ(lapack::Potrf(Triangle::Lower, n, a.data.data(), n), 0);
      EXPECT_LE(Difference(a.data, l.data), kRounding) << "n = " << n << ", pivot " << pivot;
    }
  }
}

/// The largest element of A - L L^H, in units of rounding.
template <class T>
double Residual(const TestMatrix<T>& a, const TestMatrix<T>& l) {
  using Exact = std::complex<long double>;
  // Sums in long double, so that the error measured is that of the factor and hardly that of this
  // check. Only the lower triangles are read, and A needs an element other than 0 there, as the
  // result is relative to the largest.
  long double error = 0, largest = 0;
  for (int j = 0; j < a.columns; ++j) {
    for (int i = j; i < a.rows; ++i) {
      Exact sum = a(i, j);
      for (int k = 0; k <= j; ++k) sum -= Exact(l(i, k)) * std::conj(Exact(l(j, k)));
      error = std::max(error, std::abs(sum));
      largest = std::max<long double>(largest, std::abs(a(i, j)));
    }
  }
  return error / largest / std::numeric_limits<Real<T>>::epsilon();
}

// Filters factor the covariances of what they know almost exactly, one after the other.
TYPED_TEST(Cholesky, PotrfFactorsSmallNearlySingularMatricesAsWellAsTheReference) {
  using T = TypeParam;
  // One wide random matrix supplies the runs: each takes the next n columns as its X and factors X
  // X^H.
  constexpr int kRuns = 200;
  int compared = 0;
  double sum = 0, sumOfReference = 0;
  for (const int n : {2, 3, 4, 5, 16}) {
    TestMatrix<T> x = RandomMatrix<T>(n, n * kRuns, n), a(n, n, n);
    for (int run = 0; run < kRuns; ++run) {
      T* const factor = &x(0, n * run);
      // These are the n elements of the first column of X. Its share in X X^H shrinks by 10^-4,
      // which leaves one direction of the matrix weak.
      for (int i = 0; i < n; ++i) factor[i] *= Real<T>(1e-2);
      blas::Gemm(Op::None, kAdjoint<T>, n, n, n, T(1), factor, n, factor, n, T(0), a.data.data(),
                 n);
      // The diagonal of a Hermitian matrix is real; imaginary parts that the product may have left
      // are dropped.
      for (int i = 0; i < n; ++i) a(i, i) = std::real(a(i, i));
      TestMatrix<T> own = a, reference = a;
      const int info = lapack::Potrf(Triangle::Lower, n, own.data.data(), n);
      // Without a complete factor from both routines there is no pair of residuals to compare.
      if (ReferencePotrf(Triangle::Lower, n, reference.data.data(), n) || info) continue;
      ++compared;
      sum += Residual(a, own);
      sumOfReference += Residual(a, reference);
    }
  }
  // Of the 1000 matrices, five orders with 200 runs each, at least 800 must have been compared, or
  // the sums would say little. They are sums because in a single run either routine may be the
  // luckier one.
  EXPECT_GE(compared, 4 * kRuns);
  EXPECT_LE(sum, 1.25 * sumOfReference);
}

// Covariances of half the rank, with so little on the diagonal that errors decide whether there is
// a factor: of products of whole numbers, which are exact. The reference refuses one in a hundred,
// but more where its BLAS rounds complex sums twice for each product.
TYPED_TEST(Cholesky, PotrfRefusesFewNearlySingularMatrices) {
  using T = TypeParam;
  using R = Real<T>;
  constexpr int n = 32, kRank = n / 2, kRuns = 400;
  TestMatrix<T> x = RandomMatrix<T>(n, kRank * kRuns, n), a(n, n, n);
  // Whole numbers this small have exact products and sums, so A has no rounding errors before the
  // shift is added.
  for (T& value : x.data) {
    if constexpr (kIsComplex<T>) {
      value = {std::rint(8 * value.real()), std::rint(8 * value.imag())};
    } else {
      value = std::rint(8 * value);
    }
  }
  int refused = 0;
  for (int run = 0; run < kRuns; ++run) {
    const T* const factor = &x(0, kRank * run);
    blas::Gemm(Op::None, kAdjoint<T>, n, n, kRank, T(1), factor, n, factor, n, T(0), a.data.data(),
               n);
    R largest = 0;
    for (int i = 0; i < n; ++i) largest = std::max(largest, std::real(a(i, i)));
    // With n = 32 this is 1.28 epsilon times the largest diagonal element. A has rank 16 at most,
    // so the shift is all that makes it positive definite.
    const R shift = R(0.04) * n * std::numeric_limits<R>::epsilon() * largest;
    for (int i = 0; i < n; ++i) a(i, i) = std::real(a(i, i)) + shift;
    refused += lapack::Potrf(Triangle::Lower, n, a.data.data(), n) != 0;
  }
  // At most 25 of the 400 may fail.
  EXPECT_LE(refused, kRuns / 16);
}

// It belongs to an unknown that is 0, whatever the others are.
TYPED_TEST(Cholesky, PotrfTakesAnInfiniteEntryOfTheDiagonal) {
  using T = TypeParam;
  for (const int n : {7, 60, 300}) {
    for (const Triangle triangle : kTriangles) {
      TestMatrix<T> a = RandomPositiveDefinite<T>(n, n);
      const int i = n / 3;
      a(i, i) = std::numeric_limits<Real<T>>::infinity();
      TestMatrix<T> expected = a;
      EXPECT_EQ(ReferencePotrf(triangle, n, expected.data.data(), n), 0);
      EXPECT_EQ(lapack::Potrf(triangle, n, a.data.data(), n), 0);
      // Infinite elements are compared by ==, then set to 0 in both: their difference would be NaN
      // and spoil the comparison of all the others.
      EXPECT_EQ(a(i, i), expected(i, i));
      a(i, i) = expected(i, i) = 0;
      EXPECT_LE(Difference(a.data, expected.data), kRounding) << char(triangle) << ", n = " << n;
    }
  }
}

// Some programs look by how much a matrix misses being positive definite.
TYPED_TEST(Cholesky, PotrfLeavesThePivotThatIsNotPositive) {
  using T = TypeParam;
  const probes::Threads scope(4);
  for (const int n : {10, 17, 40, 131, 350}) {
    for (const Triangle triangle : kTriangles) {
      TestMatrix<T> a = RandomPositiveDefinite<T>(n, n);
      // The third row from the end, so the minors before it stay positive. For n = 10 this is
      // index 7, and info must be 8.
      const int i = n - 3;
      a(i, i) = -1;
      TestMatrix<T> expected = a;
      EXPECT_EQ(ReferencePotrf(triangle, n, expected.data.data(), n), i + 1);
      EXPECT_EQ(lapack::Potrf(triangle, n, a.data.data(), n), i + 1);
      // Only the failing pivot is compared: -1 less what the rows before it take away. How far the
      // rest of the matrix has been changed is left open.
      EXPECT_LE(Difference<T>({a(i, i)}, {expected(i, i)}), kRounding)
          << char(triangle) << ", n = " << n;
    }
  }
}

TYPED_TEST(Cholesky, SmallCallsStartNoThreads) {
  const probes::Threads scope(8);
  const int n = 50, one = 1;
  int info = 0;
  TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  std::vector<TypeParam> packed = Pack(Triangle::Lower, a);
  std::vector<TypeParam> b(n, 1);
  // Discards the regions counted so far, so that the count at the end belongs to the calls below.
  probes::TakeRegions();
  kPpsv<TypeParam>("L", &n, &one, packed.data(), b.data(), &n, &info);
  // Must come before the two calls below, which expect the factor in a. The inverse comes last
  // because it overwrites that factor.
  EXPECT_EQ(lapack::Potrf(Triangle::Lower, n, a.data.data(), n), 0);
  kTrtrs<TypeParam>("L", "N", "N", &n, &one, a.data.data(), &n, b.data(), &n, &info);
  kPotri<TypeParam>("L", &n, a.data.data(), &n, &info);
  EXPECT_EQ(probes::TakeRegions(), 0);
}

TYPED_TEST(Cholesky, PotrfSharesWhatDoesNotPayWhenAllThreadsAreAskedFor) {
  const probes::Threads scope(4, ThreadPolicyAll);
  for (const int n : {16, 17, 64, 65, 200}) {
    Factorization<TypeParam>(Triangle::Lower, n)
        .Expect([](Triangle triangle, int n, auto* a, int lda) {
          probes::TakeRegions();
          const int info = lapack::Potrf(triangle, n, a, lda);
          // The comparison on the right counts as 0 or 1: no parallel region up to order 16, and
          // exactly one above it.
          EXPECT_EQ(probes::TakeRegions(), n > 16) << n;
          return info;
        });
    // The macro splits this at the comma into tileOrder < n and n > 16: the tiles are smaller than
    // the matrix exactly when its order is above 16.
    EXPECT_EQ(PotrfTune<TypeParam>(n, 4).tileOrder<n, n> 16) << n;
  }
}

TEST(Cholesky, PotrfFactorsALargerMatrix) {
  const probes::Threads scope(4);
  Factorization<float>(Triangle::Lower, 600).Expect(lapack::Potrf<float>);
}

TYPED_TEST(Cholesky, PotrfWorksInsideParallelRegions) {
  const probes::Threads scope(4, ThreadPolicyAll);
  const Factorization<TypeParam> factorization(Triangle::Upper, 131);
  InsideParallelRegions([&] { factorization.Expect(lapack::Potrf<TypeParam>); });
}

TYPED_TEST(Cholesky, PotrfTakesTilesOfAnyOrder) {
  for (const Triangle triangle : kTriangles) {
    const Factorization<TypeParam> factorization(triangle, 150);
    // Threads, then the order of the tiles. Among them 37 leaves a last tile of 2 rows (150 = 4 *
    // 37 + 2), 149 one of a single row, and 150 makes one tile of the whole matrix. 20 threads are
    // more than there are tiles of 100.
    for (const PotrfPlan& plan :
         {PotrfPlan{3, 16}, {2, 37}, {3, 149}, {1, 50}, {20, 100}, {2, 150}}) {
      factorization.Expect([&](Triangle, int n, TypeParam* a, int lda) {
        return PotrfThreaded(triangle, n, a, lda, plan);
      });
    }
  }
}

TYPED_TEST(Cholesky, PotrfTakesHalfTilesBehindWholeOnes) {
  const PotrfPlan plan = {4, 96};
  const auto potrf = [&](Triangle triangle, int n, TypeParam* a, int lda) {
    return PotrfThreaded(triangle, n, a, lda, plan);
  };
  const int n = 410;
  for (const Triangle triangle : kTriangles) {
    Factorization<TypeParam>(triangle, n).Expect(potrf);
    // In tiles of 96, rows 97 and 193 begin the second and the third tile, 241 begins the second
    // half of the third, and 290 is the second row of the fourth. The last row of all lies in the
    // remainder of 26 rows.
    for (const int bad : {97, 193, 241, 290, n}) {
      TestMatrix<TypeParam> a(n, n, n);
      for (int i = 0; i < n; ++i) a(i, i) = i + 1 == bad ? -1 : 1;
      EXPECT_EQ(potrf(triangle, n, a.data.data(), n), bad);
    }
  }
}

/// Columns that are a whole number of pages apart collide in the caches, and are copied.
TYPED_TEST(Cholesky, PotrfWorksWhenMemoryIsShort) {
  // A page in elements, 512 for double. Used as lda it puts the columns exactly one page apart,
  // while an lda of 100 keeps them dense.
  constexpr int kPage = 4096 / sizeof(TypeParam);
  for (const Triangle triangle : kTriangles) {
    for (const int lda : {100, kPage}) {
      const Factorization<TypeParam> factorization(triangle, 100, lda);
      // Expect still wants info = 0 and the right factor, so a failed allocation may cost speed
      // but never the result.
      WithEachAllocationFailing([&] {
        factorization.Expect([](Triangle triangle, int n, TypeParam* a, int lda) {
          return PotrfThreaded(triangle, n, a, lda, {2, 30});
        });
      });
    }
    const int n = kFactorOrder<TypeParam> + 40;
    const Factorization<TypeParam> factorization(triangle, n, 2 * kPage);
    WithEachAllocationFailing([&] {
      factorization.Expect([](Triangle triangle, int n, TypeParam* a, int lda) {
        // One thread and a single tile as large as the matrix.
        return PotrfThreaded(triangle, n, a, lda, {1, n});
      });
    });
  }
}

TYPED_TEST(Cholesky, GivesTheSameBitsInEveryRun) {
  const int n = 200;
  int info = 0;
  const TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  // Factors and then inverts, since the inverse starts from the factor in x. A difference in
  // either step reaches the final bits.
  ExpectTheSameBitsInEveryRun(a, [&](auto& x) {
    EXPECT_EQ(lapack::Potrf(Triangle::Lower, n, x.data.data(), n), 0);
    kPotri<TypeParam>("L", &n, x.data.data(), &n, &info);
    EXPECT_EQ(info, 0);
  });
  const std::vector<TypeParam> packed = Pack(Triangle::Upper, a);
  ExpectTheSameBitsInEveryRun(RandomMatrix<TypeParam>(n, 2, n), [&](auto& x) {
    // The solver overwrites the packed matrix with its factor, so each run needs a new copy.
    std::vector<TypeParam> ap = packed;
    kPpsv<TypeParam>("U", &n, &x.columns, ap.data(), x.data.data(), &n, &info);
    EXPECT_EQ(info, 0);
  });
}

TYPED_TEST(Cholesky, PotrfReportsTheFirstBadMinor) {
  const probes::Threads scope(4);
  const int n = 130;
  for (int run = 0; run < 50; ++run) {
    // Both places are counted from 1. Run 1 gives 38 and 52; run 3 gives 112 and, cut off at n,
    // 130. Tiles further on may meet the second -1 early, but info must name the first.
    const int first = 1 + 37 * run % n;
    const int second = std::min(n, first + 1 + 13 * run % 100);
    TestMatrix<TypeParam> a(n, n, n);
    // In a diagonal matrix no row changes another, so the pivots are the elements themselves.
    for (int i = 0; i < n; ++i) a(i, i) = i + 1 == first || i + 1 == second ? -1 : 1;
    const Triangle triangle = run % 2 ? Triangle::Upper : Triangle::Lower;
    ASSERT_EQ(lapack::Potrf(triangle, n, a.data.data(), n), first);
  }
}

TEST(Cholesky, PotrfCountsElementsBeyond32Bits) {
  const int n = 300;
  const FarMatrix<float> a(n);
  // 4 on the diagonal and 0 elsewhere has a factor with 2 on the diagonal, so no reference routine
  // is needed.
  for (int i = 0; i < n; ++i) a(i, i) = 4;

  const probes::Threads scope(4);
  EXPECT_EQ(lapack::Potrf(Triangle::Lower, n, a.Data(), a.ld), 0);
  for (int i = 0; i < n; ++i) EXPECT_EQ(a(i, i), 2);
}

TYPED_TEST(Cholesky, PotrfTuningKeepsItsBounds) {
  using T = TypeParam;
  for (const int threads : {1, 2, 3, 8, 9, 96, 200}) {
    for (const int n : {0, 64, 65, 500, 801, 1000, 2500, 50000, 100000}) {
      SCOPED_TRACE(testing::Message() << "n = " << n << ", " << threads << " threads");
      const PotrfPlan plan = PotrfTune<T>(n, threads);
      // One thread is planned exactly when no more are offered or the order is below 100; of the
      // orders here that means 0, 64 and 65.
      EXPECT_EQ(plan.threads == 1, threads == 1 || n < 100);
      EXPECT_LE(plan.threads, threads);
      // The bounds on the tiles hold for plans with several threads only.
      if (plan.threads == 1) continue;
      EXPECT_GE(plan.tileOrder, 16);
      EXPECT_LE(plan.tileOrder, 480);
    }
  }
  // Order 1000 must not occupy half of 96 threads, while order 60000 gets them all.
  EXPECT_LT(PotrfTune<T>(1000, 96).threads, 50);
  EXPECT_EQ(PotrfTune<T>(60000, 96).threads, 96);
}

TYPED_TEST(Cholesky, PotrfHasTheMeasuredTilesForManyThreads) {
  using T = TypeParam;
  for (const int n : {801, 1000}) {
    // The values stand for float, double, complex float and complex double, in this order.
    EXPECT_EQ(PotrfTune<T>(n, 9).tileOrder, PerPrecision<T>(64, 64, 64, 32));
    EXPECT_EQ(PotrfTune<T>(n, 96).tileOrder, PerPrecision<T>(64, 48, 64, 32));
  }
  if constexpr (std::is_same_v<T, double>) {
    // Pairs of threads and tile order. The order doesn't grow steadily with the threads: it is 352
    // for 24, 224 for 64 and 352 again for 200. Whoever changes the tuning has to change these
    // numbers with it.
    for (const auto& [threads, order] : {std::pair(12, 256), {24, 352}, {64, 224}, {200, 352}}) {
      EXPECT_EQ(PotrfTune<T>(50000, threads).tileOrder, order) << threads << " threads";
    }
  }
}

TYPED_TEST(Cholesky, ConversionsCopyTheTriangleAndNothingElse) {
  for (const Triangle triangle : kTriangles) {
    const char* uplo = fortran::Letter(triangle);
    for (const int n : {1, 7, 9, 384, 385}) {
      const auto a = Stored(triangle, RandomMatrix<TypeParam>(n, n, n + 1));
      const std::vector<TypeParam> packed = Pack(triangle, a);
      ForEachSetting([&] {
        // A value that no successful call returns, so the routine has to store the 0 itself.
        int info = 99;
        std::vector<TypeParam> ap(packed.size());
        Trttp(uplo, &n, a.data.data(), &a.ld, ap.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(ap, packed);
        // Begins as NaN throughout, so an element of the triangle that the conversion skips stays
        // NaN instead of passing by chance.
        TestMatrix<TypeParam> full(n, n, n + 1, NaN<TypeParam>());
        Tpttr(uplo, &n, packed.data(), full.data.data(), &full.ld, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(Difference(full.data, a.data), 0) << "n = " << n;
      });
    }
  }
}

/// An unpacked matrix of this order is too large for the stack.
constexpr int kOrderOnHeap = 200;

/// Solves with several settings, and compares with the reference routine.
template <class T>
void CheckPpsv(Triangle triangle, int n, int nrhs) {
  const char* uplo = fortran::Letter(triangle);
  const std::vector<T> packed = Pack(triangle, RandomPositiveDefinite<T>(n, n));
  const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 2);
  std::vector<T> expectedFactor = packed;
  TestMatrix<T> expected = b;
  int info = 0;
  // Solves with copies, which then hold the expected factor and the expected solution.
  fortran::ppsv_netlib<T>(uplo, &n, &nrhs, expectedFactor.data(), expected.data.data(), &b.ld,
                          &info, 1);
  const auto check = [&] {
    std::vector<T> ap = packed;
    TestMatrix<T> x = b;
    kPpsv<T>(uplo, &n, &nrhs, ap.data(), x.data.data(), &b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(Difference(ap, expectedFactor), kRounding) << "n = " << n;
    EXPECT_LE(Difference(x.data, expected.data), kRounding) << "n = " << n;
  };
  ForEachSetting(check);
  // Only at this order does the matrix go to the heap, where a failing allocation can be met; the
  // results must be the same.
  if (n == kOrderOnHeap) WithEachAllocationFailing(check);
}

TYPED_TEST(Cholesky, PpsvSolvesAndReturnsTheFactor) {
  for (const Triangle triangle : kTriangles) {
    for (const int n : {1, 60, kOrderOnHeap}) CheckPpsv<TypeParam>(triangle, n, 3);
    // Without right sides there is nothing to solve, but the factor must be returned all the same.
    CheckPpsv<TypeParam>(triangle, 97, 0);
  }
}

TYPED_TEST(Cholesky, PpsvLeavesTheRightSideAloneWhenTheMatrixIsIndefinite) {
  const int n = 120;
  const int nrhs = 1;
  TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  // Index 70 is row 71, the info expected below.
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

TYPED_TEST(Cholesky, PosvAndPotrsSolve) {
  using T = TypeParam;
  const int n = 45, nrhs = 3;
  const TestMatrix<T> a = RandomPositiveDefinite<T>(n, n + 1), x = RandomMatrix<T>(n, nrhs, n + 2);
  TestMatrix<T> b = x;
  // Makes b = A x, so x is the known solution. It reads both triangles of a, and therefore uses
  // the matrix before Stored has reduced it to one.
  blas::Gemm(Op::None, Op::None, n, nrhs, n, T(1), a.data.data(), a.ld, x.data.data(), x.ld, T(0),
             b.data.data(), b.ld);
  for (const Triangle triangle : kTriangles) {
    const char* uplo = fortran::Letter(triangle);
    TestMatrix<T> factor = Stored(triangle, a), first = b, second = b, third = b;
    int info = 99;
    Posv(uplo, &n, &nrhs, factor.data.data(), &a.ld, first.data.data(), &b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(Difference(first.data, x.data), kRounding);
    // Relies on the factor that Posv has just left in place of the matrix.
    Potrs(uplo, &n, &nrhs, factor.data.data(), &a.ld, second.data.data(), &b.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(Difference(second.data, x.data), kRounding);

    TestMatrix<T> indefinite = a;
    indefinite(30, 30) = -1;
    Posv(uplo, &n, &nrhs, indefinite.data.data(), &a.ld, third.data.data(), &b.ld, &info);
    EXPECT_EQ(info, 31);
    // Compared exactly: after a failed factorization the right sides must not have been touched.
    EXPECT_EQ(third.data, b.data);
  }
}

TYPED_TEST(Cholesky, TrtrsSolvesWithEveryFormOfTheTriangle) {
  const int n = 5;
  const TestMatrix<TypeParam> a = RandomPositiveDefinite<TypeParam>(n, n);
  for (const char* uplo : {"U", "l"}) {
    for (const char* trans : {"n", "T", "C"}) {
      for (const char* diag : {"N", "u"}) {
        SCOPED_TRACE(std::string(uplo) + trans + diag);
        const int nrhs = *trans == 'n' ? 9 : 2;
        const TestMatrix<TypeParam> x = RandomMatrix<TypeParam>(n, nrhs, n);
        TestMatrix<TypeParam> b = x;
        const TypeParam one = 1;
        // Multiplies x by the triangle in the form under test, so that solving has to lead back to
        // x. The four ones at the end are the lengths of the letters.
        fortran::trmm<TypeParam>("L", uplo, trans, diag, &n, &nrhs, &one, a.data.data(), &n,
                                 b.data.data(), &n, 1, 1, 1, 1);
        int info = 0;
        kTrtrs<TypeParam>(uplo, trans, diag, &n, &nrhs, a.data.data(), &n, b.data.data(), &n,
                          &info);
        EXPECT_EQ(info, 0);
        // The error of a solution also grows with the condition of the triangle, so the bound is
        // 1000 here instead of 50.
        EXPECT_LE(Difference(b.data, x.data), 20 * kRounding);
      }
    }
  }
}

TYPED_TEST(Cholesky, TrtrsReportsTheFirstZeroOnTheDiagonal) {
  const int n = 5;
  const int nrhs = 1;
  TestMatrix<TypeParam> a(n, n, n);
  // The diagonal is 1, 0, 1, 0, 1: of the zeros in rows 2 and 4, the first must be reported.
  for (const int i : {0, 2, 4}) a(i, i) = 1;
  const std::vector<TypeParam> b(n, 3);
  std::vector<TypeParam> x = b;
  int info = 0;
  kTrtrs<TypeParam>("U", "N", "N", &n, &nrhs, a.data.data(), &n, x.data(), &n, &info);
  EXPECT_EQ(info, 2);
  // With a unit diagonal the stored zeros aren't looked at and the triangle is the identity. x is
  // not reset in between, so the last comparison also shows that the failed call left it alone.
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
  // Several arguments are bad in some rows, and the first in the routine's own order must win.
  // With n = 2 and nrhs = -1, an lda of 1 is the fault for POTRF, argument 4, but POTRS finds nrhs
  // first, argument 3. The last row shows that ldb must be at least 1 even when n is 0.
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
    // Where the table has 0, the routine isn't called at all.
    const auto expect = [](const char* routine, int badArgument, auto call) {
      if (badArgument) ExpectReport<T>(routine, badArgument, false, call);
    };
    expect("POTRF", potrf, [&](int* info) { kPotrf<T>(o, &n, a, &lda, info); });
    expect("TRTTP", potrf, [&](int* info) { Trttp(o, &n, a, &lda, b, info); });
    // TPTTR takes the packed matrix before the full one, which moves lda from place 4 to 5.
    expect("TPTTR", potrf == 4 ? 5 : potrf, [&](int* info) { Tpttr(o, &n, b, a, &lda, info); });
    expect("POTRS", potrs, [&](int* info) { Potrs(o, &n, &nrhs, a, &lda, b, &ldb, info); });
    expect("POSV", potrs, [&](int* info) { Posv(o, &n, &nrhs, a, &lda, b, &ldb, info); });
    expect("PPSV", ppsv, [&](int* info) { kPpsv<T>(o, &n, &nrhs, a, b, &ldb, info); });
    // The three options lie side by side in one string, and each pointer starts at its own letter.
    expect("TRTRS", trtrs,
           [&](int* info) { kTrtrs<T>(o, o + 1, o + 2, &n, &nrhs, a, &lda, b, &ldb, info); });
  }
}

TYPED_TEST(Cholesky, ReportsNullPointers) {
  using T = TypeParam;
  // Serves as order, number of right sides and leading dimension at once.
  const int n = 1;
  T* const null = nullptr;
  T a = 1;
  ExpectReport<T>("POTRF", 3, true, [&](int* info) { kPotrf<T>("U", &n, null, &n, info); });
  ExpectReport<T>("PPSV", 4, true, [&](int* info) { kPpsv<T>("U", &n, &n, null, &a, &n, info); });
  ExpectReport<T>("TRTRS", 8, true,
                  [&](int* info) { kTrtrs<T>("U", "N", "N", &n, &n, &a, &n, null, &n, info); });
  // Both uplo and info are null. The report names info, argument 5, although uplo stands before
  // it.
  kPotrf<T>(nullptr, &n, &a, &n, nullptr);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + "POTRF";
  EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, 100005}}));
}

}  // namespace
}  // namespace qlapack
