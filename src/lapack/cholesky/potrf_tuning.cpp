#include "lapack/cholesky/potrf_tuning.h"

#include <algorithm>
#include <cmath>

#include "frame/element.h"

namespace qlapack {
namespace {

/// Up to this order one thread is faster than eight, as measured on x86-64 cores.
template <class T>
constexpr int kOrderOfOne = PerPrecision<T>(260, 240, 210, 180);

/// For less than so many rows each, threads would wait for each other: as measured on machines with
/// 24 to 96 AArch64 cores.
template <class T>
constexpr int kRowsOfThread = PerPrecision<T>(50, 42, 32, 24);

/// Large tiles suit the matrix product, but every thread should have many. With this rule they have
/// equally many at all orders and numbers of threads. It agrees with what was measured with up to 8
/// threads on x86-64 cores, and up to 96 on AArch64 ones.
template <class T>
int TileOrder(int n, int threads) {
  constexpr int kUnit = 16;
  constexpr double kFactor = PerPrecision<T>(1.8, 1.65, 1.8, 1.4);
  const double order = kFactor * std::cbrt(1.0 * n * n / threads);
  return std::clamp(static_cast<int>(order / kUnit + 0.5) * kUnit, 2 * kUnit, 352);
}

}  // namespace

template <class T>
PotrfPlan PotrfTune(int n, int threads) {
  if (n <= kOrderOfOne<T>) return {1, n};
  const int working = std::min(threads, n / kRowsOfThread<T>);
  return {working, TileOrder<T>(n, working)};
}

#define QLAPACK_DEFINE(letter, T) template PotrfPlan PotrfTune<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
