/*
 * Compares copying, scaling, norms, plane rotation and filling with results worked out in the
 * tests. Values makes inexact input, and Place finds the elements of copies and rotations, whose
 * vectors may run backwards. Arrays are longer than the vectors in them, so comparing whole arrays
 * also shows writes to the gaps. Copies, scaled vectors and fills have to match exactly, while
 * rotations and the norms of ordinary numbers may be off by a few rounding errors.
 */
#include "vectors/vector.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <set>
#include <vector>

#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

using probes::Report;
using probes::TakeReports;

template <class T>
class VectorTest : public testing::Test {};
TYPED_TEST_SUITE(VectorTest, Precisions);

/// Values whose products need rounding.
template <class T>
T Value(int i) {
  // Starts at 1/3 and falls as i grows, so neighbours differ and an element taken from the wrong
  // place is noticed.
  const Real<T> real = Real<T>(1) / (i + 3);
  if constexpr (kIsComplex<T>) {
    return {real, Real<T>(-2) / (i + 7)};
  } else {
    return real;
  }
}

template <class T>
std::vector<T> Values(int count, int seed = 0) {
  // The seed shifts the sequence: seed 500 begins at 1/503, which keeps y apart from an x of 100
  // elements.
  std::vector<T> values(count);
  for (int i = 0; i < count; ++i) values[i] = Value<T>(i + seed);
  return values;
}

struct Increments {
  int x, y;
};
// With n up to 31, the widest step, -3, reaches index 90 of the 100 elements. The increment 0 for
// x repeats one element.
constexpr Increments kIncrements[] = {{1, 1}, {-1, 1}, {2, -3}, {1, 2}, {0, 1}, {-1, -1}};

/// The place of element i of n, as BLAS counts.
int Place(int i, int n, int increment) {
  // A negative increment starts at the far end: with n = 5 and increment -2, element 0 is at index
  // 8 and element 4 at index 0.
  return increment < 0 ? (i + 1 - n) * increment : i * increment;
}

TYPED_TEST(VectorTest, CopiesAsBlasDoes) {
  for (const auto [incx, incy] : kIncrements) {
    for (const int n : {-1, 0, 1, 2, 31}) {
      SCOPED_TRACE(testing::Message() << n << " elements, increments " << incx << ", " << incy);
      const std::vector<TypeParam> x = Values<TypeParam>(100);
      std::vector<TypeParam> y = Values<TypeParam>(100, 500);
      std::vector<TypeParam> expected = y;
      // Doesn't run for n of -1 or 0, so y must then stay as it was.
      for (int i = 0; i < n; ++i) expected[Place(i, n, incy)] = x[Place(i, n, incx)];
      VectorCopy(&n, x.data(), &incx, y.data(), &incy);
      EXPECT_EQ(y, expected);
    }
  }
}

/// The product with every step rounded.
template <class R>
R Rounded(R x) {
  // The volatile store makes the compiler finish the product, which it could otherwise fuse with
  // the following addition and round just once.
  const volatile R stored = x;
  return stored;
}
template <class T>
T Product(T a, T b) {
  if constexpr (kIsComplex<T>) {
    return {Rounded(a.real() * b.real()) - Rounded(a.imag() * b.imag()),
            Rounded(a.real() * b.imag()) + Rounded(a.imag() * b.real())};
  } else {
    return a * b;
  }
}

TYPED_TEST(VectorTest, ScalesByProductsThatAreNotFused) {
  const TypeParam alpha = Value<TypeParam>(10);
  for (const int incx : {1, 3, -2}) {
    const int n = 33;
    std::vector<TypeParam> x = Values<TypeParam>(200);
    std::vector<TypeParam> expected = x;
    for (int i = 0; i < n; ++i) {
      // Counts from x[100] in the direction of the increment, unlike Place: for -2 the vector goes
      // down to index 36, for 3 up to 196.
      TypeParam& element = expected[100 + i * incx];
      element = Product(alpha, element);
    }
    VectorScale(&n, &alpha, &x[100], &incx);
    EXPECT_EQ(x, expected) << incx;
  }
}

TYPED_TEST(VectorTest, ScalingByZeroClearsNan) {
  // NaN times zero is NaN, so the zeros must be stored, not multiplied in. A negative zero has to
  // count as zero too.
  const TypeParam zero = -TypeParam(0);
  const int n = 10;
  for (const int incx : {1, -1}) {
    std::vector<TypeParam> x(40, std::numeric_limits<Real<TypeParam>>::quiet_NaN());
    VectorScale(&n, &zero, &x[20], &incx);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(x[20 + i * incx], TypeParam(0));
    // One step past either end the NaN must still be there; it differs from zero, as any number
    // but zero would.
    EXPECT_NE(x[20 + 10 * incx], TypeParam(0));
    EXPECT_NE(x[20 - incx], TypeParam(0));
  }
}

