#include "lapack/cholesky/potri_tuning.h"

#include <algorithm>
#include <cmath>

namespace qlapack {
namespace {

/// The order of tiles grows with the root of the matrix's, as measured on machines with 24 to 96
/// AArch64 cores.
TileTuning Tune(int n, int threads) {
  constexpr int kUnit = 8;
  constexpr int kRowsOfThread = 20;
  const int units = static_cast<int>(2.5 * std::sqrt(std::max(n, 1)) / kUnit);
  return {.threads = std::min(threads, n / kRowsOfThread + 1),
          .tileOrder = std::max(units, 1) * kUnit,
          .window = 8};
}

}  // namespace

template <class T>
TileTuning PlanPotri(int n) {
  return PlanInverse<T>(n, Tune).value_or(TileTuning{1, n, 1});
}

#define QLAPACK_DEFINE(letter, T) template TileTuning PlanPotri<T>(int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
