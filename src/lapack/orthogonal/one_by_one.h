/*
 * Applies elementary reflectors to the columns of C, or turns them into columns of Q in their own
 * place. IsFor has to agree first, since the private Apply keeps its sums in an array of
 * kFewColumns and indexes C directly, which an adjoint view would not allow. Both public methods
 * end in that Apply for one reflector, with RowsOf and TauOf turning a count from the far end into
 * stored positions.
 */
#pragma once

#include <algorithm>
#include <cstdint>

#include "householder/few_reflectors.h"
#include "threads/threads.h"
#include "tiles/view.h"

namespace qlapack {

/// Reflectors one by one, for so few and short ones that anything else would take longer to begin.
/// They are counted from the end where the longest ones are, and so are columns of Q.
template <class T>
class OneByOne {
 public:
  static bool IsFor(const View<const T>& v, const View<const T>& c) {
    if (c.isAdjoint) return false;
    if (v.isAdjoint) return v.columns == 1 && v.rows <= kFewRows && c.columns <= kFewColumns;
    const bool areTwo = v.columns == 2 && v.rows <= kRowsOfSum;
    return c.columns <= (v.columns == 1 ? kFewColumns : areTwo ? 2 : 0);
  }

  OneByOne(const View<const T>& v, bool isBackward, const T* tau)
      : v_(v), isBackward_(isBackward), tau_(tau) {}

  void Apply(Op op, const View<T>& c) const {
    const int k = v_.columns;
    // Counted this way Q is H(0) H(1) ... H(k-1), so Q C takes the last factor first: with k = 2,
    // None runs 1, 0 and the adjoint 0, 1.
    for (int turn = 0; turn < k; ++turn) Apply(op, op == Op::None ? k - 1 - turn : turn, c);
  }

  void Form(const View<T>& q) const {
    const int k = v_.columns;
    // Going down from the last column, reflector j changes the columns behind it before its own
    // column, where it is stored, is overwritten.
    for (int j = q.columns - 1; j >= 0; --j) {
      T* const own = q.data + (isBackward_ ? q.columns - 1 - j : j) * std::int64_t{q.ld};
      const auto [unit, others] = RowsOf(j);
      T factor = 0;
      if (j < k) {
        factor = TauOf(j);
        const int behind = q.columns - 1 - j;
        if (behind > 0) Apply(Op::None, j, q.Block(0, isBackward_ ? 0 : j + 1, q.rows, behind));
        const View<T> x = {own + others.begin, static_cast<int>(others.Count()), 1, q.ld};
        SubtractFew(x, View<T>{&factor, 1, 1, 1}, x, true);
      } else {
        std::fill(own + others.begin, own + others.end, T(0));
      }
      // These rows hold no part of the reflector, and H(j) leaves them zero in its own column.
      std::fill(own + (isBackward_ ? unit + 1 : 0), own + (isBackward_ ? q.rows : unit), T(0));
      own[unit] = T(1) - factor;
    }
  }

 private:
  struct Rows {
    std::int64_t unit;
    Range others;
  };
  Rows RowsOf(int i) const {
    const std::int64_t unit = isBackward_ ? v_.rows - 1 - i : i;
    // With 5 rows, i = 1 gives unit row 1 and others 2 to 4, or backward unit row 3 and others 0
    // to 2.
    return {unit, isBackward_ ? Range{0, unit} : Range{unit + 1, v_.rows}};
  }
  T TauOf(int i) const { return tau_[isBackward_ ? v_.columns - 1 - i : i]; }

  void Apply(Op op, int i, const View<T>& c) const {
    const auto [unit, others] = RowsOf(i);
    const int rows = others.Count();
    const View<const T> x = v_.Block(others.begin, isBackward_ ? v_.columns - 1 - i : i, rows, 1);
    const View<T> below = c.Block(others.begin, 0, rows, c.columns);
    T products[kFewColumns];
    const View<T> y = {products, 1, c.columns, 1};
    // The reflector's element in the unit row is an implied 1, so that row of C starts the sums
    // unscaled.
    for (int j = 0; j < c.columns; ++j) products[j] = c.data[unit + j * std::int64_t{c.ld}];
    for (int row = 0; row < rows; row += kRowsOfSum) {
      const int count = std::min(kRowsOfSum, rows - row);
      AddProductsOfFew(x.Block(row, 0, count, 1), below.Block(row, 0, count, c.columns), y, y);
    }
    const T tau = op == Op::None ? TauOf(i) : Conj(TauOf(i));
    for (int j = 0; j < c.columns; ++j) {
      products[j] *= tau;
      c.data[unit + j * std::int64_t{c.ld}] -= products[j];
    }
    SubtractFew(x, y, below);
  }

  const View<const T> v_;
  const bool isBackward_;
  const T* const tau_;
};

}  // namespace qlapack
