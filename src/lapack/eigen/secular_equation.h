// The secular equation of a merge of two eigenproblems:
//
//     1 / rho + sum z(i)^2 / (D(i) - lambda) = 0
//
// Each of its n roots lies between two neighbours D(i), the last one behind them all.
#pragma once

#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

template <class R>
struct SecularEquation {
  int n;
  const R* d;  ///< ascending
  const R* z;  ///< of length 1 at most, and none negligible
  R rho;       ///< positive

  /// Finds the roots with the numbers `roots`. Root j goes to lambda[j], and all D(i) - lambda(j),
  /// which are more exact than a difference of the two, to the column at differences + j ld.
  /// Returns whether all were found.
  bool FindRoots(Range roots, R* lambda, R* differences, std::int64_t ld) const;
};

}  // namespace qlapack
