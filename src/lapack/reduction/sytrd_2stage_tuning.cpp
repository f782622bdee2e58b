/*
 * Chooses the settings of the two-stage reduction from the order, the threads and whether vectors
 * are wanted. Sytrd2StageBand looks up the band's width in a table for the precision.
 * PlanTwoStages takes a width as given and adds the thread count and the grain of the work, so a
 * width that has fixed a caller's workspace stays as it is.
 */
#include "lapack/reduction/sytrd_2stage_tuning.h"

#include <algorithm>
#include <array>
#include <span>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

/// The width for up to 48 threads, and for more, as measured on machines with 24 to 96 AArch64
/// cores. At least 32: callers who go by ILAENV2STAGE give TAU no more than n - 32 elements.
struct Bands {
  std::array<int, 2> forValues;
  std::array<int, 2> forVectors;
};

// clang-format off
constexpr UpTo<Bands> kSingle[] = {
  {2000, {{64, 80}, {48, 64}}}, {3000, {{64, 80}, {64, 64}}}, {4000, {{64, 80}, {80, 64}}},
  {5000, {{80, 80}, {96, 64}}}, {6000, {{80, 80}, {112, 64}}}, {7000, {{96, 80}, {128, 72}}},
  {8000, {{112, 80}, {128, 80}}}, {10000, {{112, 80}, {128, 96}}},
  {15000, {{160, 112}, {144, 128}}}, {20000, {{176, 112}, {160, 168}}},
  {25000, {{196, 128}, {160, 192}}}, {30000, {{196, 144}, {160, 200}}},
  {35000, {{224, 160}, {160, 256}}}, {40000, {{224, 224}, {168, 256}}},
  {kAnySize, {{224, 224}, {168, 272}}}};
// The rows of each table rise in n and end with kAnySize, so that no order is left without a
// setting.
constexpr UpTo<Bands> kDouble[] = {
  {500, {{32, 32}, {32, 32}}}, {1000, {{32, 48}, {48, 48}}}, {3000, {{48, 48}, {48, 48}}},
  {4000, {{64, 48}, {64, 48}}}, {6000, {{64, 64}, {64, 64}}}, {7000, {{80, 64}, {64, 80}}},
  {9000, {{80, 64}, {80, 96}}}, {10000, {{96, 80}, {96, 96}}}, {15000, {{128, 96}, {128, 128}}},
  {20000, {{160, 96}, {160, 224}}}, {25000, {{160, 96}, {180, 240}}},
  {30000, {{180, 128}, {180, 240}}}, {35000, {{180, 128}, {180, 256}}},
  {40000, {{196, 160}, {196, 256}}}, {kAnySize, {{196, 160}, {196, 272}}}};
constexpr UpTo<Bands> kComplexSingle[] = {
  {3000, {{48, 56}, {48, 48}}}, {4000, {{48, 56}, {64, 48}}}, {6000, {{64, 56}, {64, 64}}},
  {7000, {{64, 64}, {64, 80}}}, {9000, {{80, 64}, {80, 96}}}, {10000, {{96, 64}, {96, 96}}},
  {15000, {{128, 80}, {128, 160}}}, {20000, {{144, 96}, {160, 176}}},
  {25000, {{160, 96}, {180, 176}}}, {30000, {{176, 112}, {180, 224}}},
  {35000, {{176, 128}, {180, 224}}}, {40000, {{196, 128}, {196, 224}}},
  {kAnySize, {{196, 160}, {196, 224}}}};
constexpr UpTo<Bands> kComplexDouble[] = {
  {3000, {{40, 40}, {48, 48}}}, {5000, {{48, 40}, {64, 64}}}, {6000, {{48, 40}, {64, 80}}},
  {7000, {{64, 40}, {64, 80}}}, {8000, {{64, 48}, {80, 96}}}, {9000, {{64, 48}, {80, 112}}},
  {10000, {{80, 64}, {96, 112}}}, {15000, {{128, 72}, {128, 144}}},
  {20000, {{144, 80}, {160, 144}}}, {25000, {{144, 96}, {180, 160}}},
  {30000, {{180, 96}, {180, 176}}}, {35000, {{180, 112}, {180, 192}}},
  {kAnySize, {{180, 112}, {196, 192}}}};
// clang-format on

}  // namespace

template <class T>
int Sytrd2StageBand(bool wantsVectors, int n, int threads) {
  // Order 1 has nothing beside the diagonal. PlanTwoStages therefore has to cope with a width of
  // 0.
  if (n == 1) return 0;
  // As spans the tables share one type, though the real ones have 15 rows and the complex ones 13.
  const std::span<const UpTo<Bands>> settings = PerPrecision<T>(
      std::span(kSingle), std::span(kDouble), std::span(kComplexSingle), std::span(kComplexDouble));
  const Bands& bands = SettingFor(settings, n);
  // The comparison serves as index: for order 9500 without vectors, kDouble gives 96 with 48
  // threads and 80 with 49.
  return (wantsVectors ? bands.forVectors : bands.forValues)[threads > 48];
}

TwoStagePlan PlanTwoStages(bool wantsVectors, int band, int n, ThreadBudget budget) {
  const int aboutAsFastAlone = wantsVectors ? 250 : 400;
  constexpr int kColumnsPerThread = 100;  // with fewer it waits longer than it saves
  const int several = std::max(n / kColumnsPerThread, kMeasuredThreads);
  const int tuned = n <= aboutAsFastAlone ? 1 : std::min(budget.threads, several);
  // Up to order band + 1 the whole matrix lies within the band, as 33 rows do with a width of 32,
  // so the first stage has nothing to share out.
  const int threads = n <= band + 1 ? 1 : TunedThreadRule(budget, tuned);
  // Half of the parts are worked on at a time, and fewer towards the end.
  constexpr int kMostSteps = 4, kReflectors = 48;
  // A sweep has about n / band steps. For n = 20000, a band of 160 and 8 threads this gives 20000
  // / 5120 = 3: some 125 steps make 42 parts, of which 21 at a time keep 8 threads busy. With 48
  // threads it gives 0, which the clamp raises to 1.
  const int steps = n / (4 * std::max(band, 1) * threads);
  return {threads, band, std::clamp(steps, 1, kMostSteps), kReflectors};
}

#define QLAPACK_DEFINE(letter, T) template int Sytrd2StageBand<T>(bool, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