TEST(Vector, ScalingKeepsInfinityInComplexProducts) {
  const double infinity = std::numeric_limits<double>::infinity();
  std::complex<double> x(0, 1);
  // Written out, both parts of the product hold infinity * 0 and become NaN. The infinities have
  // to be recovered from the signs: real part -1, imaginary part 1.
  const std::complex<double> alpha(infinity, infinity);
  VectorScaleByValue(1, &alpha, &x, 1);
  EXPECT_EQ(x, std::complex(-infinity, infinity));
}

TYPED_TEST(VectorTest, NormIsThatOfLongerNumbers) {
  using R = Real<TypeParam>;
  // At the smallest scale squares vanish: in double precision, 2^-1022 squared is 2^-2044. At the
  // largest, they come near the end of the range.
  for (const R scale :
       {R(1), std::sqrt(std::numeric_limits<R>::max()), std::numeric_limits<R>::min()}) {
    for (const int incx : {1, 2}) {
      for (const int n : {1, 2, 3, 4, 15, 16, 17, 40, 100}) {
        for (const int start : {0, 1, 3}) {  // other places in a line of 16 bytes
          std::vector<TypeParam> x = Values<TypeParam>(220);
          long double squares = 0;
          for (int i = 0; i < n; ++i) {
            x[start + i * incx] *= scale;
            // Takes the element as stored, after scaling has rounded it, perhaps to a subnormal.
            // The sum relies on a long double that reaches beyond the range of double.
            squares += std::norm(std::complex<long double>(x[start + i * incx]));
          }
          const R expected = std::sqrt(squares);
          EXPECT_NEAR(VectorNorm2(&n, &x[start], &incx) / expected, 1,
                      8 * std::numeric_limits<R>::epsilon())
              << n << " elements of increment " << incx << ", scale " << scale;
        }
      }
    }
  }
}

// Next to the square of the first element, that of another one is lost in single precision.
TYPED_TEST(VectorTest, NormCountsEachOfManySmallElements) {
  using R = Real<TypeParam>;
  const int n = 100001;
  std::vector<TypeParam> x(2 * n, TypeParam(1));
  // 4096 squared is 2^24, and in single precision 2^24 + 1 rounds back to 2^24. Adding the ones to
  // it singly would give 4096 instead of about 4108.2.
  x[0] = 4096;
  const double expected = std::sqrt(4096.0 * 4096.0 + (n - 1));
  for (const int incx : {1, 2}) {
    EXPECT_NEAR(VectorNorm2(&n, x.data(), &incx) / expected, 1, std::numeric_limits<R>::epsilon());
  }
}

// In a long sum of like terms, rounding errors add up. So does what subnormal squares lose, though
// their sum is a normal number.
TYPED_TEST(VectorTest, NormOfManyEqualElements) {
  using R = Real<TypeParam>;
  using Limits = std::numeric_limits<R>;
  constexpr int kRoot = 256, n = kRoot * kRoot;
  // The last size has squares that overflow, though the norm, about 256 / 3000 of the largest
  // number, doesn't.
  for (const R size : {R(0.1), std::sqrt(Limits::min()) * R(1.1) / kRoot, Limits::max() / 3000}) {
    std::vector<TypeParam> x(2 * n, TypeParam(size));
    // The squares add up to 9 + (n - 1) = n + 8 times that of size, hence the expected root below.
    x[0] = 3 * size;
    for (const int incx : {1, 2}) {
      EXPECT_NEAR(VectorNorm2(&n, x.data(), &incx) / size / std::sqrt(n + 8.0), 1,
                  8 * Limits::epsilon())
          << size << ", increment " << incx;
    }
  }
}

TYPED_TEST(VectorTest, NormOfSpecialValues) {
  using R = Real<TypeParam>;
  const R infinity = std::numeric_limits<R>::infinity();
  const R nan = std::numeric_limits<R>::quiet_NaN();
  const int n = 50, one = 1, zero = 0;
  std::vector<TypeParam> x(n);
  EXPECT_EQ(VectorNorm2(&n, x.data(), &one), 0);
  x[43] = infinity;
  EXPECT_EQ(VectorNorm2(&n, x.data(), &one), infinity);
  // The NaN has to win over the infinity that is still at 43.
  x[1] = nan;
  EXPECT_TRUE(std::isnan(VectorNorm2(&n, x.data(), &one)));
  EXPECT_EQ(VectorNorm2(&n, x.data(), &zero), 0);
  // With no elements, the pointer must not be followed. The type is spelled out because nullptr
  // can't supply it.
  EXPECT_EQ(VectorNorm2<TypeParam>(&zero, nullptr, &one), 0);
}

