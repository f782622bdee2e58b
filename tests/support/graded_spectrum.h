// Graded Hermitian matrices, and how good their small eigenvalues are.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "support/hard_matrices.h"

namespace qlapack {

/// D M D with D = 2^grades and M = L L^H, where L is a random triangle near the identity with ones
/// on its diagonal. Its elements determine all of its eigenvalues to their last digits, however
/// small they are.
template <class T>
TestMatrix<T> GradedDefinite(const std::vector<int>& grades) {
  const int n = grades.size();
  const TestMatrix<T> random = RandomMatrix<T>(n, n, n);
  const auto l = [&](int i, int k) {
    return i == k ? T(1) : random(i, k) / std::sqrt(Real<T>(4 * n));
  };
  TestMatrix<T> m(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      for (int k = 0; k <= std::min(i, j); ++k) m(i, j) += l(i, k) * Conj(l(j, k));
    }
  }
  return Graded(m, grades, grades);
}

/// The product of the eigenvalues shows the relative error of each: how far it is from the
/// determinant of that matrix, in units of rounding.
template <class R>
double ErrorOfDeterminant(const std::vector<R>& values, std::vector<int> grades) {
  std::sort(grades.begin(), grades.end());
  double ratio = 1;
  for (std::size_t i = 0; i < grades.size(); ++i) {
    ratio *= std::ldexp(double{values[i]}, -2 * grades[i]);
  }
  return std::abs(ratio - 1) / std::numeric_limits<R>::epsilon();
}

/// The same for the eigenvalues of a tridiagonal matrix. Their product is that of its pivots.
template <class R>
double ErrorOfDeterminant(const std::vector<R>& d, const std::vector<R>& e,
                          const std::vector<int>& grades) {
  std::vector<R> pivots(d.size());
  long double pivot = 1;
  for (std::size_t i = 0; i < d.size(); ++i) {
    pivot = i == 0 ? d[0] : d[i] - e[i - 1] / pivot * e[i - 1];
    pivots[i] = pivot;
  }
  std::sort(pivots.begin(), pivots.end());
  return ErrorOfDeterminant(pivots, grades);
}

}  // namespace qlapack
