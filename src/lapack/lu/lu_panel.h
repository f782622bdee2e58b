// P L U of a panel, with partial pivoting, by one thread or a team: what every LU is made of.
#pragma once

#include <algorithm>

#include "frame/buffer.h"
#include "frame/element.h"
#include "threads/steps.h"
#include "vectors/elements.h"

namespace qlapack {

/// A matrix to factor, or a block of one.
template <class T>
struct LuPanel {
  int rows;
  int columns;
  T* a;
  int lda;
  int* ipiv;  ///< receives the interchanges, 1-based and relative to the panel's first row

  int Pivots() const { return std::min(rows, columns); }
};

/// So many columns are factored together.
template <class T>
inline constexpr int kStripWidth = kIsComplex<T> ? 4 : 8;

/// Blocks of columns begin after a multiple of so many: whole strips, and whole vectors of rows.
template <class T>
inline constexpr int kColumnUnit = std::max(kElements<T>, kStripWidth<T>);

/// What a share of the rows finds out about a strip.
template <class T>
struct LuShare {
  /// The row that could be the next one of U. The others read it, while that for the next column is
  /// written.
  struct alignas(128) Candidate {
    Real<T> size;  ///< of the element that would be the pivot; -1 without one
    int row;
    T values[kStripWidth<T>];
  };
  Candidate candidates[2];

  // For itself, whoever does it next:
  T u[kStripWidth<T>][kStripWidth<T>];  ///< the rows of U
  int partners[kStripWidth<T>];         ///< of the rows with pivots, counted from 1
};

/// One share more than there are holds what stands on the diagonal.
template <class T>
Buffer<LuShare<T>> AllocateLuShares(int shares) {
  return AllocateBuffer<LuShare<T>>(shares + 1);
}

/// Factors some columns, whose pivots begin on the diagonal. Rows move in these columns only.
template <class T>
void FactorLuPanel(const LuPanel<T>& matrix, Range columns, const Steps& next, LuShare<T>* shares);

}  // namespace qlapack
