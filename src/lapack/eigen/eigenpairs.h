// Eigenvalues with their vectors.
#pragma once

#include <cstdint>

namespace qlapack {

/// The columns of a matrix in real numbers: rotations and moves treat the parts of a complex number
/// alike.
template <class R>
struct RealColumns {
  R* data;
  std::int64_t rows;
  std::int64_t ld;

  R* operator()(std::int64_t i, std::int64_t j) const { return data + i + j * ld; }
};

/// Puts n numbers in ascending order, NaN last.
template <class R>
void SortValues(int n, R* values);

/// The numbers 0, ..., n - 1 in the order of their values, NaN last.
template <class R>
void SortByValue(int n, const R* values, int* numbers);

/// Puts n eigenvalues in ascending order, and the columns of Z with them. Every thread moves some
/// rows of all columns. Takes room for 3 n integers.
template <class R>
void SortEigenpairs(int n, R* values, const RealColumns<R>& z, int* room, int threads);

}  // namespace qlapack
