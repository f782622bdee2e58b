// How good eigenvalues and eigenvectors are.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "support/blas.h"
#include "support/matrices.h"

namespace qlapack {

template <class T>
Real<T> LargestOf(const std::vector<T>& numbers) {
  Real<T> largest = 0;
  for (const T& x : numbers) largest = std::max(largest, std::abs(x));
  return largest;
}

/// Expects A V = V diag(values) and V^H V = I, up to some units of rounding, and ascending values.
/// A random vector x stands for all: A (V x) = V (values x) and V^H (V x) = x.
template <class T>
void ExpectEigenpairs(const TestMatrix<T>& a, const std::vector<Real<T>>& values,
                      const TestMatrix<T>& vectors) {
  const int n = a.rows;
  const auto multiply = [n](Op op, const TestMatrix<T>& matrix, const std::vector<T>& x, T beta,
                            std::vector<T>& y) {
#pragma omp critical(reference)
    blas::Gemv(op, n, n, T(1), matrix.data.data(), matrix.ld, x.data(), 1, beta, y.data(), 1);
  };
  const std::vector<T> x = RandomMatrix<T>(n, 1, n).data;
  std::vector<T> scaled = x, vx(n), difference(n), orthogonality(n);
  for (int i = 0; i < n; ++i) {
    scaled[i] *= -values[i];
    orthogonality[i] = -x[i];
  }
  multiply(Op::None, vectors, x, T(0), vx);
  multiply(Op::None, vectors, scaled, T(0), difference);
  multiply(Op::None, a, vx, T(1), difference);
  multiply(kAdjoint<T>, vectors, vx, T(1), orthogonality);

  const Real<T> rounding = std::numeric_limits<Real<T>>::epsilon();
  const Real<T> allowed = 20 * std::sqrt(Real<T>(n)) + 20;
  EXPECT_LE(LargestOf(difference) / rounding, allowed * LargestOf(values)) << "n = " << n;
  EXPECT_LE(LargestOf(orthogonality) / rounding, allowed) << "n = " << n;
  EXPECT_TRUE(std::is_sorted(values.begin(), values.end())) << "n = " << n;
}

/// How well Q and the tridiagonal matrix T, with d on its diagonal and e beside it, belong to a
/// Hermitian matrix: the larger one of |A Q - Q T| and |Q^H Q - I| in units of rounding.
template <class T>
double ReductionResidual(const TestMatrix<T>& a, const TestMatrix<T>& q,
                         const std::vector<Real<T>>& d, const std::vector<Real<T>>& e) {
  const int n = a.columns;
  TestMatrix<T> qt(n, n, n), product(n, n, n);
  for (int j = 0; j < n; ++j) {
    product(j, j) = 1;
    for (int i = 0; i < n; ++i) {
      qt(i, j) = q(i, j) * d[j];
      if (j > 0) qt(i, j) += q(i, j - 1) * e[j - 1];
      if (j < n - 1) qt(i, j) += q(i, j + 1) * e[j];
    }
  }
  const auto multiply = [&](Op op, const TestMatrix<T>& x, TestMatrix<T>& to) {
#pragma omp critical(reference)
    blas::Gemm(op, Op::None, n, n, n, T(1), x.data.data(), x.ld, q.data.data(), q.ld, T(-1),
               to.data.data(), n);
    double largest = 0;
    for (const T& element : to.data) {
      if (!(std::abs(element) <= largest)) largest = std::abs(element);
    }
    return largest / std::numeric_limits<Real<T>>::epsilon();
  };
  const double difference = multiply(Op::None, a, qt) / std::sqrt(n);
  const double orthogonality = multiply(kAdjoint<T>, q, product);
  return std::isnan(difference + orthogonality) ? 1e9 : std::max(difference, orthogonality);
}

}  // namespace qlapack
