// Matrices of a few rows: plain loops are done before vectors are filled.
#pragma once

#include <algorithm>
#include <limits>
#include <utility>

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// So many rows and columns are few.
template <class T>
inline constexpr int kTinyOrder = kIsComplex<T> ? 2 : 4;

/// P L U in the place of the matrix. Returns INFO.
template <class T>
int FactorTiny(const LuPanel<T>& matrix) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  for (int j = 0; j < std::min(m, n); ++j) {
    T* const l = a + std::int64_t{j} * lda;
    int pivot = j;
    Real<T> largest = Abs1(l[j]);
    for (int i = j + 1; i < m; ++i) {
      const Real<T> size = Abs1(l[i]);
      pivot = size > largest ? i : pivot;  // without a branch, which nobody could foresee
      largest = size > largest ? size : largest;
    }
    ipiv[j] = pivot + 1;
    const T value = l[pivot];  // before it moves: what was just written isn't there at once
    for (std::int64_t k = 0; k < n; ++k) std::swap(a[j + k * lda], a[pivot + k * lda]);
    if (largest >= std::numeric_limits<Real<T>>::min()) {
      const T scale = Reciprocal(value);
      for (int i = j + 1; i < m; ++i) l[i] *= scale;
    } else if (largest == 0) {
      if (info == 0) info = j + 1;
    } else {
      for (int i = j + 1; i < m; ++i) l[i] /= value;
    }
    for (std::int64_t k = j + 1; k < n; ++k) {
      T* const column = a + k * lda;
      for (int i = j + 1; i < m; ++i) column[i] -= l[i] * column[j];
    }
  }
  return info;
}

}  // namespace qlapack