/// A result must not depend on where the caller's memory begins.
TYPED_TEST(VectorTest, NormIsTheSameWhereverAVectorStands) {
  constexpr int n = 333;
  const std::vector<TypeParam> values = Values<TypeParam>(n);
  const int one = 1;
  std::set<Real<TypeParam>> norms;
  // With elements of 4 bytes, sixteen starts cover the offsets within 64 bytes. The set keeps one
  // norm only if all of them are equal to the last bit.
  for (int start = 0; start < 16; ++start) {
    std::vector<TypeParam> x(start + n);
    std::copy(values.begin(), values.end(), x.begin() + start);
    norms.insert(VectorNorm2(&n, &x[start], &one));
  }
  EXPECT_EQ(norms.size(), 1);
}

TYPED_TEST(VectorTest, RotatesEveryPairOnce) {
  using R = Real<TypeParam>;
  const R c = R(0.6), s = R(0.8);
  for (const auto [incx, incy] : kIncrements) {
    // The loop below would rotate a single x n times, each time from the previous result.
    if (incx == 0) continue;
    for (const int n : {0, 1, 2, 7, 24, 31}) {
      SCOPED_TRACE(testing::Message() << n << " elements, increments " << incx << ", " << incy);
      std::vector<TypeParam> x = Values<TypeParam>(100);
      std::vector<TypeParam> y = Values<TypeParam>(100, 50);
      std::vector<TypeParam> rotatedX = x, rotatedY = y;
      PlaneRotation(&n, rotatedX.data(), &incx, rotatedY.data(), &incy, &c, &s);
      for (int i = 0; i < n; ++i) {
        TypeParam& xi = x[Place(i, n, incx)];
        TypeParam& yi = y[Place(i, n, incy)];
        // The new y needs x from before the rotation, and xi is overwritten first.
        const TypeParam old = xi;
        xi = c * xi + s * yi;
        yi = c * yi - s * old;
      }
      for (int i = 0; i < 100; ++i) {
        EXPECT_LE(std::abs(rotatedX[i] - x[i]), std::numeric_limits<R>::epsilon());
        EXPECT_LE(std::abs(rotatedY[i] - y[i]), std::numeric_limits<R>::epsilon());
      }
    }
  }
}

template <class T>
void CheckFill() {
  T alpha;
  // The comparisons below go by bytes, since a NaN isn't equal to itself and a changed bit would
  // go unnoticed.
  std::memset(static_cast<void*>(&alpha), 0x7d,
              sizeof alpha);  // in half precision, a signalling NaN
  for (const int incx : {1, 3, -2}) {
    const int n = 70;
    std::vector<T> x(3 * n);
    std::vector<T> expected = x;
    // A fill gives the same array from either end, so the absolute increment will do: -2 fills
    // indices 0, 2, ..., 138.
    for (int i = 0; i < n; ++i) expected[i * std::abs(incx)] = alpha;
    Fill(&n, &alpha, x.data(), &incx);
    EXPECT_EQ(std::memcmp(x.data(), expected.data(), x.size() * sizeof alpha), 0) << incx;
    std::vector<T> y(3 * n);
    // FillByValue takes complex numbers by pointer and others by value.
    if constexpr (kIsComplex<T>) {
      FillByValue(n, &alpha, y.data(), incx);
    } else {
      FillByValue(n, alpha, y.data(), incx);
    }
    EXPECT_EQ(std::memcmp(y.data(), expected.data(), y.size() * sizeof alpha), 0) << incx;
  }

  T x(1);
  const int unmoving = 0;
  // The increment is 0 throughout. A negative n is reported as argument 1 before the increment
  // counts, n = 5 gets argument 4 reported, and n = 0 returns without a report.
  for (const int n : {-1, 5, 0}) Fill(&n, &alpha, &x, &unmoving);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + "FILL__ ";
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{name, 1}, {name, 4}}));
  EXPECT_TRUE(x == T(1));
}

TYPED_TEST(VectorTest, FillStoresEveryBitAndReportsBadArguments) { CheckFill<TypeParam>(); }
TEST(Vector, FillsHalfPrecisionToo) { CheckFill<Half>(); }

}  // namespace
}  // namespace qlapack
