#pragma once

#include "lapack/tridiagonal_systems/arithmetic.h"
#include "lapack/tridiagonal_systems/recurrence.h"

namespace qlapack {

/// Whether elimination stops at a zero on the diagonal of U; only if du2 is dl.
enum class AtZeroPivot { GoOn, Stop };

/// Gaussian elimination of a tridiagonal matrix with interchanges of neighbouring rows, as a
/// recurrence: leaves U in d, du and du2.
///
/// Step i subtracts a multiple of row i from row i + 1, of which the larger one comes first. The
/// state is what is left of row i: its diagonal element, the one beside, and its element of the
/// column that is eliminated along with the matrix, if any.
template <class T, AtZeroPivot atZeroPivot>
struct Elimination {
  int n;
  T* dl;
  T* d;
  T* du;
  T* du2;  ///< may be dl

  // What else is wanted:
  T* multipliers = nullptr;  ///< may be dl, unless du2 is
  int* pivots = nullptr;     ///< as ?GTTRF leaves them
  T* column = nullptr;

  struct Row {
    T diagonal, beside, x;
    int firstZero;  ///< of U above this row, 1-based, or 0

    friend bool operator==(const Row& a, const Row& b) {
      return HasSameBits(a.diagonal, b.diagonal) && HasSameBits(a.beside, b.beside) &&
             HasSameBits(a.x, b.x) && a.firstZero == b.firstZero;
    }
  };
  struct Input {
    T below, nextDiagonal, nextBeside, nextX;
  };
  struct Result {
    T pivot, next, afterNext, x, multiplier;
    bool interchanged;
  };

  int Steps() const { return n - 1; }
  Row Start(std::int64_t i) const { return {d[i], Beside(i), X(i), 0}; }
  Input Read(std::int64_t i) const { return {dl[i], d[i + 1], Beside(i + 1), X(i + 1)}; }

  Result Solve(std::int64_t i, const Input& in, Row& row) const {
    if (HasNothingToDo(in, row)) {
      const Row above = row;
      row = {in.nextDiagonal, in.nextBeside, in.nextX, FirstZero(above, i, above.diagonal)};
      return {above.diagonal, above.beside, in.below, above.x, T(0), false};
    }
    const bool interchanged = !(Abs1(row.diagonal) >= Abs1(in.below));  // also for NaN
    const T pivot = interchanged ? in.below : row.diagonal;
    const T multiplier = Quotient(interchanged ? row.diagonal : in.below, pivot);
    const T next = interchanged ? in.nextDiagonal : row.beside;
    const T x = interchanged ? in.nextX : row.x;
    row = {SubtractProduct(interchanged ? row.beside : in.nextDiagonal, multiplier, next),
           interchanged ? SubtractProduct(T(0), multiplier, in.nextBeside) : in.nextBeside,
           SubtractProduct(interchanged ? row.x : in.nextX, multiplier, x),
           atZeroPivot == AtZeroPivot::Stop ? 0 : FirstZero(row, i, pivot)};
    return {pivot, next, interchanged ? in.nextBeside : T(0), x, multiplier, interchanged};
  }

  void Write(std::int64_t i, const Result& result) const {
    d[i] = result.pivot;
    du[i] = result.next;
    if (i < n - 2) du2[i] = result.afterNext;
    if (multipliers) multipliers[i] = result.multiplier;
    if (pivots) pivots[i] = i + 1 + result.interchanged;
    if (column) column[i] = result.x;
  }

  /// Takes the state after the last step. Returns the first row with a zero on the diagonal of U,
  /// 1-based, or 0.
  int Finish(const Row& last) const {
    d[n - 1] = last.diagonal;
    if (column) column[n - 1] = last.x;
    return FirstZero(last, n - 1, last.diagonal);
  }

 private:
  static bool HasNothingToDo(const Input& in, const Row& row) {
    // Once it has stopped, it hands on every row as it was; du2 is dl then.
    if (atZeroPivot == AtZeroPivot::Stop) return in.below == T(0) || row.firstZero != 0;
    return in.below == T(0) && row.diagonal == T(0);
  }
  /// That of U down to row i, with this pivot.
  static int FirstZero(const Row& row, std::int64_t i, T pivot) {
    return row.firstZero == 0 && pivot == T(0) ? static_cast<int>(i) + 1 : row.firstZero;
  }
  T Beside(std::int64_t i) const { return i < n - 1 ? du[i] : T(0); }
  T X(std::int64_t i) const { return column ? column[i] : T(0); }
};

/// Eliminates and returns what Finish does.
template <class T, AtZeroPivot atZeroPivot>
int Eliminate(const Elimination<T, atZeroPivot>& elimination) {
  return elimination.Finish(Run(elimination));
}

}  // namespace qlapack
