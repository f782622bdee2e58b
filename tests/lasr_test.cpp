/*
 * Checks the slasr_, dlasr_, clasr_ and zlasr_ routines, which apply a sequence of plane rotations
 * to a matrix from the left or the right. Rotations supplies cosines and sines, RotatePlainly
 * applies them one by one to a copy, and the routine's result must agree with that copy bit for
 * bit, whatever the number of threads. Further tests cover sequences that turn nothing, NaN, calls
 * from parallel regions and bad arguments. Since bits are compared, the order and the rounding of
 * the arithmetic in Rotate are part of what is tested.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "qlapack.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {
namespace {

template <class T>
constexpr auto kLasr = PerPrecision<T>(slasr_, dlasr_, clasr_, zlasr_);

template <class R>
struct Rotations {
  explicit Rotations(int count) : c(count), s(count) {
    for (int j = 0; j < count; ++j) {
      // Some turn nothing: one here and there, and a few in a row.
      const bool isIdentity = j % 11 == 5 || (j > 40 && j < 45);
      c[j] = isIdentity ? 1 : std::cos(R(j + 1));
      // The sine of an identity is -0.0, which compares equal to 0, so a routine that looks at
      // bits instead of values would miss it.
      s[j] = isIdentity ? R(-0.0) : std::sin(R(j + 1));
    }
  }
  std::vector<R> c, s;
};

/// (x, y) := (c x + s y, c y - s x), each rounded as the library promises.
template <class T>
void Rotate(Real<T> c, Real<T> s, T& x, T& y) {
  auto* const xParts = reinterpret_cast<Real<T>*>(&x);
  auto* const yParts = reinterpret_cast<Real<T>*>(&y);
  // The rotation is real, so the real and imaginary parts of a complex number turn separately and
  // never mix.
  for (int part = 0; part < (kIsComplex<T> ? 2 : 1); ++part) {
    // Both results need the x from before the rotation, and the next statement overwrites it.
    const Real<T> old = xParts[part];
    // The product c * old is rounded first, then the sum once by fma. Swapping the two products
    // would give other bits.
    xParts[part] = std::fma(s, yParts[part], c * old);
    yParts[part] = std::fma(c, yParts[part], -(s * old));
  }
}

/// One rotation after the other, as the routine is defined.
template <class T>
void RotatePlainly(char side, char pivot, char direct, const Rotations<Real<T>>& by,
                   TestMatrix<T>& a) {
  const int lines = side == 'L' ? a.rows : a.columns;
  for (int k = 0; k < lines - 1; ++k) {
    // Backward sequences start at the last plane: with 4 lines, j is 2, 1, 0.
    const int j = direct == 'F' ? k : lines - 2 - k;
    // Identities must be skipped, not calculated: with s = -0.0, x = -0.0 and a negative y the sum
    // would be +0.0, and an infinite y would make x NaN.
    if (by.c[j] == 1 && by.s[j] == 0) continue;
    // The plane is (j, j + 1) for 'V', (0, j + 1) for 'T' and (j, last) for 'B'.
    const int x = pivot == 'T' ? 0 : j;
    const int y = pivot == 'B' ? lines - 1 : j + 1;
    for (int i = 0; i < (side == 'L' ? a.columns : a.rows); ++i) {
      side == 'L' ? Rotate(by.c[j], by.s[j], a(x, i), a(y, i))
                  : Rotate(by.c[j], by.s[j], a(i, x), a(i, y));
    }
  }
}

template <class T>
void Call(char side, char pivot, char direct, const Rotations<Real<T>>& by, TestMatrix<T>& a) {
  kLasr<T>(&side, &pivot, &direct, &a.rows, &a.columns, by.c.data(), by.s.data(), a.data.data(),
           &a.ld);
}

template <class T>
class LasrTest : public testing::Test {};
TYPED_TEST_SUITE(LasrTest, Precisions);

/// Calls check(side, pivot, direct) for the twelve kinds of sequences.
template <class Check>
void ForEachSequence(const Check& check) {
  for (const char side : {'L', 'R'}) {
    for (const char pivot : {'V', 'T', 'B'}) {
      for (const char direct : {'F', 'B'}) {
        SCOPED_TRACE(testing::Message() << side << pivot << direct);
        check(side, pivot, direct);
      }
    }
  }
}

template <class T>
void ExpectSameBits(int m, int n) {
  SCOPED_TRACE(testing::Message() << m << " x " << n);
  const TestMatrix<T> a = RandomMatrix<T>(m, n, m + 3);
  const Rotations<Real<T>> by(std::max(m, n));
  ForEachSequence([&](char side, char pivot, char direct) {
    TestMatrix<T> expected = a;
    RotatePlainly(side, pivot, direct, by, expected);
    for (const int threads : {1, 3, 8}) {
      const probes::Threads scope(threads, ThreadPolicyAll);
      TestMatrix<T> rotated = a;
      Call(side, pivot, direct, by, rotated);
      ASSERT_TRUE(HasSameBits(rotated, expected)) << threads << " threads";
    }
  });
}

TYPED_TEST(LasrTest, GivesTheBitsOfOneRotationAfterTheOther) {
  // A matrix with one row or column has no rotation on that side. 47 lines use j up to 45 and so
  // pass the whole run of identities from 41 to 44.
  for (const auto& [m, n] : {std::pair(1, 1), {1, 9}, {9, 1}, {25, 25}, {150, 47}, {47, 150}}) {
    ExpectSameBits<TypeParam>(m, n);
  }
}

TYPED_TEST(LasrTest, WritesNothingForRotationsThatTurnNothing) {
  using R = Real<TypeParam>;
  // The page is for reading only.
  const int n = 8;
  // Even 8 x 8 complex doubles take just 1024 of the 4096 bytes. Any store, even of an unchanged
  // value, would end the test program.
  void* const page = mmap(nullptr, 4096, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(page, MAP_FAILED);
  const std::vector<R> c(n, 1), s(n, R(-0.0));
  ForEachSequence([&](char side, char pivot, char direct) {
    kLasr<TypeParam>(&side, &pivot, &direct, &n, &n, c.data(), s.data(),
                     static_cast<TypeParam*>(page), &n);
  });
  munmap(page, 4096);
}

TYPED_TEST(LasrTest, SpreadsNaN) {
  using R = Real<TypeParam>;
  TestMatrix<TypeParam> a(3, 3, 3, 1);
  Rotations<R> by(2);
  by.c = {std::nan(""), 1};
  by.s = {0, 0};
  Call('R', 'V', 'F', by, a);
  EXPECT_TRUE(std::isnan(std::real(a(0, 0))) && std::isnan(std::real(a(2, 1))));
  // The second rotation, c = 1 and s = 0, joins columns 1 and 2. If it were calculated, 0 times
  // the NaN in column 1 would spoil this element.
  EXPECT_EQ(a(0, 2), TypeParam(1));
}

TYPED_TEST(LasrTest, WorksInsideParallelRegions) {
  const TestMatrix<TypeParam> a = RandomMatrix<TypeParam>(400, 300, 400);
  const Rotations<Real<TypeParam>> by(400);
  TestMatrix<TypeParam> expected = a;
  RotatePlainly('R', 'V', 'B', by, expected);
  InsideParallelRegions([&] {
    TestMatrix<TypeParam> rotated = a;
    Call('R', 'V', 'B', by, rotated);
    EXPECT_TRUE(HasSameBits(rotated, expected));
  });
}

TYPED_TEST(LasrTest, ReportsTheFirstBadArgument) {
  using T = TypeParam;
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + "LASR";
  struct Case {
    const char* options;
    int m, n, lda;
    int reported;
  };
  const Real<T> one = 1;
  // Lowercase options pass, as "lvf" is reported for its m. The last case shows that lda must be
  // at least 1 even without rows.
  for (const Case& bad : {Case{"xVF", 1, 1, 1, 1}, Case{"LxF", 1, 1, 1, 2}, Case{"LVx", 1, 1, 1, 3},
                          Case{"lvf", -1, 1, 1, 4}, Case{"RTB", 1, -1, 1, 5},
                          Case{"RBF", 2, 1, 1, 9}, Case{"RBF", 0, 1, 0, 9}}) {
    T a = 7;
    probes::TakeReports();
    kLasr<T>(bad.options, bad.options + 1, bad.options + 2, &bad.m, &bad.n, &one, &one, &a,
             &bad.lda);
    EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, bad.reported}}));
    EXPECT_EQ(a, T(7));
  }
  const int n = 0;
  // Nulls count even when there is nothing to do, and the matrix, argument 8, is reported before
  // lda.
  kLasr<T>("L", "V", "F", &n, &n, &one, &one, nullptr, nullptr);
  EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, 8 + kNullArgument}}));
}

}  // namespace
}  // namespace qlapack
