/*
 * Compares the library's reflectors with those of the reference larfg for each type in Precisions.
 * Both routines get the same alpha, x and stride, and what they leave behind is compared, the gaps
 * between the elements included. A second test makes the same reflector from a sum of squares,
 * with Larfg as its measure.
 */
#include "householder/reflector.h"

#include <gtest/gtest.h>

#include <limits>

#include "frame/fortran.h"
#include "support/matrices.h"

namespace qlapack {
namespace fortran {

template <class T>
using LarfgCall = void(const int*, T*, T*, const int*, T*);
QLAPACK_FORTRAN_ALIKE(larfg, LarfgCall)

}  // namespace fortran

namespace {

template <class T>
class Reflector : public testing::Test {};
TYPED_TEST_SUITE(Reflector, Precisions);

/// alpha, x and, once the reflector is made, tau: each with the gaps between the elements of x.
template <class T>
using Elements = std::vector<T>;

template <class T>
void ExpectAsReference(const Elements<T>& vector, int n, int incx) {
  Elements<T> expected = vector, actual = vector;
  // One more element at the end receives tau, so that a single Difference covers x, its gaps and
  // tau.
  expected.push_back(99);
  actual.push_back(99);
  fortran::larfg<T>(&n, &expected[0], &expected[1], &incx, &expected.back());
  actual.back() = Larfg(n, actual[0], &actual[1], incx);
  // The size of beta must not hide errors in x.
  EXPECT_LE(Difference<T>({actual[0]}, {expected[0]}), 8);
  actual[0] = expected[0] = 0;
  EXPECT_LE(Difference(actual, expected), 8);
}

TYPED_TEST(Reflector, IsThatOfTheReference) {
  using R = Real<TypeParam>;
  constexpr R kSmallest = std::numeric_limits<R>::min();
  constexpr R kLargest = std::numeric_limits<R>::max();
  // The longest case, n = 10 with a stride of 3, has its last x at 1 + 8 * 3 = 25.
  const auto random = RandomMatrix<TypeParam>(31, 1, 31).data;
  for (const int n : {0, 1, 2, 3, 10}) {
    for (const R scaleOfAlpha : {R(1), R(0), kSmallest, kLargest / 64}) {
      for (const R scaleOfX : {R(1), R(0), kSmallest, kLargest / 64}) {
        SCOPED_TRACE(testing::Message()
                     << "n = " << n << ", (" << scaleOfAlpha << ", " << scaleOfX);
        Elements<TypeParam> vector = random;
        for (TypeParam& element : vector) element *= scaleOfX;
        // Alpha gets a scale of its own, so that it may be huge beside a tiny x, or the reverse.
        vector[0] = random[0] * scaleOfAlpha;
        ExpectAsReference(vector, n, 1);
        ExpectAsReference(vector, n, 3);
      }
    }
  }
}

TYPED_TEST(Reflector, ComesFromTheSumOfSquaresToo) {
  Elements<TypeParam> x = RandomMatrix<TypeParam>(9, 1, 9).data;
  Real<TypeParam> sum = 0;
  for (int i = 1; i < 9; ++i) sum += std::norm(x[i]);
  const auto [beta, tau, scale] = LarfgFromNormSq(x[0], sum);
  // Larfg overwrites x, and x[0] with beta, so the old element is kept for the check of scale.
  const TypeParam first = x[1];
  EXPECT_LE(std::abs(tau - Larfg(9, x[0], &x[1], 1)), 1e-6);
  EXPECT_LE(std::abs(beta - x[0]), 1e-6);
  EXPECT_LE(std::abs(scale * first - x[1]), 1e-6);

  const auto identity = LarfgFromNormSq(TypeParam(-3), Real<TypeParam>(0));
  EXPECT_EQ(identity.beta, TypeParam(-3));
  EXPECT_EQ(identity.tau, TypeParam(0));
  EXPECT_EQ(identity.scale, TypeParam(0));
}

}  // namespace
}  // namespace qlapack
