#pragma once

#include "lapack/tridiagonal/arithmetic.h"

namespace qlapack {

enum class AtZeroPivot { GoOn, Stop };

/// Gaussian elimination of a tridiagonal matrix with interchanges of neighbouring rows: leaves U in
/// d, du and du2. Returns the first row with a zero on the diagonal of U, 1-based, or 0.
///
/// Step i subtracts a multiple of row i from row i + 1, of which the larger one comes first:
/// it calls record(i, multiplier, interchanged). `du2` may be `dl`, and record may write dl[i].
///
/// Which row is larger is as good as random in some matrices, so it selects values, not a branch.
template <class T, class Record>
int Eliminate(int n, const T* dl, T* d, T* du, T* du2, AtZeroPivot atZeroPivot, Record record) {
  int firstZero = 0;
  T diagonal = d[0];  // what is left of row i
  T beside = n > 1 ? du[0] : T(0);
  const auto store = [&](int i, T pivot, T next, T afterNext) {
    d[i] = pivot;
    du[i] = next;
    if (i < n - 2) du2[i] = afterNext;
  };

  for (int i = 0; i < n - 1; ++i) {
    const T below = dl[i];
    const T nextDiagonal = d[i + 1];
    const T nextBeside = i < n - 2 ? du[i + 1] : T(0);
    if (below == T(0)) {
      const bool isZero = diagonal == T(0);
      if (isZero && firstZero == 0) firstZero = i + 1;
      store(i, diagonal, beside, 0);
      if (isZero && atZeroPivot == AtZeroPivot::Stop) return firstZero;
      record(i, T(0), false);
      diagonal = nextDiagonal;
      beside = nextBeside;
      continue;
    }
    const bool interchanged = !(Abs1(diagonal) >= Abs1(below));  // also for NaN
    const T pivot = interchanged ? below : diagonal;
    const T multiplier = Quotient(interchanged ? diagonal : below, pivot);
    const T next = interchanged ? nextDiagonal : beside;
    store(i, pivot, next, interchanged ? nextBeside : T(0));
    record(i, multiplier, interchanged);
    diagonal = SubtractProduct(interchanged ? beside : nextDiagonal, multiplier, next);
    beside = interchanged ? -multiplier * nextBeside : nextBeside;
  }
  d[n - 1] = diagonal;
  return firstZero == 0 && diagonal == T(0) ? n : firstZero;
}

}  // namespace qlapack
