// How good eigenvalues and eigenvectors are.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "frame/blas.h"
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

}  // namespace qlapack
