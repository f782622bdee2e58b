// Factors, inverses and solutions of matrices as people's data are. Their errors have bounds that
// hold whatever the matrix is: some units of rounding of what the products below add up.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "frame/lapack.h"
#include "qlapack.h"
#include "support/hard_matrices.h"
#include "support/probes.h"

namespace qlapack {
namespace fortran {

template <class T>
using GelsCall = void(const char*, const int*, const int*, const int*, T*, const int*, T*,
                      const int*, T*, const int*, int*, Length);
QLAPACK_FORTRAN_ALIKE(gels, GelsCall)

}  // namespace fortran

namespace {

template <class T>
class HardData : public testing::Test {};
TYPED_TEST_SUITE(HardData, Precisions);

/// What the tests' own sums add is most of it. Faults show with thousands of units.
constexpr double kMost = 100;

/// Many of the matrices are singular, but rounding seldom leaves the zero that tells.
constexpr int kMostSingular = 3;

/// A matrix, and the sizes in which the errors of its elements are counted.
template <class T>
struct Sized {
  Sized(const TestMatrix<T>& a) : values(a), sizes(a.rows, a.columns, a.rows) {
    for (int j = 0; j < a.columns; ++j) {
      for (int i = 0; i < a.rows; ++i) sizes(i, j) = std::abs(a(i, j));
    }
  }
  Sized(const TestMatrix<T>& a, const TestMatrix<double>& sizes) : values(a), sizes(sizes) {}

  friend Sized operator*(const Sized& x, const Sized& y) {
    Sized product(TestMatrix<T>(x.values.rows, y.values.columns, x.values.rows));
    for (int j = 0; j < y.values.columns; ++j) {
      for (int k = 0; k < x.values.columns; ++k) {
        for (int i = 0; i < x.values.rows; ++i) {
          product.values(i, j) += x.values(i, k) * y.values(k, j);
          product.sizes(i, j) += x.sizes(i, k) * y.sizes(k, j);
        }
      }
    }
    return product;
  }

  TestMatrix<T> values;
  TestMatrix<double> sizes;
};

/// The largest error of X Y = C, in units of rounding.
template <class T>
double ErrorOfProduct(const Sized<T>& x, const Sized<T>& y, const TestMatrix<T>& c) {
  const Sized<T> product = x * y;
  double largest = 0;
  for (int j = 0; j < c.columns; ++j) {
    for (int i = 0; i < c.rows; ++i) {
      const double error = std::abs(product.values(i, j) - c(i, j));
      if (!(error <= largest * product.sizes(i, j))) largest = error / product.sizes(i, j);
    }
  }
  return largest / std::numeric_limits<Real<T>>::epsilon();
}

template <class T>
TestMatrix<T> Identity(int n) {
  TestMatrix<T> a(n, n, n);
  for (int i = 0; i < n; ++i) a(i, i) = 1;
  return a;
}

/// Calls check(n, seed) for a few matrices.
template <class Check>
void ForSomeMatrices(const Check& check) {
  for (unsigned seed = 0; seed < 12; ++seed) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    const probes::Threads scope(seed % 3 == 0 ? 4 : 1);
    check(5 + 13 * (seed % 12), seed);
  }
}

TYPED_TEST(HardData, HasLuFactorsInversesAndSolutions) {
  using T = TypeParam;
  int singular = 0;
  ForSomeMatrices([&](int n, unsigned seed) {
    TestMatrix<T> a = HardMatrix<T>::Make(n, n, seed), u = a, l = Identity<T>(n);
    std::vector<int> pivots(n);
    int info = 99;
    PerPrecision<T>(sgetrf_, dgetrf_, cgetrf_, zgetrf_)(&n, &n, u.data.data(), &n, pivots.data(),
                                                        &info);
    singular += info > 0;
    if (info > 0) return;
    for (int j = 0; j < n; ++j) {  // from here on A has its pivots on the diagonal
      for (int i = 0; i < n; ++i) std::swap(a(i, j), a(pivots[i] - 1, j));
    }
    std::iota(pivots.begin(), pivots.end(), 1);

    TestMatrix<T> x = u;
    std::vector<T> work(n);
    PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_)(&n, x.data.data(), &n, pivots.data(),
                                                        work.data(), &n, &info);
    EXPECT_EQ(info, 0);
    for (int j = 0; j < n; ++j) {
      for (int i = j + 1; i < n; ++i) l(i, j) = std::exchange(u(i, j), T(0));
    }
    EXPECT_LE(ErrorOfProduct<T>(l, u, a), kMost);
    const Sized<T> factored = {a, (Sized<T>(l) * Sized<T>(u)).sizes};
    EXPECT_LE(ErrorOfProduct<T>(x, factored, Identity<T>(n)), kMost);

    const TestMatrix<T> b = HardMatrix<T>::Make(n, 3, seed + 100);
    x = b;
    PerPrecision<T>(sgesv_, dgesv_, cgesv_, zgesv_)(&n, &b.columns, a.data.data(), &n,
                                                    pivots.data(), x.data.data(), &n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(ErrorOfProduct<T>(factored, x, b), kMost);
  });
  EXPECT_LE(singular, kMostSingular);
}

TYPED_TEST(HardData, HasCholeskyFactorsAndSolutions) {
  using T = TypeParam;
  ForSomeMatrices([](int n, unsigned seed) {
    const TestMatrix<T> a = HardPositiveDefinite<T>(n, seed);
    TestMatrix<T> u = a, adjoint(n, n, n);
    std::vector<T> packed;
    for (int j = 0; j < n; ++j) packed.insert(packed.end(), &a(0, j), &a(j, j) + 1);
    int info = 99;
    PerPrecision<T>(spotrf_, dpotrf_, cpotrf_, zpotrf_)("U", &n, u.data.data(), &n, &info);
    ASSERT_EQ(info, 0);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) {
        if (i > j) u(i, j) = 0;
        adjoint(j, i) = Conj(u(i, j));
      }
    }
    EXPECT_LE(ErrorOfProduct<T>(adjoint, u, a), kMost);

    const TestMatrix<T> b = HardMatrix<T>::Make(n, 3, seed + 100);
    TestMatrix<T> x = b;
    PerPrecision<T>(sppsv_, dppsv_, cppsv_, zppsv_)("U", &n, &b.columns, packed.data(),
                                                    x.data.data(), &n, &info);
    EXPECT_EQ(info, 0);
    const Sized<T> factored = {a, (Sized<T>(adjoint) * Sized<T>(u)).sizes};
    EXPECT_LE(ErrorOfProduct<T>(factored, x, b), kMost);
  });
}

