#pragma once

#include <limits>

#include "experiment.h"
#include "support/blas.h"

namespace qlapack::bench {

/// |A x - b| / (|A| |x| n eps) for a dense system; of several, the first one.
template <class T>
double SolveResidual(int n, const std::vector<T>& a, const std::vector<T>& x,
                     const std::vector<T>& rightSides) {
  std::vector<T> b(rightSides.begin(), rightSides.begin() + n);
  const double scale = LargestOf(a) * LargestOf(x) * n * std::numeric_limits<Real<T>>::epsilon();
  blas::Gemv(Op::None, n, n, T(-1), a.data(), n, x.data(), 1, T(1), b.data(), 1);
  return LargestOf(b) / scale;
}

}  // namespace qlapack::bench
