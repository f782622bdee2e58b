// Matrices for tests that compare with the reference routines.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

#include "frame/element.h"

namespace qlapack {

/// A column-major matrix whose columns lie `ld` elements apart.
template <class T>
struct TestMatrix {
  TestMatrix(int rows, int columns, int ld, T value = 0)
      : rows(rows),
        columns(columns),
        ld(ld),
        data(std::int64_t{ld} * std::max(columns, 1), value) {}

  T& operator()(int i, int j) { return data[i + std::int64_t{j} * ld]; }
  const T& operator()(int i, int j) const { return data[i + std::int64_t{j} * ld]; }

  int rows;
  int columns;
  int ld;
  std::vector<T> data;
};

/// Numbers between -1 and 1, the same in every run.
template <class T>
TestMatrix<T> RandomMatrix(int rows, int columns, int ld) {
  std::mt19937 generator(rows * 31 + columns);
  std::uniform_real_distribution<Real<T>> number(-1, 1);
  TestMatrix<T> matrix(rows, columns, ld);
  for (T& x : matrix.data) {
    x = number(generator);
    if constexpr (kIsComplex<T>) x.imag(number(generator));
  }
  return matrix;
}

/// A Hermitian matrix that is positive definite and well conditioned.
template <class T>
TestMatrix<T> RandomPositiveDefinite(int n, int ld) {
  TestMatrix<T> a = RandomMatrix<T>(n, n, ld);
  for (int j = 0; j < n; ++j) {
    a(j, j) = 2 * n;
    for (int i = 0; i < j; ++i) a(i, j) = Conj(a(j, i));
  }
  return a;
}

/// The largest difference in units of rounding; without end where one value is NaN and the other
/// is not the same NaN.
template <class T>
double Difference(const std::vector<T>& x, const std::vector<T>& y) {
  double largest = 0;
  double difference = 0;
  for (std::size_t i = 0; i < x.size(); ++i) {
    if (std::memcmp(&x[i], &y[i], sizeof(T)) == 0) continue;
    if (std::isnan(std::abs(x[i] - y[i]))) return std::numeric_limits<double>::infinity();
    difference = std::max<double>(difference, std::abs(x[i] - y[i]));
  }
  for (const T& value : x) {
    if (std::abs(value) > largest) largest = std::abs(value);
  }
  return difference == 0 ? 0 : difference / largest / std::numeric_limits<Real<T>>::epsilon();
}

}  // namespace qlapack
