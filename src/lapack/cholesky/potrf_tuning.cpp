#include "lapack/cholesky/potrf_tuning.h"

#include <algorithm>
#include <array>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

constexpr std::array kThreads = {2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

/// Up to this order one thread is faster than eight, as measured on x86-64 cores.
template <class T>
constexpr int kOrderOfOne = PerPrecision<T>(260, 240, 210, 180);

/// More threads than this would wait for each other, as measured on machines with 24 to 96 AArch64
/// cores.
template <class T>
constexpr std::array kMostThreads =
    PerPrecision<T>(std::array{UpTo{320, 4}, UpTo{448, 8}, UpTo{800, 12}, UpTo{1000, 16},
                               UpTo{2000, 32}, UpTo{3000, 64}, UpTo{60000, 96}},
                    std::array{UpTo{192, 4}, UpTo{320, 8}, UpTo{600, 12}, UpTo{800, 16},
                               UpTo{1000, 24}, UpTo{2000, 48}, UpTo{50000, 96}},
                    std::array{UpTo{192, 4}, UpTo{384, 8}, UpTo{600, 16}, UpTo{800, 24},
                               UpTo{1000, 32}, UpTo{2000, 64}, UpTo{60000, 96}},
                    std::array{UpTo{128, 4}, UpTo{256, 8}, UpTo{500, 16}, UpTo{800, 32},
                               UpTo{1000, 48}, UpTo{50000, 96}});

/// The orders of tiles for 2, 4, ... threads that are best at one size. Those of 1000 and of the
/// last size are as measured on such machines; the others were measured with up to 8 threads on
/// x86-64 cores, and are in proportion for more.
struct Measured {
  int size;
  std::array<int, kThreads.size()> orders;
};

// clang-format off
template <class T>
constexpr std::array kMeasured = PerPrecision<T>(
    std::array{
        Measured{   64, { 32,  16,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{  128, { 64,  32,  32,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{  500, {128,  64,  48,  48,  48,  32,  32,  32,  32,  32,  32}},
        Measured{ 1000, {160,  96,  64,  64,  64,  64,  64,  64,  64,  64,  64}},
        Measured{ 2000, {208, 144, 144, 112,  96,  96,  96,  80,  80,  80,  80}},
        Measured{ 5000, {352, 288, 240, 240, 208, 176, 160, 128, 128, 112, 112}},
        Measured{60000, {512, 512, 512, 512, 512, 352, 352, 352, 352, 352, 352}}},
    std::array{
        Measured{   64, { 96,  16,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{  128, { 64,  32,  32,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{  500, {128,  64,  48,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{ 1000, {128,  96,  64,  64,  64,  48,  48,  48,  48,  48,  48}},
        Measured{ 2000, {192, 144, 144, 112,  96,  80,  80,  64,  64,  64,  64}},
        Measured{ 5000, {352, 256, 240, 240, 208, 176, 160, 128, 128, 112, 112}},
        Measured{50000, {256, 256, 256, 256, 256, 352, 224, 352, 224, 352, 352}}},
    std::array{
        Measured{   64, { 32,  16,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{  128, { 64,  32,  32,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{  500, {128,  64,  48,  48,  48,  32,  32,  32,  32,  32,  32}},
        Measured{ 1000, {224,  96,  64,  64,  64,  64,  64,  64,  64,  64,  64}},
        Measured{ 2000, {256, 128, 144, 112,  96,  96,  96,  80,  80,  80,  80}},
        Measured{ 5000, {320, 240, 240, 240, 208, 176, 160, 128, 128, 112, 112}},
        Measured{60000, {384, 384, 384, 384, 384, 240, 240, 240, 240, 240, 240}}},
    std::array{
        Measured{  128, { 48,  32,  32,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{  500, {128,  64,  48,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{ 1000, { 96,  96,  64,  32,  32,  32,  32,  32,  32,  32,  32}},
        Measured{ 5000, {288, 224, 224, 192, 160, 144, 128, 112, 112,  96,  96}},
        Measured{50000, {384, 384, 384, 256, 256, 256, 256, 256, 256, 256, 256}}});
// clang-format on

/// Between two measured sizes the order changes in proportion, in whole units.
template <class T>
int TileOrder(int n, int threads) {
  constexpr int kUnit = 16;
  constexpr auto& kList = kMeasured<T>;
  const std::size_t key = ThresholdIndex(kThreads, threads);
  const int order = SettingBetween(kList, std::clamp(n, kList.front().size, kList.back().size),
                                   [=](const Measured& best) { return best.orders[key]; });
  return (order + kUnit / 2) / kUnit * kUnit;
}

}  // namespace

template <class T>
PotrfPlan PotrfTune(int n, int threads) {
  if (n <= kOrderOfOne<T>) return {1, n};
  return {std::min(threads, SettingFor(kMostThreads<T>, n)), TileOrder<T>(n, threads)};
}

#define QLAPACK_DEFINE(letter, T) template PotrfPlan PotrfTune<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
