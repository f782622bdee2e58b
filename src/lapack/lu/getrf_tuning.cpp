#include "lapack/lu/getrf_tuning.h"

#include <algorithm>
#include <array>

#include "frame/element.h"
#include "frame/tuning.h"
#include "lapack/lu/small_lu.h"

namespace qlapack {
namespace {

// ---- block sizes and thread counts ------------------------------------------------------------

constexpr std::array kThreads = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

/// What measured best at one size, on machines with 24 to 96 AArch64 cores: the most threads that
/// pay, and the block sizes by thread count. (For 256 and 10000 rows it was measured with up to 8
/// threads on x86-64 cores, and is an estimate for more.)
struct Measured {
  int size;
  int mostThreads;
  std::array<int, kThreads.size()> blockSizes;
};

// clang-format off
template <class T>
constexpr std::array kMeasured = PerPrecision<T>(
    std::array{
        Measured{  256, 12, {128,  64,  48,  32,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{ 1000, 48, {128, 128,  64,  32,  32,  24,  32,  32,  32,  32,  32,  32}},
        Measured{ 5000, 96, {128, 128, 128, 128, 128,  80,  80,  80,  64,  64,  48,  48}},
        Measured{60000, 96, {128, 152, 152, 152, 152, 152, 200, 200, 200, 200, 200, 200}}},
    std::array{
        Measured{  256, 12, {128,  64,  32,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{ 1000, 48, {128, 128,  64,  32,  24,  24,  16,  16,  32,  32,  32,  32}},
        Measured{ 5000, 96, {128, 128, 160, 144,  96,  80,  64,  64,  56,  56,  56,  56}},
        Measured{10000, 96, {128, 128, 160, 192, 100,  91,  76,  76,  69,  66,  66,  66}},
        Measured{40000, 96, {128, 128, 160, 192, 128, 160, 152, 152, 152, 128, 128, 128}}},
    std::array{
        Measured{  128,  4, {128,  32,  12,  12,  12,  12,  12,  12,  12,  12,  12,  12}},
        Measured{  256, 12, {128,  64,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{ 1000, 48, {128, 128,  64,  32,  24,  16,  24,  24,  20,  20,  20,  20}},
        Measured{ 5000, 96, {128,  96,  96,  96,  96,  80,  80,  48,  48,  32,  32,  48}},
        Measured{50000, 32, {128,  96, 152, 152, 152, 152, 168, 128, 128, 128, 128, 128}}},
    std::array{
        Measured{  128, 12, {128,  48,  24,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Measured{  256, 12, {128,  32,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16}},
        Measured{ 1000, 48, {128, 128,  64,  32,  24,  16,  20,  20,  20,  20,  20,  20}},
        Measured{ 5000, 96, {128,  96,  96,  96,  80,  80,  32,  32,  32,  32,  32,  32}},
        Measured{35000, 96, {128,  96,  96,  96,  80,  80, 168, 128,  96, 128, 120, 120}}});
// clang-format on

/// Between two measured sizes, settings change in proportion.
template <class T, class SettingOf>
int SettingOfSize(int m, SettingOf settingOf) {
  const int size = std::clamp(m, kMeasured<T>.front().size, kMeasured<T>.back().size);
  return SettingBetween(kMeasured<T>, size, settingOf);
}

// ---- teams ------------------------------------------------------------------------------------

constexpr std::array kTeamThreads = {20, 24, 48, 96};

/// The team that suits matrices of up to so many rows, by thread count, as measured on machines
/// with 24 to 96 AArch64 cores.
using TeamRow = UpTo<std::array<int, kTeamThreads.size()>>;

template <class T>
constexpr std::array kPanelTeams = PerPrecision<T>(
    std::array{TeamRow{900, {1, 1, 1, 1}}, TeamRow{1000, {1, 4, 4, 4}}, TeamRow{2000, {1, 2, 4, 4}},
               TeamRow{3000, {1, 4, 4, 4}}, TeamRow{10000, {1, 2, 4, 4}},
               TeamRow{15000, {1, 1, 4, 4}}, TeamRow{40000, {1, 1, 2, 4}},
               TeamRow{50000, {1, 1, 2, 2}}},
    std::array{TeamRow{864, {1, 1, 1, 1}}, TeamRow{1000, {1, 4, 4, 4}}, TeamRow{3000, {1, 2, 4, 8}},
               TeamRow{5000, {1, 1, 4, 8}}, TeamRow{7000, {1, 1, 4, 4}},
               TeamRow{12000, {1, 1, 2, 4}}, TeamRow{25000, {1, 1, 2, 2}},
               TeamRow{30000, {1, 1, 1, 2}}},
    std::array{TeamRow{800, {1, 1, 1, 1}}, TeamRow{1000, {1, 4, 4, 4}}, TeamRow{2000, {1, 2, 4, 8}},
               TeamRow{3000, {1, 1, 4, 4}}, TeamRow{5000, {1, 2, 4, 4}},
               TeamRow{9000, {1, 1, 4, 4}}, TeamRow{20000, {1, 1, 2, 4}},
               TeamRow{25000, {1, 1, 1, 4}}, TeamRow{35000, {1, 1, 1, 2}}},
    std::array{TeamRow{400, {1, 1, 1, 1}}, TeamRow{500, {1, 2, 2, 2}}, TeamRow{2000, {1, 2, 4, 4}},
               TeamRow{3000, {1, 1, 4, 4}}, TeamRow{10000, {1, 1, 2, 4}},
               TeamRow{15000, {1, 1, 1, 4}}, TeamRow{20000, {1, 1, 1, 2}}});

template <class T>
constexpr std::array kUpdateTeams = PerPrecision<T>(
    std::array{TeamRow{128, {1, 1, 1, 1}}, TeamRow{256, {1, 2, 2, 2}}, TeamRow{4000, {1, 4, 4, 4}},
               TeamRow{6000, {1, 4, 2, 4}}, TeamRow{7000, {1, 4, 2, 2}},
               TeamRow{8000, {1, 4, 2, 4}}, TeamRow{15000, {1, 4, 4, 4}},
               TeamRow{25000, {1, 2, 4, 4}}, TeamRow{30000, {1, 2, 2, 4}},
               TeamRow{35000, {1, 1, 2, 4}}, TeamRow{45000, {1, 2, 2, 4}}},
    std::array{TeamRow{200, {1, 1, 1, 1}}, TeamRow{1000, {1, 4, 4, 4}}, TeamRow{2000, {1, 4, 4, 8}},
               TeamRow{3000, {1, 4, 2, 8}}, TeamRow{4000, {1, 4, 2, 4}},
               TeamRow{9000, {1, 8, 4, 4}}, TeamRow{12000, {1, 2, 4, 4}},
               TeamRow{15000, {1, 8, 2, 4}}, TeamRow{20000, {1, 2, 2, 4}},
               TeamRow{25000, {1, 4, 2, 4}}, TeamRow{30000, {1, 1, 2, 4}}},
    std::array{
        TeamRow{128, {1, 1, 1, 1}}, TeamRow{256, {1, 2, 2, 2}}, TeamRow{2000, {1, 4, 4, 4}},
        TeamRow{3000, {1, 8, 4, 4}}, TeamRow{5000, {1, 4, 4, 4}}, TeamRow{6000, {1, 8, 4, 4}},
        TeamRow{7000, {1, 8, 2, 4}}, TeamRow{8000, {1, 4, 2, 4}}, TeamRow{9000, {1, 8, 2, 4}},
        TeamRow{10000, {1, 4, 4, 4}}, TeamRow{15000, {1, 8, 2, 4}}, TeamRow{20000, {1, 4, 2, 4}},
        TeamRow{25000, {1, 4, 4, 4}}, TeamRow{30000, {1, 4, 2, 4}}, TeamRow{35000, {1, 2, 2, 2}},
        TeamRow{40000, {1, 1, 1, 2}}},
    std::array{TeamRow{100, {1, 1, 1, 1}}, TeamRow{3000, {1, 4, 4, 4}}, TeamRow{8000, {1, 2, 4, 4}},
               TeamRow{15000, {1, 8, 2, 4}}, TeamRow{30000, {1, 2, 2, 4}}});

/// Teams pay for square matrices only.
template <class Rows>
int TeamSize(const Rows& rows, int m, int n, int threads) {
  return m == n ? SettingFor(rows, m)[ThresholdIndex(kTeamThreads, threads)] : 1;
}

/// The largest team that pays for a matrix of so many bytes: members wait for each other in every
/// column. Measured with up to 8 threads on x86-64 cores; larger teams are an estimate.
constexpr UpTo<int> kLargestTeams[] = {{1'200'000, 1},    {2'000'000, 4},   {4'000'000, 8},
                                       {50'000'000, 12},  {75'000'000, 16}, {100'000'000, 24},
                                       {200'000'000, 32}, {kAnySize, 48}};

// ---- packed panels ----------------------------------------------------------------------------

/// Packing each panel once pays for square matrices above this size, on the same machines. (For
/// complex<float> and few threads it was measured with 8 on x86-64 cores.)
template <class T>
int LargestUnpacked(int threads) {
  return threads <= 24 ? PerPrecision<T>(1999, 1999, 1999, 0) : PerPrecision<T>(9999, 4999, 0, 0);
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

/// The policy that asks for all threads doesn't ask whether they pay: they share a matrix of more
/// columns than these, and any tall one in a team of at least so many.
constexpr int kMostColumnsOfOne = 200;
constexpr int kLeastTeamOfAll = 4;

}  // namespace

template <class T>
int TeamForTall(int rows, int columns, int threads) {
  return std::min(threads, SettingFor(kLargestTeams, std::int64_t{rows} * columns * sizeof(T)));
}

template <class T>
GetrfPlan PlanByBlocks(int m, int n, int threads) {
  const std::size_t t = ThresholdIndex(kThreads, threads);
  const int most = SettingOfSize<T>(
      m, [=](const Measured& best) { return std::min(best.mostThreads, kThreads[t]); });
  const int blockSize =
      SettingOfSize<T>(m, [=](const Measured& best) { return best.blockSizes[t]; });
  return {.way = LuWay::ByBlocks,
          .teams = {.threads = std::min(threads, most),
                    .panelTeam = std::min(m, TeamSize(kPanelTeams<T>, m, n, threads)),
                    .updateTeam = std::min(m, TeamSize(kUpdateTeams<T>, m, n, threads))},
          .blockSize = blockSize / 4 * 4,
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
    const int team = TeamForTall<T>(m, n, threads);
    const int members = usesAll ? std::max(team, std::min(threads, kLeastTeamOfAll)) : team;
    if (members > 1) return {LuWay::InHalves, {members, members}};
  } else if (IsWide(m, n)) {
    return {LuWay::SquareFirst, {threads}};
  } else if (!isForOne || n > kMostColumnsOfOne) {
    const GetrfPlan plan = PlanByBlocks<T>(m, n, threads);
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