/// The errors of two triangles meet here, so some are larger than others; but a triangle inverted
/// in the wrong order gives millions of units.
TYPED_TEST(HardData, HasInversesOfPositiveDefiniteMatrices) {
  using T = TypeParam;
  ForSomeMatrices([](int n, unsigned seed) {
    const TestMatrix<T> a = HardPositiveDefinite<T>(n, seed);
    for (const char* uplo : {"U", "L"}) {
      TestMatrix<T> x = a, u(n, n, n), adjoint(n, n, n);
      int info = 99;
      PerPrecision<T>(spotrf_, dpotrf_, cpotrf_, zpotrf_)(uplo, &n, x.data.data(), &n, &info);
      ASSERT_EQ(info, 0);
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i <= j; ++i) {
          u(i, j) = *uplo == 'U' ? x(i, j) : Conj(x(j, i));
          adjoint(j, i) = Conj(u(i, j));
        }
      }
      PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_)(uplo, &n, x.data.data(), &n, &info);
      EXPECT_EQ(info, 0);
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < j; ++i) {
          *uplo == 'U' ? x(j, i) = Conj(x(i, j)) : x(i, j) = Conj(x(j, i));
        }
      }
      const Sized<T> factored = {a, (Sized<T>(adjoint) * Sized<T>(u)).sizes};
      EXPECT_LE(ErrorOfProduct<T>(x, factored, Identity<T>(n)), 100 * kMost)
          << uplo << ", n = " << n;
    }
  });
}

/// Where an exact solution exists, QR finds one that is as good, whatever the columns are.
TYPED_TEST(HardData, HasLeastSquaresSolutions) {
  using T = TypeParam;
  int singular = 0;
  ForSomeMatrices([&](int n, unsigned seed) {
    const int m = 600 + 10 * n, columns = 2 + seed % 12, one = 1, length = 64 * m;
    const TestMatrix<T> a = HardMatrix<T>::Make(m, columns, seed);
    TestMatrix<T> x(columns, 1, columns, T(1)), factors = a;
    TestMatrix<T> b = (Sized<T>(a) * Sized<T>(x)).values;
    const TestMatrix<T> expected = b;
    std::vector<T> work(length);
    int info = 99;
    fortran::gels<T>("N", &m, &columns, &one, factors.data.data(), &m, b.data.data(), &m,
                     work.data(), &length, &info, 1);
    singular += info > 0;
    if (info > 0) return;
    std::copy_n(b.data.begin(), columns, x.data.begin());
    double squares = 0, size = 0;
    const TestMatrix<T> product = (Sized<T>(a) * Sized<T>(x)).values;
    for (int i = 0; i < m; ++i) squares += std::norm(product(i, 0) - expected(i, 0));
    for (int j = 0; j < columns; ++j) {
      double column = 0;
      for (int i = 0; i < m; ++i) column += std::norm(a(i, j));
      size += std::sqrt(column) * std::abs(x(j, 0));
    }
    EXPECT_LE(std::sqrt(squares) / size / std::numeric_limits<Real<T>>::epsilon(), kMost);
  });
  EXPECT_LE(singular, kMostSingular);
}

}  // namespace
}  // namespace qlapack
