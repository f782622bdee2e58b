/*
 * Runs Lacpy, Laset, Laswp and InterchangeRows on random matrices and usually compares the outcome
 * with a copy that a plain loop or lapack::Laswp has changed. Whole storage is compared, gaps
 * between columns included, so a write outside the intended part fails too. Equality is exact,
 * because these routines move or set values and compute none. The last two tests look at reports
 * of null arguments and at how many threads a size gets.
 */
#include "tiles/matrix.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>
#include <vector>

#include "support/blas.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

using probes::Report;
using probes::TakeReports;

/// Different values in columns that don't touch each other.
template <class T>
TestMatrix<T> Matrix(int rows, int columns) {
  // The three unused elements below each column are compared as well, so they show writes past the
  // last row.
  return RandomMatrix<T>(rows, columns, rows + 3);
}

// Both triangles include the diagonal, and a letter that names neither means the whole matrix:
// with 'U', (1, 2) is in and (2, 1) is not, with 'X' both are.
bool Holds(char uplo, int i, int j) {
  return uplo == 'U' || uplo == 'u' ? i <= j : uplo == 'L' || uplo == 'l' ? i >= j : true;
}

template <class T>
class MatrixTest : public testing::Test {};
TYPED_TEST_SUITE(MatrixTest, Precisions);

struct Shape {
  int m;
  int n;
};
// The last two are empty: the loops for the expected matrix don't run, so the routine must leave
// the target as it was.
constexpr Shape kShapes[] = {{1, 1}, {3, 5}, {5, 3}, {2, 4}, {64, 64}, {70, 53}, {0, 3}, {3, -1}};

/// Runs the check for each shape, part and number of threads.
template <class Check>
void ForEachCase(Check check) {
  for (const int threads : {1, 2, 5}) {
    const probes::Threads scope(threads, ThreadPolicyAll);
    for (const Shape shape : kShapes) {
      for (const char uplo : {'U', 'l', 'X'}) {
        SCOPED_TRACE(testing::Message() << uplo << " " << shape.m << " x " << shape.n << " on "
                                        << threads << " threads");
        check(uplo, shape.m, shape.n);
      }
    }
  }
}

TYPED_TEST(MatrixTest, LacpyCopiesThePartAndNothingElse) {
  ForEachCase([](char uplo, int m, int n) {
    const auto a = Matrix<TypeParam>(std::max(m, 1), std::max(n, 1));
    // One row more gives the target another leading dimension, for m = 3 a 7 where the source has
    // 6, so using one for the other shows.
    auto b = Matrix<TypeParam>(a.rows + 1, a.columns);
    auto expected = b;
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < m; ++i) {
        if (Holds(uplo, i, j)) expected(i, j) = a(i, j);
      }
    }
    Lacpy(&uplo, &m, &n, a.data.data(), &a.ld, b.data.data(), &b.ld);
    EXPECT_EQ(b.data, expected.data);
  });
}

TYPED_TEST(MatrixTest, LasetSetsThePartAndNothingElse) {
  const TypeParam alpha =
      PerPrecision<TypeParam>(-1.f, -1., std::complex(-1.f, 2.f), std::complex(-1., 2.));
  const TypeParam beta = alpha * TypeParam(3);
  ForEachCase([&](char uplo, int m, int n) {
    auto a = Matrix<TypeParam>(std::max(m, 1), std::max(n, 1));
    auto expected = a;
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < m; ++i) {
        if (Holds(uplo, i, j)) expected(i, j) = i == j ? beta : alpha;
      }
    }
    Laset(&uplo, &m, &n, &alpha, &beta, a.data.data(), &a.ld);
    EXPECT_EQ(a.data, expected.data);
  });
}

/// Rows to interchange with, out of m.
std::vector<int> Pivots(int m, int count) {
  std::vector<int> pivots(count);
  // Counts rows from 1 and needs m > 0. For m = 40 this gives 4, 11, 18, 25, 32, 39, 6: the
  // seventh row goes back to the sixth, which the pivots of an LU factorization don't do.
  for (int i = 0; i < count; ++i) pivots[i] = (i * 7 + 3) % m + 1;
  return pivots;
}

