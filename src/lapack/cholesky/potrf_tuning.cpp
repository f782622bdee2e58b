#include "lapack/cholesky/potrf_tuning.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "frame/element.h"
#include "frame/tuning.h"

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
int TileOrderByRule(int n, int threads) {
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

/// For more than eight threads, tiles were measured on machines with 24 to 96 AArch64 cores: for
/// orders from 801 to 1000, and with double numbers beyond 40000. The rule fills in the others.
template <class T>
int TileOrder(int n, int threads) {
  static constexpr UpTo<int> kLargestOfDouble[] = {{16, 256}, {24, 352}, {32, 224},
                                                   {48, 352}, {64, 224}, {kEveryThread, 352}};
  const int byRule = TileOrderByRule<T>(n, threads);
  if (threads <= 8) return byRule;
  const int at1000 = PerPrecision<T>(64, threads <= 16 ? 64 : 48, 64, 32);
  if (n <= 1000) return n <= 800 ? std::min(byRule, at1000) : at1000;
  const int largest = std::is_same_v<T, double> ? SettingFor(kLargestOfDouble, threads) : byRule;
  return n <= 40000 ? std::max(at1000, std::min(byRule, largest)) : largest;
}

}  // namespace

template <class T>
PotrfPlan PotrfTune(int n, int threads) {
  if (threads <= 1) return {1, std::max(n, 1)};
  // These tiles are for callers who ask for all threads, though one serves as well.
  if (n <= kOrderOfOne<T>) return {1, n <= 64 ? 16 : TileOrder<T>(n, threads)};
  const int working = std::min(threads, n / kRowsOfThread<T>);
  return {working, TileOrder<T>(n, working)};
}

#define QLAPACK_DEFINE(letter, T) template PotrfPlan PotrfTune<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
