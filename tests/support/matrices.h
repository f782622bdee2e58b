// Matrices for tests that compare with the reference routines.
#pragma once

#include <algorithm>
#include <cstdint>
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

}  // namespace qlapack
