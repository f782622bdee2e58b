#include "lapack/lu/getrf_tuning.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "frame/element.h"
#include "frame/tuning.h"
#include "lapack/lu/small_lu.h"

namespace qlapack {
namespace {

// ---- block sizes and thread counts ------------------------------------------------------------

// Up to 8 threads: measured on as many x86-64 cores. More: by simulation of up to 96 such cores,
// for orders up to 10000. There threads mostly wait for panels: so blocks are narrow, and beyond
// some number threads are no gain. Cores of a third of the speed want the same. The largest orders
// were measured on machines with 24 to 96 AArch64 cores.

constexpr std::array kThreads = {1, 2, 4, 8, 16, 32, 64};

/// The block sizes that are the fastest at one size, by thread count.
struct Measured {
  int size;
  std::array<int, kThreads.size()> blockSizes;
};

// clang-format off
template <class T>
constexpr std::array kMeasured = PerPrecision<T>(
    std::array{
        Measured{  256, {128,  64,  48,  32,  16,  16,  16}},
        Measured{ 1000, {128, 128,  64,  32,  20,  16,  16}},
        Measured{ 5000, {128, 128, 128, 128,  64,  48,  32}},
        Measured{60000, {128, 152, 152, 152, 152, 200, 200}}},
    std::array{
        Measured{  256, {128,  64,  32,  16,  16,  16,  16}},
        Measured{ 1000, {128, 128,  64,  32,  20,  16,  16}},
        Measured{ 5000, {128, 128, 160, 144,  64,  48,  32}},
        Measured{10000, {128, 128, 160, 192,  88,  64,  48}},
        Measured{40000, {128, 128, 160, 192, 160, 152, 128}}},
    std::array{
        Measured{  128, {128,  32,  12,  12,  12,  12,  12}},
        Measured{  256, {128,  64,  24,  16,  16,  16,  16}},
        Measured{ 1000, {128, 128,  64,  32,  20,  16,  16}},
        Measured{ 5000, {128,  96,  96,  96,  64,  48,  32}},
        Measured{50000, {128,  96, 152, 152, 152, 128, 128}}},
    std::array{
        Measured{  128, {128,  48,  24,   8,   8,   8,   8}},
        Measured{  256, {128,  32,  24,  16,  16,  16,  16}},
        Measured{ 1000, {128, 128,  64,  32,  20,  16,  16}},
        Measured{ 5000, {128,  96,  96,  96,  48,  32,  32}},
        Measured{35000, {128,  96,  96,  96,  80, 128, 128}}});
// clang-format on

/// Between two measured sizes, block sizes change in proportion.
template <class T>
int BlockSize(int m, int threads) {
  const int size = std::clamp(m, kMeasured<T>.front().size, kMeasured<T>.back().size);
  const std::size_t t = ThresholdIndex(kThreads, threads);
  return SettingBetween(kMeasured<T>, size,
                        [=](const Measured& best) { return best.blockSizes[t]; }) /
         4 * 4;
}

/// So many threads pay: 16 for 500 rows, 22 for 1000, 49 for 5000. More take up to twice as long.
int MostThreads(int m) { return std::lround(0.7 * std::sqrt(m)); }

/// The members of a team wait for each other in every column. That is worth it for panels of large
/// matrices alone, and only where many threads would wait for these otherwise.
int PanelTeam(int m, int threads) { return m > 7000 && threads > 48 ? 4 : 1; }

/// The largest team that pays for a matrix of so many bytes: members wait for each other in every
/// column. Measured with up to 8 threads on x86-64 cores; larger teams are an estimate.
constexpr UpTo<int> kLargestTeams[] = {{1'200'000, 1},    {2'000'000, 4},   {4'000'000, 8},
                                       {50'000'000, 12},  {75'000'000, 16}, {100'000'000, 24},
                                       {200'000'000, 32}, {kAnySize, 48}};

// ---- packed panels ----------------------------------------------------------------------------

/// Packing each panel once pays for square matrices above this size. Many threads would wait longer
/// for the panel.
template <class T>
int LargestUnpacked(int threads) {
  return threads <= kMeasuredThreads ? PerPrecision<T>(1999, 1999, 1999, 0) : 9999;
}

// ---- ways -------------------------------------------------------------------------------------

/// With so many columns behind the square part, most of the work is theirs.
constexpr bool IsWide(std::int64_t m, std::int64_t n) { return n / 2 > m; }

/// The way that suits a single thread.
template <class T>
LuWay WayOfOne(std::int64_t m, std::int64_t n) {
  constexpr int kFew = kIsComplex<T> ? 2 : 4;
  constexpr std::int64_t kCacheOfThread = 3'000'000;
  const std::int64_t order = std::max(m, n);
  if (order <= kFew) return LuWay::Loops;
  if (order <= kSmallOrder<T>) return LuWay::InRegisters;
  // Columns behind the square part need a few operations each. Single numbers fill vectors better
  // in rows, unless these have many columns to go through.
  if (IsWide(m, n) && (sizeof(T) > 4 || m > kSmallOrder<T>)) return LuWay::SquareFirst;
  const bool isInCache = m * n * sizeof(T) <= kCacheOfThread;
  return isInCache && m < 2 * n ? LuWay::InCache : LuWay::InHalves;
}

/// Whether other threads would gain little or nothing, as with eight on x86-64 cores. In a team
/// they wait for each other in every column, which takes long beside other programs: so that has to
/// save about a millisecond.
template <class T>
bool IsForOne(std::int64_t m, std::int64_t n) {
  constexpr std::int64_t kOrder = PerPrecision<T>(380, 390, 260, 200);
  constexpr double kTall = PerPrecision<T>(24e7, 12e7, 8e7, 5e7);
  constexpr std::int64_t kBytesOfWide = 200'000;
  if (IsTall(m, n)) return 1.0 * m * n * (n + 50) <= kTall;
  return IsWide(m, n) ? m * n * sizeof(T) <= kBytesOfWide : m * n <= kOrder * kOrder;
}

/// The policy that asks for all threads doesn't ask whether they pay: they share any tall matrix,
/// and others of more columns than these.
constexpr int kMostColumnsOfOne = 200;

}  // namespace

template <class T>
int TeamForTall(int rows, int columns, int threads) {
  return std::min(threads, SettingFor(kLargestTeams, std::int64_t{rows} * columns * sizeof(T)));
}

template <class T>
GetrfPlan PlanByBlocks(int m, int n, int threads) {
  return {.way = LuWay::ByBlocks,
          .teams = {.threads = threads, .panelTeam = PanelTeam(m, threads)},
          .blockSize = BlockSize<T>(m, threads),
          .packsPanels = m == n && m > LargestUnpacked<T>(threads)};
}

template <class T>
GetrfPlan PlanGetrf(int m, int n, ThreadBudget budget) {
  const int threads = budget.threads;
  const bool usesAll = budget.policy == ThreadPolicyAll;
  GetrfPlan alone = {WayOfOne<T>(m, n)};
  if (threads <= 1 || (alone.way <= LuWay::InRegisters && !usesAll)) return alone;
  const bool isForOne = IsForOne<T>(m, n);
  if (isForOne && !usesAll) return alone;

  if (IsTall(m, n)) {
    const int members = TunedThreadRule(budget, TeamForTall<T>(m, n, threads));
    if (members > 1) return {LuWay::InHalves, {members, members}};
  } else if (IsWide(m, n)) {
    return {LuWay::SquareFirst, {threads}};
  } else if (!isForOne || n > kMostColumnsOfOne) {
    const int working = TunedThreadRule(budget, std::min(threads, MostThreads(m)));
    const GetrfPlan plan = PlanByBlocks<T>(m, n, working);
    if (plan.teams.threads > 1 && n > plan.blockSize) return plan;
  }
  // The region that the caller expects is there, though only its first thread has work.
  if (usesAll) alone.teams.threads = threads;
  return alone;
}

#define QLAPACK_DEFINE(letter, T)                    \
  template int TeamForTall<T>(int, int, int);        \
  template GetrfPlan PlanByBlocks<T>(int, int, int); \
  template GetrfPlan PlanGetrf<T>(int, int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
