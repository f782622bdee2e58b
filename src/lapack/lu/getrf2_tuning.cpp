#include "lapack/lu/getrf2_tuning.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

constexpr std::array kRows = {400,  600,  700,   800,   1000,  2000,  3000,
                              5000, 8000, 10000, 20000, 30000, 40000, 50000};
constexpr std::array kColumns = {8, 16, 24, 32, 48, 64, 96, 128, 160, 192, 224, 256};
constexpr std::array kThreads = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

/// The largest team that pays for a panel of so many bytes: members wait for each other in every
/// column. Measured with up to 8 threads on x86-64 cores; larger teams are an estimate.
constexpr UpTo<int> kLargestTeams[] = {{1'200'000, 1},    {2'000'000, 4},   {4'000'000, 8},
                                       {50'000'000, 12},  {75'000'000, 16}, {100'000'000, 24},
                                       {200'000'000, 32}, {kAnySize, 48}};

using LeafWidths = std::array<int, kThreads.size()>;

/// Leaf widths as measured on machines with 24 to 96 AArch64 cores, for the panels of one entry.
struct Measured {
  int columns;
  int rows;
  LeafWidths leafWidths;
};
template <class T>
constexpr std::array kMeasured = PerPrecision<T>(
    std::array{Measured{32, 10000, {4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4}},
               Measured{256, 50000, {4, 4, 4, 4, 4, 8, 8, 8, 8, 8, 8, 8}}},
    std::array{Measured{32, 10000, {2, 2, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4}},
               Measured{256, 50000, {4, 4, 2, 4, 4, 4, 8, 16, 16, 16, 16, 16}}},
    std::array{Measured{128, 2000, {4, 4, 4, 8, 8, 8, 8, 8, 8, 8, 8, 8}},
               Measured{256, 50000, {4, 4, 4, 4, 4, 4, 8, 8, 8, 8, 8, 8}}},
    std::array{Measured{128, 2000, {16, 16, 16, 16, 32, 32, 32, 32, 32, 32, 32, 32}},
               Measured{256, 50000, {8, 4, 2, 4, 4, 4, 8, 16, 16, 16, 16, 16}}});

template <class T>
int LeafWidth(int rows, int columns, int threads) {
  for (const Measured& best : kMeasured<T>) {
    if (best.columns == columns && best.rows == rows) {
      return best.leafWidths[ThresholdIndex(kThreads, threads)];
    }
  }
  return std::min(threads <= 1 ? 8 : 16, columns);
}

}  // namespace

template <class T>
int Getrf2Tune(int rows, int columns, int threads, int kind) {
  const int largestRows = ThresholdFor(kRows, rows);
  const int largestColumns = ThresholdFor(kColumns, columns);
  switch (kind) {
    case kGetrf2TeamSize:
      return std::min(threads, SettingFor(kLargestTeams,
                                          std::int64_t{largestRows} * largestColumns * sizeof(T)));
    case kGetrf2LeafWidth:
      return LeafWidth<T>(largestRows, largestColumns, threads);
    default:
      return -1;
  }
}

#define QLAPACK_DEFINE(letter, T) template int Getrf2Tune<T>(int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