TYPED_TEST(MatrixTest, LaswpDoesWhatTheReferenceDoes) {
  constexpr int kRows = 40;
  for (const int threads : {1, 3}) {
    const probes::Threads scope(threads, ThreadPolicyAll);
    for (const int n : {1, 2, 31, 70}) {
      for (const int incx : {1, -1, 2, -2, 0}) {
        for (const Shape rows : {Shape{1, 40}, Shape{4, 17}, Shape{5, 4}}) {
          SCOPED_TRACE(testing::Message() << n << " columns, incx " << incx << ", rows " << rows.m
                                          << " to " << rows.n << ", threads " << threads);
          // With a step of 2, rows 1 to 40 read up to pivot 1 + 39 * 2 = 79.
          const std::vector<int> pivots = Pivots(kRows, 2 * kRows);
          auto a = Matrix<TypeParam>(kRows, n);
          auto expected = a;
          lapack::Laswp(n, expected.data.data(), a.ld, rows.m, rows.n, pivots.data(), incx);
          Laswp(&n, a.data.data(), &a.ld, &rows.m, &rows.n, pivots.data(), &incx);
          EXPECT_EQ(a.data, expected.data);
        }
      }
    }
  }
}

TYPED_TEST(MatrixTest, InterchangeRowsDoesManyAtOnce) {
  constexpr int kRows = 75;
  const std::vector<int> pivots = Pivots(kRows, kRows);
  for (const int n : {1, 16, 37}) {
    for (const Range rows : {Range{0, 75}, Range{30, 70}, Range{5, 9}, Range{8, 8}}) {
      SCOPED_TRACE(testing::Message()
                   << n << " columns, rows " << rows.begin << " to " << rows.end);
      auto a = Matrix<TypeParam>(kRows, n);
      auto expected = a;
      // Range counts from 0 and excludes its end, so {5, 9} is rows 6 to 9 here. InterchangeRows
      // gets the pivots from that of its first row on, but their values still count from the top
      // of the matrix: pivots[5] is 39, a row outside the range.
      lapack::Laswp(n, expected.data.data(), a.ld, rows.begin + 1, rows.end, pivots.data(), 1);
      InterchangeRows(rows, pivots.data() + rows.begin, n, a.data.data(), a.ld);
      EXPECT_EQ(a.data, expected.data);
    }
  }
}

/// So many that they are not moved as one permutation, which has room for fewer.
TYPED_TEST(MatrixTest, InterchangeRowsTakesManyRows) {
  constexpr int kRows = 9000, kColumns = 16;
  const std::vector<int> pivots = Pivots(kRows, kRows);
  auto a = Matrix<TypeParam>(kRows, kColumns);
  auto expected = a;
  lapack::Laswp(kColumns, expected.data.data(), a.ld, 1, kRows, pivots.data(), 1);
  InterchangeRows({0, kRows}, pivots.data(), kColumns, a.data.data(), a.ld);
  EXPECT_EQ(a.data, expected.data);
}

/// Columns that are a whole number of pages apart are written in pieces.
TYPED_TEST(MatrixTest, InterchangeRowsTakesColumnsThatCollide) {
  // Four pages in each precision: 4096 elements of 4 bytes or 1024 of 16, and the latter just
  // holds the 1000 rows.
  constexpr int kRows = 1000, kColumns = 37, kLd = 4096 / sizeof(TypeParam) * 4;
  const std::vector<int> pivots = Pivots(kRows, kRows);
  auto a = RandomMatrix<TypeParam>(kRows, kColumns, kLd);
  auto expected = a;
  lapack::Laswp(kColumns, expected.data.data(), a.ld, 1, kRows, pivots.data(), 1);
  InterchangeRows({0, kRows}, pivots.data(), kColumns, a.data.data(), a.ld);
  EXPECT_EQ(a.data, expected.data);
}

