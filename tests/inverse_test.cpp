#include <gtest/gtest.h>
#include <omp.h>

#include <cmath>
#include <cstring>
#include <limits>

#include "frame/lapack.h"
#include "lapack/cholesky/potri_tuning.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace {

template <class T>
class Inverse : public testing::Test {};
using Precisions = testing::Types<float, double, std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(Inverse, Precisions);

template <class T>
constexpr auto kPotri = PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_);
template <class T>
constexpr auto kGetri = PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_);

template <class T>
double Largest(const TestMatrix<T>& a) {
  double largest = 0;
  for (const T& x : a.data) largest = std::max<double>(largest, std::abs(x));
  return largest;
}

/// How far inverse A is from the identity, in units of rounding; without end if a NaN got in.
template <class T>
double InverseError(const TestMatrix<T>& a, const TestMatrix<T>& inverse) {
  const int n = a.rows;
  TestMatrix<T> product(n, n, n);
  for (int j = 0; j < n; ++j) product(j, j) = -1;
  blas::Gemm(Op::None, Op::None, n, n, n, T(1), inverse.data.data(), inverse.ld, a.data.data(),
             a.ld, T(1), product.data.data(), n);
  for (const T& x : product.data) {
    if (std::isnan(std::abs(x))) return std::numeric_limits<double>::infinity();
  }
  const double size = n * Largest(a) * Largest(inverse);
  return Largest(product) / size / std::numeric_limits<Real<T>>::epsilon();
}

constexpr double kRounding = 10;

/// Runs the check for several thread counts and all policies.
template <class Check>
void ForEachSetting(Check check) {
  for (const int threads : {1, 2, 8}) {
    for (const int policy : {ThreadPolicyAll, ThreadPolicyAuto, ThreadPolicyTuned}) {
      SCOPED_TRACE(testing::Message() << threads << " threads, policy " << policy);
      const probes::Threads scope(threads, policy);
      check();
    }
  }
}

// ---- ?POTRI ----------------------------------------------------------------------------------

/// A positive definite matrix, and its factor in one triangle with NaN around it.
template <class T>
struct CholeskyCase {
  CholeskyCase(Triangle triangle, int n)
      : triangle(triangle), a(RandomPositiveDefinite<T>(n, n)), factor(n, n, n + 3) {
    for (int j = 0; j < n; ++j) std::copy_n(&a(0, j), n, &factor(0, j));
    lapack::Potrf2(triangle, n, factor.data.data(), factor.ld);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < factor.ld; ++i) {
        if (!IsInTriangle(i, j)) factor(i, j) = std::numeric_limits<Real<T>>::quiet_NaN();
      }
    }
  }

  bool IsInTriangle(int i, int j) const {
    return i < a.rows && (triangle == Triangle::Upper ? i <= j : i >= j);
  }

  void Check() const {
    const int n = a.rows;
    TestMatrix<T> x = factor;
    int info = 99;
    kPotri<T>(fortran::Letter(triangle), &n, x.data.data(), &x.ld, &info);
    EXPECT_EQ(info, 0);
    TestMatrix<T> inverse(n, n, n);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < x.ld; ++i) {
        if (IsInTriangle(i, j)) {
          inverse(i, j) = x(i, j);
          if (i != j) inverse(j, i) = Conj(x(i, j));
        } else {
          EXPECT_EQ(std::memcmp(&x(i, j), &factor(i, j), sizeof(T)), 0) << i << ", " << j;
        }
      }
    }
    EXPECT_LE(InverseError(a, inverse), kRounding) << char(triangle) << ", n = " << n;
  }

  Triangle triangle;
  TestMatrix<T> a;
  TestMatrix<T> factor;
};

TYPED_TEST(Inverse, PotriInvertsInItsTriangleAndTouchesNothingElse) {
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    for (const int n : {1, 10, 30, 31, 65, 131, 300}) {
      const CholeskyCase<TypeParam> example(triangle, n);
      ForEachSetting([&] { example.Check(); });
    }
  }
}

// ---- ?GETRI ----------------------------------------------------------------------------------

template <class T>
struct LuCase {
  explicit LuCase(int n) : a(RandomMatrix<T>(n, n, n + 3)), factors(a), pivots(n) {
    lapack::Getrf2(n, n, factors.data.data(), factors.ld, pivots.data());
  }

  void Check(int lwork) const {
    const int n = a.rows;
    TestMatrix<T> inverse = factors;
    std::vector<T> work(lwork, 7);
    int info = 99;
    kGetri<T>(&n, inverse.data.data(), &inverse.ld, pivots.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(InverseError(a, inverse), kRounding) << "n = " << n << ", LWORK = " << lwork;
  }

  TestMatrix<T> a;
  TestMatrix<T> factors;
  std::vector<int> pivots;
};

TYPED_TEST(Inverse, GetriInvertsWithAnyWorkspace) {
  for (const int n : {1, 10, 50, 51, 65, 131, 300}) {
    const LuCase<TypeParam> example(n);
    ForEachSetting([&] {
      example.Check(n);
      example.Check(400 * n);
    });
  }
}

}  // namespace
}  // namespace qlapack
