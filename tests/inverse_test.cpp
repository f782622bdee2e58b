/*
 * Inverts matrices from their Cholesky or LU factors through the Fortran entry points, in four
 * precisions, and measures how far the product with the matrix is from the identity. CholeskyCase
 * and LuCase factor a matrix once; their Check inverts a copy, so that one case serves many thread
 * counts, workspaces and failing allocations. Where the exact inverse is known,
 * InvertWithoutInterchanges takes factors written by hand, and the result has to match in each
 * element. Other tests compare with the reference routine, or look at workspace queries, argument
 * reports, far offsets and the tuning tables.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>

#include "frame/reference.h"
#include "lapack/cholesky/compact.h"
#include "lapack/cholesky/potri_tuning.h"
#include "lapack/lu/getri_workspace.h"
#include "qlapack.h"
#include "support/blas.h"
#include "support/hard_matrices.h"
#include "support/matrices.h"
#include "support/probes.h"
#include "support/settings.h"
#include "tiles/inverse.h"

namespace qlapack {
namespace {

template <class T>
class Inverse : public testing::Test {};
TYPED_TEST_SUITE(Inverse, Precisions);

// PerPrecision takes its choices in the order float, double, complex float, complex double.
template <class T>
constexpr auto kPotri = PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_);
template <class T>
constexpr auto kGetri = PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_);

template <class T>
double Largest(const TestMatrix<T>& a) {
  double largest = 0;
  // A NaN is passed over here, as std::max keeps its first argument if the comparison is false.
  // InverseError therefore looks for NaNs itself.
  for (const T& x : a.data) largest = std::max<double>(largest, std::abs(x));
  return largest;
}

/// How far inverse A is from the identity, in units of rounding; without end if a NaN got in.
template <class T>
double InverseError(const TestMatrix<T>& a, const TestMatrix<T>& inverse) {
  const int n = a.rows;
  TestMatrix<T> product(n, n, n);
  // Starts as -I, to which Gemm adds inverse A, so that only the error is left.
  for (int j = 0; j < n; ++j) product(j, j) = -1;
#pragma omp critical(reference)
  // The critical section lets one thread at a time into this product, since checks are also made
  // inside parallel regions.
  blas::Gemm(Op::None, Op::None, n, n, n, T(1), inverse.data.data(), inverse.ld, a.data.data(),
             a.ld, T(1), product.data.data(), n);
  for (const T& x : product.data) {
    if (std::isnan(std::abs(x))) return std::numeric_limits<double>::infinity();
  }
  // An element of the product is a sum of n terms, each at most the largest of A times the largest
  // of the inverse. Errors are measured against that bound, so good results may lie far below 1.
  const double size = n * Largest(a) * Largest(inverse);
  return Largest(product) / size / std::numeric_limits<Real<T>>::epsilon();
}

// Bounds both InverseError and Difference. Tests that have to tell a good method from a slightly
// worse one pass a much smaller bound to Check.
constexpr double kRounding = 10;

/// Threads and policies that take the two ways, whatever the order is.
constexpr std::pair<int, int> kAloneAndByTiles[] = {{1, ThreadPolicyTuned}, {3, ThreadPolicyAll}};

/// As ill-conditioned as its Cholesky factor bears.
template <class T>
TestMatrix<T> NearlySingularKernel(int n) {
  return KernelMatrix<T>(n, 0.1, sizeof(Real<T>) == 4 ? 1e-3 : 1e-10);
}

// ---- ?POTRI ----------------------------------------------------------------------------------

/// A positive definite matrix, and its factor in one triangle with NaN around it. There is a column
/// too many behind it: the BLAS's complex dot products look at one element beyond a row.
template <class T>
struct CholeskyCase {
  CholeskyCase(Triangle triangle, int n)
      : CholeskyCase(triangle, RandomPositiveDefinite<T>(n, n)) {}
  CholeskyCase(Triangle triangle, const TestMatrix<T>& matrix)
      : triangle(triangle), a(matrix), factor(a.rows, a.rows + 1, a.rows + 3) {
    const int n = a.rows;
    for (int j = 0; j < n; ++j) std::copy_n(&a(0, j), n, &factor(0, j));
    // Potrf2 works on the copy in `factor`, as Check needs the matrix itself to multiply with the
    // inverse.
    lapack::Potrf2(triangle, n, factor.data.data(), factor.ld);
    for (int j = 0; j < n; ++j) {
      // Runs to factor.ld rather than n, so that the three spare rows below each column get NaN as
      // well. The additional column is left as it is, since it may be read.
      for (int i = 0; i < factor.ld; ++i) {
        if (!IsInTriangle(i, j)) factor(i, j) = std::numeric_limits<Real<T>>::quiet_NaN();
      }
    }
  }

  bool IsInTriangle(int i, int j) const {
    return i < a.rows && (triangle == Triangle::Upper ? i <= j : i >= j);
  }

  // Works on a copy of the factor, so a case can be checked again and by several threads. `most`
  // is the largest InverseError allowed.
  void Check(double most = kRounding) const {
    const int n = a.rows;
    TestMatrix<T> x = factor;
    // No valid result for these orders is 99, so a routine that doesn't set INFO is noticed.
    int info = 99;
    kPotri<T>(fortran::Letter(triangle), &n, x.data.data(), &x.ld, &info);
    EXPECT_EQ(info, 0);
    TestMatrix<T> inverse(n, n, n);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < x.ld; ++i) {
        if (IsInTriangle(i, j)) {
          inverse(i, j) = x(i, j);
          // Only one triangle is computed; the other follows, as the inverse of a Hermitian matrix
          // is Hermitian.
          if (i != j) inverse(j, i) = Conj(x(i, j));
        } else {
          // Compares bytes, because a NaN isn't equal to itself.
          EXPECT_EQ(std::memcmp(&x(i, j), &factor(i, j), sizeof(T)), 0) << i << ", " << j;
        }
      }
    }
    EXPECT_LE(InverseError(a, inverse), most) << char(triangle) << ", n = " << n;
  }

  Triangle triangle;
  // Has to be declared before `factor`, whose initializer reads a.rows.
  TestMatrix<T> a;
  TestMatrix<T> factor;
};

TYPED_TEST(Inverse, PotriInvertsInItsTriangleAndTouchesNothingElse) {
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    for (const int n : {1, 10, 30, 31, 97}) {
      const CholeskyCase<TypeParam> example(triangle, n);
      ForEachSetting([&] { example.Check(); });
    }
    const probes::Threads scope(8);
    CholeskyCase<TypeParam>(triangle, 300).Check();
  }
}

TYPED_TEST(Inverse, PotriInvertsSmallMatricesThatAreNearlySingular) {
  for (unsigned seed = 0; seed < 400; ++seed) {
    // Orders from 3 to 10, each with 50 seeds.
    const TestMatrix<TypeParam> a = HardPositiveDefinite<TypeParam>(3 + seed % 8, seed);
    for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
      CholeskyCase<TypeParam>(triangle, a).Check();
    }
  }
}

/// Of more than one block, each as ill-conditioned as the whole. Only the order of U X = I bears
/// that: others give indefinite matrices.
TYPED_TEST(Inverse, PotriInvertsKernelMatrices) {
  using T = TypeParam;
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    const CholeskyCase<T> example(triangle, NearlySingularKernel<T>(kInverseOrder<T> + 70));
    for (const int threads : {1, 3, 12}) {
      SCOPED_TRACE(testing::Message() << threads << " threads");
      const probes::Threads scope(threads);
      // A hundredth of the usual bound, which an inverse from an unsuitable order of steps would
      // miss.
      example.Check(0.1);
    }
  }
}

TYPED_TEST(Inverse, PotriTakesTilesOfAnyOrder) {
  using T = TypeParam;
  std::vector<int> orders(70);
  std::iota(orders.begin(), orders.end(), 1);
  orders.push_back(530);  // more than a product adds up at once
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    for (const int n : orders) {
      TestMatrix<T> x = RandomPositiveDefinite<T>(n, n);  // a triangle of it serves as a factor
      // The leading dimension is n, so the added elements form column n and the others keep their
      // places. `expected` is copied only afterwards, to have the same length.
      x.data.resize(n * (n + 1));                         // for the BLAS, as above
      TestMatrix<T> expected = x;
      int info = 99;
      fortran::potri_netlib<T>(fortran::Letter(triangle), &n, expected.data.data(), &n, &info, 1);
      const View<T> factor = {x.data.data(), n, n, n, triangle == Triangle::Lower};
      // One thread and a window of one, with a single tile of order n, so that each order in the
      // list is met by the work inside a tile.
      EXPECT_TRUE(InvertCholeskyByTiles(factor, {1, n, 1}));
      EXPECT_LT(Difference(x.data, expected.data), kRounding) << char(triangle) << ", n = " << n;
    }
  }
}

// ---- ?GETRI ----------------------------------------------------------------------------------

template <class T>
struct LuCase {
  explicit LuCase(int n) : LuCase(RandomMatrix<T>(n, n, n + 3)) {}
  // The factors start as a copy of the member `a`, which is declared first for that reason.
  explicit LuCase(const TestMatrix<T>& matrix) : a(matrix), factors(a), pivots(a.rows) {
    lapack::Getrf2(a.rows, a.rows, factors.data.data(), factors.ld, pivots.data());
  }

  // Needs lwork >= 1, as work[0] is read at the end. A smaller workspace than the best is no error
  // from n on.
  void Check(int lwork, double most = kRounding) const {
    const int n = a.rows;
    TestMatrix<T> inverse = factors;
    std::vector<T> work(lwork, 7);
    int info = 99;
    kGetri<T>(&n, inverse.data.data(), &inverse.ld, pivots.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(InverseError(a, inverse), most) << "n = " << n << ", LWORK = " << lwork;
    const int query = -1;
    T answer = 0;
    kGetri<T>(&n, nullptr, &inverse.ld, nullptr, &answer, &query, &info);
    // WORK(1) has to tell the best size even if the call was given less, just as the query does.
    EXPECT_EQ(work[0], answer);
  }

  TestMatrix<T> a;
  TestMatrix<T> factors;
  std::vector<int> pivots;
};

TYPED_TEST(Inverse, GetriInvertsWithAnyWorkspace) {
  for (const int n : {1, 2, 5, 6, 10, 50, 51, 97}) {
    const LuCase<TypeParam> example(n);
    ForEachSetting([&] {
      // The least workspace that is allowed, and then one with plenty of room.
      example.Check(n);
      example.Check(400 * n);
    });
  }
  const probes::Threads scope(8);
  LuCase<TypeParam>(300).Check(300);
}

/// That of fourth differences, divided by 3 so that its elements are rounded.
template <class T>
TestMatrix<T> DifferenceMatrix(int n) {
  constexpr double kStencil[] = {6, -4, 1};
  TestMatrix<T> a(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = std::max(j - 2, 0); i <= std::min(j + 2, n - 1); ++i) {
      // Gives 2 on the diagonal, -4/3 beside it and 1/3 two places off; the last two are rounded.
      a(i, j) = Real<T>(kStencil[std::abs(i - j)] / 3);
    }
  }
  return a;
}

/// With these the product of U^-1 and L^-1 has ten times the errors of the solution of Y L = U^-1.
TYPED_TEST(Inverse, GetriInvertsMatricesWithIllConditionedFactors) {
  using T = TypeParam;
  const int n = 200;
  const LuCase<T> differences(DifferenceMatrix<T>(n)), kernel(NearlySingularKernel<T>(n));
  for (const auto& [threads, policy] : kAloneAndByTiles) {
    SCOPED_TRACE(testing::Message() << threads << " threads");
    const probes::Threads scope(threads, policy);
    // Bounds far below kRounding, since they have to tell the two ways of solving apart.
    differences.Check(n, 0.012);
    kernel.Check(n, 0.1);
  }
}

/// Puts the inverse of L U in the place of these factors.
template <class T>
void InvertWithoutInterchanges(TestMatrix<T>& a) {
  const int n = a.rows;
  std::vector<int> pivots(n);
  // Pivot i names row i itself, counted from 1, so no columns are exchanged and the result is the
  // inverse of L U alone.
  std::iota(pivots.begin(), pivots.end(), 1);
  std::vector<T> work(n);
  int info = 99;
  kGetri<T>(&n, a.data.data(), &a.ld, pivots.data(), work.data(), &n, &info);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(Inverse, GetriKeepsOverflowToWhereItBelongs) {
  using T = TypeParam;
  const probes::Threads scope(4);
  for (const int n : {3, 10, 70, 330}) {
    TestMatrix<T> a(n, n, n);
    for (int i = 0; i < n; ++i) a(i, i) = 1;
    const TestMatrix<T> identity = a;
    // For float this is 2^-129, whose reciprocal 2^129 lies beyond the largest number, just below
    // 2^128.
    a(0, 0) = std::numeric_limits<Real<T>>::min() / 8;
    InvertWithoutInterchanges(a);
    // Written as a negation so that a NaN passes too, besides an infinity.
    EXPECT_FALSE(std::abs(a(0, 0)) < 1);
    a(0, 0) = 1;
    // Once the corner is put back, the rest has to be the identity: an infinity multiplied by one
    // of the zeros would have left a NaN.
    EXPECT_EQ(a.data, identity.data) << "n = " << n;
  }
}

/// The elements on the diagonal are so large that their products with finite elements of the
/// inverse may overflow. The exact inverse has powers of 2.
TYPED_TEST(Inverse, GetriOverflowsOnlyWhereTheInverseDoes) {
  using T = TypeParam;
  constexpr int kRange = std::numeric_limits<Real<T>>::max_exponent;
  const auto power = [](int exponent) { return T(std::scalbn(Real<T>(1), exponent)); };
  for (const int threads : {1, 4}) {
    const probes::Threads scope(threads);
    for (const int n : {50, 110, 350}) {
      // Grows from 0 to nearly half the range of exponents. For float and n = 50 the last is 64 *
      // 49 / 50 = 62, rounded down.
      const auto growth = [=](int j) { return kRange / 2 * j / n; };
      TestMatrix<T> a(n, n, n);
      for (int j = 0; j < n; ++j) {
        a(j, j) = power(kRange * 3 / 4);
        if (j > 0) a(j - 1, j) = -power(kRange * 3 / 4 + growth(j) - growth(j - 1));
      }
      InvertWithoutInterchanges(a);
      TestMatrix<T> expected(n, n, n);
      for (int j = 0; j < n; ++j) {
        // For float the diagonal of U is 2^96 and that of its inverse 2^-96. With n = 50 the upper
        // right corner becomes 2^(62 - 0 - 96) = 2^-34.
        for (int i = 0; i <= j; ++i) expected(i, j) = power(growth(j) - growth(i) - kRange * 3 / 4);
      }
      EXPECT_EQ(a.data, expected.data) << "n = " << n << ", threads " << threads;
    }
  }
}

/// L^-1 overflows, but U is large enough to make up for it. The exact inverse has powers of 2.
TYPED_TEST(Inverse, GetriNeedsNoInverseOfL) {
  using T = TypeParam;
  constexpr int kRange = std::numeric_limits<Real<T>>::max_exponent;
  const int n = 100;
  // For float the exponents are asked to go up to 192. L^-1 has elements 2^(growth[i] -
  // growth[j]), so up to 2^192, but dividing by the diagonal 2^96 of U brings them down to 2^96 at
  // most.
  const std::vector<int> growth = Grades(n, 0, kRange * 3 / 2);
  TestMatrix<T> factors(n, n, n), expected(n, n, n);
  for (int j = 0; j < n; ++j) {
    factors(j, j) = std::ldexp(Real<T>(1), kRange * 3 / 4);
    // Elements below the diagonal belong to L, whose own diagonal of ones isn't stored; factors(j,
    // j) is that of U.
    if (j > 0) factors(j, j - 1) = -std::ldexp(Real<T>(1), growth[j] - growth[j - 1]);
    for (int i = j; i < n; ++i) {
      expected(i, j) = std::ldexp(Real<T>(1), growth[i] - growth[j] - kRange * 3 / 4);
    }
  }
  for (const auto& [threads, policy] : kAloneAndByTiles) {
    const probes::Threads scope(threads, policy);
    TestMatrix<T> a = factors;
    InvertWithoutInterchanges(a);
    EXPECT_TRUE(a.data == expected.data) << threads << " threads";
  }
}

/// The last pivot is subnormal, but its reciprocal is finite, and so is the inverse.
TYPED_TEST(Inverse, GetriTakesSubnormalPivots) {
  using T = TypeParam;
  // For float this is 2^-127, with the reciprocal 2^127, which is just within the range.
  const Real<T> pivot = std::numeric_limits<Real<T>>::min() / 2;
  const probes::Threads scope(4);
  for (const int n : {2, 70, 330}) {
    TestMatrix<T> a(n, n, n), expected(n, n, n);
    for (int i = 0; i < n; ++i) a(i, i) = 16, expected(i, i) = 1 / 16.0;
    // The exact element is -16 / (16 * pivot) = -1 / pivot. Multiplying 16 by 1 / pivot first
    // would give 2^131 for float and overflow before the division by 16.
    a(0, n - 1) = 16, expected(0, n - 1) = -1 / pivot;
    a(n - 1, n - 1) = pivot, expected(n - 1, n - 1) = 1 / pivot;
    InvertWithoutInterchanges(a);
    EXPECT_TRUE(a.data == expected.data) << "n = " << n;
  }
}

TYPED_TEST(Inverse, GetriTellsItsWorkspace) {
  using T = TypeParam;
  const auto query = [](int n, int threads, int policy) {
    const probes::Threads scope(threads, policy);
    // A query needs neither a matrix nor a valid LDA, so 0 has to pass even for n = 1000.
    const int lda = 0;
    const int lwork = -1;
    int info = 99;
    T answer = 0;
    kGetri<T>(&n, nullptr, &lda, nullptr, &answer, &lwork, &info);
    EXPECT_EQ(info, 0);
    return std::real(answer);
  };
  // Each sum is n * t * w + t * t * (w + 4) for a tile order t and a window w. For double, t = 100
  // and w = 10 give 1000000 + 140000; for float, n is rounded up to 1008, a multiple of 16.
  EXPECT_EQ(query(1000, 4, ThreadPolicyAuto),
            PerPrecision<T>(1008 * 96 * 10 + 96 * 96 * 14, 1000 * 100 * 10 + 100 * 100 * 14,
                            1000 * 84 * 12 + 84 * 84 * 16, 1000 * 84 * 8 + 84 * 84 * 12));
  EXPECT_EQ(query(1000, 1, ThreadPolicyTuned), 64 * 1000);  // as the reference routine
  // Without any columns only the second term remains, with t = 16.
  EXPECT_EQ(query(0, 4, ThreadPolicyAll), 16 * 16 * (PerPrecision<T>(8, 4, 8, 8) + 4));
}

// ---- both ------------------------------------------------------------------------------------

TYPED_TEST(Inverse, WorksInsideParallelRegions) {
  const CholeskyCase<TypeParam> cholesky(Triangle::Lower, 120);
  const LuCase<TypeParam> lu(120);
  const probes::Threads scope(4, ThreadPolicyAll);
  InsideParallelRegions([&] {
    // Check changes only its own copies, so all threads can use the same two cases.
    cholesky.Check();
    lu.Check(120);
  });
}

TYPED_TEST(Inverse, WorksWhenMemoryIsShort) {
  const CholeskyCase<TypeParam> cholesky(Triangle::Upper, kInverseOrder<TypeParam>);
  const LuCase<TypeParam> lu(100);
  for (const auto& [threads, policy] : kAloneAndByTiles) {
    const probes::Threads scope(threads, policy);
    // Check still expects INFO = 0 and a good inverse, so a failed allocation may cost time but
    // must not show in the result.
    WithEachAllocationFailing([&] { cholesky.Check(); });
    WithEachAllocationFailing([&] { lu.Check(100); });
  }
}

TYPED_TEST(Inverse, ReportsTheFirstZeroOnTheDiagonalAndChangesNothing) {
  using T = TypeParam;
  const int n = 80;
  TestMatrix<T> a = RandomMatrix<T>(n, n, n);
  // Two zeros, of which the first has to be reported: index 2 is position 3, as LAPACK counts from
  // 1.
  a(2, 2) = a(4, 4) = 0;
  // All n pivots are n, which is a valid row for each of them.
  const std::vector<int> pivots(n, n);
  ForEachSetting([&] {
    TestMatrix<T> x = a;
    std::vector<T> work(n);
    int info = 99;
    kPotri<T>("u", &n, x.data.data(), &n, &info);
    EXPECT_EQ(info, 3);
    // Gets the same x as the call before, which must therefore have left it alone.
    kGetri<T>(&n, x.data.data(), &n, pivots.data(), work.data(), &n, &info);
    EXPECT_EQ(info, 3);
    EXPECT_EQ(x.data, a.data);
  });
}

TEST(InverseOffsets, CountElementsBeyond32Bits) {
  const int n = 300;
  const FarMatrix<float> a(n);
  for (int i = 0; i < n; ++i) a(i, i) = 2;

  const probes::Threads scope(4);
  int info = 99;
  spotri_("L", &n, a.Data(), &a.ld, &info);
  EXPECT_EQ(info, 0);
  for (int i = 0; i < n; ++i) EXPECT_EQ(a(i, i), 0.25);

  std::vector<int> pivots(n);
  std::iota(pivots.begin(), pivots.end(), 1);
  std::vector<float> work(n);
  sgetri_(&n, a.Data(), &a.ld, pivots.data(), work.data(), &n, &info);
  EXPECT_EQ(info, 0);
  for (int i = 0; i < n; ++i) EXPECT_EQ(a(i, i), 4);
}

// ---- arguments -------------------------------------------------------------------------------

TYPED_TEST(Inverse, GetriChecksInItsOwnOrder) {
  using T = TypeParam;
  // Added to the position of an argument that is NULL; a bad value is reported by its position
  // alone.
  constexpr int kNull = 100000;
  struct Case {
    const char* null;  ///< the positions of NULL arguments
    int n, lda, lwork;
    int code;  ///< of the only report
  };
  // Each case has several faults, and the expected code tells which is found first. NULLs go
  // before values, in the order 7, 6, 5, 3, 1, 2, 4; then come the values of LDA, LWORK and N. In
  // the last case LWORK = -1 makes it a query, where the matrix, the pivots and LDA don't matter.
  constexpr Case kCases[] = {
      {"7654321", 1, 1, 1, kNull + 7},
      {"654321", 1, 1, 1, kNull + 6},
      {"54321", 1, 1, 1, kNull + 5},
      {"4321", 1, 1, 1, kNull + 3},
      {"421", 1, 1, 1, kNull + 1},
      {"42", -1, 0, 0, kNull + 2},
      {"4", -1, 0, 0, kNull + 4},
      {"", -1, 0, 0, 3},
      {"", -1, 1, 0, 6},
      {"", -1, 1, 1, 1},
      {"", 2, 1, 1, 3},
      {"", 2, 2, 1, 6},
      {"42", -1, 0, -1, 1},
  };
  for (const Case& example : kCases) {
    SCOPED_TRACE(testing::Message() << "NULL: " << example.null << ", values " << example.n << " "
                                    << example.lda << " " << example.lwork);
    const auto unlessNull = [&](int position, auto* argument) {
      // Position 4 becomes the digit '4', which is looked up in the string of positions.
      return std::strchr(example.null, '0' + position) ? nullptr : argument;
    };
    T a = 5;
    T work = 5;
    int pivot = 1;
    int info = 99;
    kGetri<T>(unlessNull(1, &example.n), unlessNull(2, &a), unlessNull(3, &example.lda),
              unlessNull(4, &pivot), unlessNull(5, &work), unlessNull(6, &example.lwork),
              unlessNull(7, &info));
    // If INFO itself is NULL the routine has no place to write to, and the variable keeps its 99.
    EXPECT_EQ(info, example.code == kNull + 7 ? 99 : -(example.code % kNull));
    const std::string name = std::string(1, ElementTraits<T>::kLetter) + "GETRI";
    EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, example.code}}));
    EXPECT_EQ(a, T(5));
    EXPECT_EQ(work, T(5));
  }
}

TYPED_TEST(Inverse, PotriReportsBadArguments) {
  using T = TypeParam;
  struct Case {
    const char* uplo;
    int n, lda;
    bool hasMatrix;
    int code;
  };
  // A missing matrix is found before the bad letter "X", and a bad letter before a bad order. LDA
  // has to be at least 1 even for n = 0, while a small letter is accepted.
  constexpr Case kCases[] = {
      {nullptr, -1, 0, false, 100001}, {"X", 0, 0, false, 100003}, {"X", -1, 0, true, 1},
      {"l", -1, 0, true, 2},           {"U", 2, 1, true, 4},       {"U", 0, 0, true, 4}};
  for (const Case& example : kCases) {
    T a = 5;
    int info = 99;
    kPotri<T>(example.uplo, &example.n, example.hasMatrix ? &a : nullptr, &example.lda, &info);
    EXPECT_EQ(info, -(example.code % 100000));
    const std::string name = std::string(1, ElementTraits<T>::kLetter) + "POTRI";
    EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, example.code}}));
  }
}

// ---- tuning ----------------------------------------------------------------------------------

TEST(InverseTuning, LooksUpTheClassOfOrderAndThreads) {
  struct Case {
    TileTuning (*tune)(int, int);
    int n, available;
    TileTuning expected;
  };
  // Neighbouring cases lie on both sides of a border between classes: orders 64 and 65, or 72 and
  // 73 threads and 92 and 93. Others show that fewer threads may be taken than are available, as
  // 48 of 96.
  const Case kCases[] = {
      {GetriTilesTold<float>, 2048, 30, {30, 132, 16}},
      {GetriTilesTold<float>, 40001, 48, {48, 1000, 12}},
      {GetriTilesTold<double>, 64, 1, {1, 16, 4}},
      {GetriTilesTold<double>, 65, 96, {8, 24, 6}},
      {GetriTilesTold<double>, 1000, 96, {48, 68, 14}},
      {GetriTilesTold<double>, 5000, 72, {72, 240, 14}},
      {GetriTilesTold<double>, 5000, 73, {73, 240, 16}},
      {GetriTilesTold<double>, 8192, 92, {92, 240, 16}},
      {GetriTilesTold<double>, 8192, 93, {93, 228, 16}},
      {GetriTilesTold<std::complex<float>>, 864, 25, {25, 56, 16}},
      {GetriTilesTold<std::complex<double>>, 40000, 97, {96, 308, 8}},
      {PotriTune<float>, 100000, 200, {96, 504, 8}},
      {PotriTune<double>, 1000, 96, {48, 56, 10}},
      {PotriTune<std::complex<float>>, 1001, 49, {49, 80, 10}},
      {PotriTune<std::complex<double>>, 8192, 9, {9, 216, 6}},
  };
  for (const auto& [tune, n, available, expected] : kCases) {
    SCOPED_TRACE(testing::Message() << "n = " << n << ", " << available << " threads");
    const TileTuning found = tune(n, available);
    EXPECT_EQ(found.threads, expected.threads);
    EXPECT_EQ(found.tileOrder, expected.tileOrder);
    EXPECT_EQ(found.window, expected.window);
  }
}

}  // namespace
}  // namespace qlapack
