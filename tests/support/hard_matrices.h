// Matrices as people's data are: with constant columns, outliers, near duplicates, and columns of
// different size; graded over the whole range of a type; with heavy rows; of kernels. On these a
// fast method shows whether it is as stable as the textbook's.
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "support/matrices.h"

namespace qlapack {

/// One for each seed, the same in every run. Its columns are independent of the scale of others, so
/// errors are to be compared column by column.
template <class T>
class HardMatrix {
  using R = Real<T>;

 public:
  static TestMatrix<T> Make(int rows, int columns, unsigned seed) {
    return HardMatrix(seed).Fill(TestMatrix<T>(rows, columns, rows));
  }

 private:
  explicit HardMatrix(unsigned seed) : random_(seed) {}

  TestMatrix<T> Fill(TestMatrix<T> a) {
    for (int j = 0; j < a.columns; ++j) {
      FillColumn(a, j);
      if (Choose(3) == 0) AddOutlier(a, j);
      if (Choose(4) == 0) Scale(a, j, std::pow(R(10), static_cast<int>(Choose(9)) - 4));
    }
    // Outliers often come together, as a broken measurement does.
    if (Choose(3) == 0) {
      const int i = RowOfOutlier(a.rows);
      const R size = Size();
      for (int j = 0; j < a.columns; ++j) {
        if (Choose(2) == 0) a(i, j) = size * (1 + Number());
      }
    }
    return a;
  }

  void FillColumn(TestMatrix<T>& a, int j) {
    const T first = Element(), step = Element() / R(a.rows);
    const int kind = Choose(j == 0 ? 7 : 9);
    for (int i = 0; i < a.rows; ++i) {
      switch (kind) {
        case 0:  // constant
          a(i, j) = first;
          break;
        case 1:  // ramp
          a(i, j) = first + step * R(i);
          break;
        case 2:  // indicator
          a(i, j) = R(Choose(4) == 0);
          break;
        case 3:  // far from zero
          a(i, j) = R(100) * first + Element();
          break;
        case 4:  // small whole numbers
          a(i, j) = R(Choose(10));
          break;
        case 5:  // of many sizes
          a(i, j) = Element() * std::exp(3 * Number());
          break;
        case 6:
          a(i, j) = Element();
          break;
        case 7:  // almost that of a neighbour
          a(i, j) = a(i, j - 1) + a(0, j - 1) * R(1e-3) * Element();
          break;
        default:  // almost the sum of two
          a(i, j) = a(i, j - 1) + a(i, j / 2) + R(1e-2) * Element();
      }
    }
  }
  void AddOutlier(TestMatrix<T>& a, int j) { a(RowOfOutlier(a.rows), j) = Size() * Element(); }
  static void Scale(TestMatrix<T>& a, int j, R factor) {
    for (int i = 0; i < a.rows; ++i) a(i, j) *= factor;
  }

  /// The first rows matter most: there, a reflector has its largest element.
  int RowOfOutlier(int rows) { return Choose(Choose(2) == 0 ? std::min(rows, 8) : rows); }
  R Size() { return std::pow(R(10), static_cast<int>(1 + Choose(9))); }
  R Number() { return std::normal_distribution<R>()(random_); }
  T Element() {
    if constexpr (kIsComplex<T>) return {Number(), Number()};
    return Number();
  }
  unsigned Choose(unsigned count) { return random_() % count; }

  std::mt19937 random_;
};

/// The lower triangle of one, and its mirror image.
template <class T>
TestMatrix<T> HardHermitian(int n, unsigned seed) {
  TestMatrix<T> a = HardMatrix<T>::Make(n, n, seed);
  for (int j = 0; j < n; ++j) {
    a(j, j) = std::real(a(j, j));
    for (int i = 0; i < j; ++i) a(i, j) = Conj(a(j, i));
  }
  return a;
}

/// The products H^H H of the columns of one, which are of any size. It is as near to singular as a
/// matrix can be that rounding doesn't make indefinite.
template <class T>
TestMatrix<T> HardPositiveDefinite(int n, unsigned seed) {
  const TestMatrix<T> h = HardMatrix<T>::Make(2 * n, n, seed);
  TestMatrix<T> a(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i <= j; ++i) {
      for (int k = 0; k < h.rows; ++k) a(i, j) += Conj(h(k, i)) * h(k, j);
      a(j, i) = Conj(a(i, j));
    }
    const Real<T> square = std::real(a(j, j));
    a(j, j) = square > 0 ? square * (1 + 32 * n * std::numeric_limits<Real<T>>::epsilon()) : 1;
  }
  return a;
}

/// The exponents of powers of two that go from 2^first to 2^last in even steps.
inline std::vector<int> Grades(int count, int first, int last) {
  std::vector<int> grades(count);
  for (int i = 0; i < count; ++i) grades[i] = first + (last - first) * i / std::max(count - 1, 1);
  return grades;
}

/// The same in an order of the seed's.
inline std::vector<int> Grades(int count, int first, int last, unsigned seed) {
  std::vector<int> grades = Grades(count, first, last);
  std::shuffle(grades.begin(), grades.end(), std::mt19937(seed));
  return grades;
}

/// A(i,j) 2^(rows[i] + columns[j]). That is exact, so what is true of A can be carried over.
template <class T>
TestMatrix<T> Graded(TestMatrix<T> a, const std::vector<int>& rows,
                     const std::vector<int>& columns) {
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.rows; ++i) a(i, j) *= std::ldexp(Real<T>(1), rows[i] + columns[j]);
  }
  return a;
}

/// The first rows times 2^heavy, the others times 2^light: constraints in a least-squares problem.
template <class T>
TestMatrix<T> WithHeavyRows(const TestMatrix<T>& a, int count, int heavy, int light) {
  std::vector<int> rows(a.rows, light);
  std::fill_n(rows.begin(), std::min(count, a.rows), heavy);
  return Graded(a, rows, std::vector<int>(a.columns));
}

/// exp(-(x - y)^2 / (2 width^2)) for n sorted points from 0 to 1, plus `noise` on the diagonal:
/// that is its smallest eigenvalue. Neighbouring columns are almost equal, and so leading blocks
/// are as ill-conditioned as the whole.
template <class T>
TestMatrix<T> KernelMatrix(int n, double width, double noise) {
  TestMatrix<T> a(n, n, n);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      const double distance = (i - j) / (width * std::max(n - 1, 1));
      a(i, j) = Real<T>(std::exp(-distance * distance / 2) + (i == j ? noise : 0));
      if constexpr (kIsComplex<T>) a(i, j) *= T(std::polar(1.0, distance));
    }
  }
  return a;
}

}  // namespace qlapack
