// Matrices for tests that compare with the reference routines.
#pragma once

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <new>
#include <random>
#include <vector>

#include "frame/options.h"

namespace qlapack {

/// For typed tests.
using Precisions = testing::Types<float, double, std::complex<float>, std::complex<double>>;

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

template <class T>
bool HasSameBits(const TestMatrix<T>& x, const TestMatrix<T>& y) {
  return std::memcmp(x.data.data(), y.data.data(), x.data.size() * sizeof(T)) == 0;
}

/// A zero matrix whose columns lie so far apart that 32 bits can't count the elements between them.
/// Only those that are written take memory.
template <class T>
class FarMatrix {
 public:
  explicit FarMatrix(int columns)
      : ld(static_cast<int>((std::int64_t{3} << 30) / columns)),
        bytes_(std::size_t{sizeof(T)} * ld * columns),
        data_(mmap(nullptr, bytes_, PROT_READ | PROT_WRITE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0)) {
    if (data_ == MAP_FAILED) throw std::bad_alloc();
  }
  ~FarMatrix() { munmap(data_, bytes_); }
  FarMatrix(const FarMatrix&) = delete;
  FarMatrix& operator=(const FarMatrix&) = delete;

  T* Data() const { return static_cast<T*>(data_); }
  T& operator()(int i, int j) const { return Data()[i + std::int64_t{j} * ld]; }

  const int ld;

 private:
  const std::size_t bytes_;
  void* const data_;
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

/// A Hermitian matrix with a gap behind each column.
template <class T>
TestMatrix<T> RandomHermitian(int n, int gap = 3) {
  TestMatrix<T> a = RandomMatrix<T>(n, n, n + gap);
  for (int j = 0; j < n; ++j) {
    a(j, j) = std::real(a(j, j));
    for (int i = 0; i < j; ++i) a(i, j) = Conj(a(j, i));
  }
  return a;
}

/// One that is positive definite and well conditioned.
template <class T>
TestMatrix<T> RandomPositiveDefinite(int n, int ld) {
  TestMatrix<T> a = RandomHermitian<T>(n, ld - n);
  for (int j = 0; j < n; ++j) a(j, j) = 2 * n;
  return a;
}

/// A Hermitian matrix as routines may see it: with NaN wherever they must not look.
template <class T>
TestMatrix<T> Stored(Triangle triangle, TestMatrix<T> a) {
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.ld; ++i) {
      const bool isStored = i < a.rows && (triangle == Triangle::Upper ? i <= j : i >= j);
      if (!isStored) a(i, j) = std::numeric_limits<Real<T>>::quiet_NaN();
    }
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
