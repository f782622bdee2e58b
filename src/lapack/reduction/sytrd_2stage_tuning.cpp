#include "lapack/reduction/sytrd_2stage_tuning.h"

#include <algorithm>
#include <array>

#include "frame/element.h"
#include "lapack/reduction/sb2st.h"

namespace qlapack {
namespace {

/// Bands for orders up to this one, each for up to 48 threads and for more.
struct Bands {
  int order;
  std::array<int, 2> forValues;
  std::array<int, 2> forVectors;
};

// clang-format off
constexpr Bands kSingle[] = {
  {2000, {64, 80}, {48, 64}},     {3000, {64, 80}, {64, 64}},     {4000, {64, 80}, {80, 64}},
  {5000, {80, 80}, {96, 64}},     {6000, {80, 80}, {112, 64}},    {7000, {96, 80}, {128, 72}},
  {8000, {112, 80}, {128, 80}},   {10000, {112, 80}, {128, 96}},  {15000, {160, 112}, {144, 128}},
  {20000, {176, 112}, {160, 168}}, {25000, {196, 128}, {160, 192}}, {30000, {196, 144}, {160, 200}},
  {35000, {224, 160}, {160, 256}}, {40000, {224, 224}, {168, 256}}, {45000, {224, 224}, {168, 272}}};
constexpr Bands kDouble[] = {
  {500, {32, 32}, {32, 24}},      {1000, {32, 48}, {48, 48}},     {3000, {48, 48}, {48, 48}},
  {4000, {64, 48}, {64, 48}},     {6000, {64, 64}, {64, 64}},     {7000, {80, 64}, {64, 80}},
  {9000, {80, 64}, {80, 96}},     {10000, {96, 80}, {96, 96}},    {15000, {128, 96}, {128, 128}},
  {20000, {160, 96}, {160, 224}}, {25000, {160, 96}, {180, 240}}, {30000, {180, 128}, {180, 240}},
  {35000, {180, 128}, {180, 256}}, {40000, {196, 160}, {196, 256}}, {45000, {196, 160}, {196, 272}}};
constexpr Bands kComplexSingle[] = {
  {3000, {48, 56}, {48, 48}},     {4000, {48, 56}, {64, 48}},     {6000, {64, 56}, {64, 64}},
  {7000, {64, 64}, {64, 80}},     {9000, {80, 64}, {80, 96}},     {10000, {96, 64}, {96, 96}},
  {15000, {128, 80}, {128, 160}}, {20000, {144, 96}, {160, 176}}, {25000, {160, 96}, {180, 176}},
  {30000, {176, 112}, {180, 224}}, {35000, {176, 128}, {180, 224}}, {40000, {196, 128}, {196, 224}},
  {45000, {196, 160}, {196, 224}}};
constexpr Bands kComplexDouble[] = {
  {3000, {40, 40}, {48, 48}},     {5000, {48, 40}, {64, 64}},     {6000, {48, 40}, {64, 80}},
  {7000, {64, 40}, {64, 80}},     {8000, {64, 48}, {80, 96}},     {9000, {64, 48}, {80, 112}},
  {10000, {80, 64}, {96, 112}},   {15000, {128, 72}, {128, 144}}, {20000, {144, 80}, {160, 144}},
  {25000, {144, 96}, {180, 160}}, {30000, {180, 96}, {180, 176}}, {35000, {180, 112}, {180, 192}},
  {45000, {180, 112}, {196, 192}}};
// clang-format on

template <int kCount>
int BandIn(const Bands (&table)[kCount], bool wantsVectors, int n, int threads) {
  const Bands* const last = table + kCount - 1;
  const Bands& bands =
      *std::find_if(table, last, [=](const Bands& entry) { return n <= entry.order; });
  return (wantsVectors ? bands.forVectors : bands.forValues)[threads > 48];
}

}  // namespace

template <class T>
int Sytrd2StageBand(bool wantsVectors, int n, int threads) {
  if (n == 1) return 0;
  if constexpr (std::is_same_v<T, float>) return BandIn(kSingle, wantsVectors, n, threads);
  if constexpr (std::is_same_v<T, double>) return BandIn(kDouble, wantsVectors, n, threads);
  if constexpr (std::is_same_v<T, std::complex<float>>)
    return BandIn(kComplexSingle, wantsVectors, n, threads);
  if constexpr (std::is_same_v<T, std::complex<double>>)
    return BandIn(kComplexDouble, wantsVectors, n, threads);
}

TwoStagePlan PlanTwoStages(int band, int n, int threads) {
  // Each task takes so many steps of the way down the band, and all threads should find one.
  constexpr int kMostSweeps = 8, kReflectors = 48;
  const int width = std::max(band, kBandUnit);
  return {threads, width, std::clamp(n / (4 * width * threads), 1, kMostSweeps), kReflectors};
}

#define QLAPACK_DEFINE(letter, T) template int Sytrd2StageBand<T>(bool, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