TYPED_TEST(MatrixTest, LaswpUndoesItselfInTheOppositeOrder) {
  const probes::Threads scope(3, ThreadPolicyAll);
  const int m = 40, n = 21, k1 = 2, k2 = 33, forward = 1, backward = -1;
  const std::vector<int> pivots = Pivots(m, m);
  auto a = Matrix<TypeParam>(m, n);
  const auto original = a.data;
  Laswp(&n, a.data.data(), &a.ld, &k1, &k2, pivots.data(), &forward);
  // Without this, two calls that do nothing would pass.
  EXPECT_NE(a.data, original);
  // An interchange is its own inverse, so the same pivots taken from the last to the first restore
  // the matrix.
  Laswp(&n, a.data.data(), &a.ld, &k1, &k2, pivots.data(), &backward);
  EXPECT_EQ(a.data, original);
}

TYPED_TEST(MatrixTest, ARegionWithFewerThreadsThanAskedDoesAllColumns) {
  const auto a = RandomMatrix<TypeParam>(20, 30, 20);
  TestMatrix<TypeParam> copies[2] = {{20, 30, 20}, {20, 30, 20}};
#pragma omp parallel for num_threads(2)
  for (TestMatrix<TypeParam>& copy : copies) {  // a nested region gets one thread
    // Asks for 8 threads where one comes: if columns were shared out by the number asked for, some
    // would not be copied.
    LacpyWithThreads("A", a.rows, a.columns, a.data.data(), a.ld, copy.data.data(), copy.ld, 8,
                     ThreadPolicyAll);
  }
  for (const TestMatrix<TypeParam>& copy : copies) EXPECT_EQ(copy.data, a.data);
}

TEST(Matrix, ReportsTheFirstNullAndDoesNothing) {
  const int n = 0;
  float a = 5;
  const float zero = 0;
  // Sizes of 0 don't excuse a null argument. The code is 100000 plus the position of the first
  // one: Lacpy lacks its 4th and 7th and reports 100004.
  Lacpy<float>("A", &n, &n, nullptr, &n, &a, nullptr);
  Laset<float>("A", &n, &n, &zero, nullptr, &a, &n);
  Laswp<float>(&n, &a, &n, &n, nullptr, nullptr, &n);
  EXPECT_EQ(TakeReports(),
            (std::vector<Report>{{"SLACPY", 100004}, {"SLASET", 100005}, {"SLASWP", 100005}}));
  EXPECT_EQ(a, 5);
}

TEST(Matrix, TeamsFollowSizeAndPolicy) {
  // Sizes stand on both sides of the tuned limits 50, 512, 1024 and 4096. The thread count caps
  // the answer, as 32 does where 64 threads would get 48, and even 0 threads give 1.
  struct {
    int threads, policy, size, toFill, toInterchange;
  } const cases[] = {
      {64, ThreadPolicyTuned, 50, 1, 1},     {64, ThreadPolicyTuned, 51, 4, 24},
      {64, ThreadPolicyTuned, 512, 4, 24},   {64, ThreadPolicyTuned, 513, 12, 48},
      {64, ThreadPolicyTuned, 1024, 12, 48}, {64, ThreadPolicyTuned, 1025, 48, 64},
      {64, ThreadPolicyTuned, 4096, 48, 64}, {64, ThreadPolicyTuned, 4097, 64, 64},
      {32, ThreadPolicyTuned, 600, 12, 32},  {2, ThreadPolicyTuned, 100, 2, 2},
      {64, ThreadPolicyAuto, 50, 1, 1},      {64, ThreadPolicyAuto, 51, 64, 64},
      {64, ThreadPolicyAll, 10, 64, 64},     {0, ThreadPolicyAll, 600, 1, 1},
  };
  for (const auto& [threads, policy, size, toFill, toInterchange] : cases) {
    SCOPED_TRACE(testing::Message() << size << " under policy " << policy);
    // For 50 x 51 the answer is still 1, so the larger dimension doesn't decide.
    EXPECT_EQ(ThreadsToFill(size, size + 1, {threads, policy}), toFill);
    EXPECT_EQ(ThreadsToInterchange(size, {threads, policy}), toInterchange);
  }
}

}  // namespace
}  // namespace qlapack
