#include "lapack/cholesky/potrf_tuning.h"

#include <algorithm>
#include <cmath>

#include "frame/element.h"

namespace qlapack {
namespace {

/// Up to this order eight threads gain little or nothing, as measured on x86-64 cores.
template <class T>
constexpr int kOrderOfOne = PerPrecision<T>(420, 315, 260, 205);

/// For less than so many rows each, threads would wait for each other: as measured on machines with
/// 24 to 96 AArch64 cores.
template <class T>
constexpr int kRowsOfThread = PerPrecision<T>(50, 42, 32, 24);

/// Large tiles make fast products, but they also have threads wait for each other, the longer the
/// more threads there are. A matrix that is small for them is cut in ten tiles for each thread.
template <class T>
int TileOrder(int n, int threads) {
  constexpr int kLeast = PerPrecision<T>(48, 48, 32, 32);
  constexpr int kSmall = PerPrecision<T>(96, 96, 80, 96);
  constexpr int kLarge = PerPrecision<T>(96, 96, 192, 96);
  constexpr int kLargest = 480;
  const auto order = [&](int tilesOfThread, int unit) {
    return static_cast<int>(n / std::sqrt(2.0 * tilesOfThread * threads)) / unit * unit;
  };
  const int large = order(threads <= 8 ? 6 : 20, 48);
  return large >= kLarge ? std::min(large, kLargest) : std::clamp(order(10, 16), kLeast, kSmall);
}

}  // namespace

template <class T>
PotrfPlan PotrfTune(int n, int threads) {
  if (n <= kOrderOfOne<T>) return {1, std::max(n, 1)};
  const int working = std::min(threads, n / kRowsOfThread<T>);
  return {working, TileOrder<T>(n, working)};
}

#define QLAPACK_DEFINE(letter, T) template PotrfPlan PotrfTune<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
