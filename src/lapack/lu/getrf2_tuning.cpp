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

/// The largest team that pays: members wait for each other in every column.
constexpr int LargestTeam(std::int64_t bytes) {
  constexpr struct {
    int members;
    std::int64_t bytes;
  } kSteps[] = {{48, 200'000'000}, {32, 100'000'000}, {24, 75'000'000}, {16, 50'000'000},
                {12, 4'000'000},   {8, 2'000'000},    {4, 1'200'000}};
  for (const auto& step : kSteps) {
    if (bytes >= step.bytes) return step.members;
  }
  return 1;
}

using LeafWidths = std::array<int, kThreads.size()>;

/// Leaf widths measured on machines with more cores, for the panels of one entry.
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
constexpr LeafWidths LeafWidthsFor(int columns, int rows) {
  for (const Measured& measured : kMeasured<T>) {
    if (measured.columns == columns && measured.rows == rows) return measured.leafWidths;
  }
  LeafWidths widths = {};
  for (std::size_t t = 0; t < widths.size(); ++t) {
    widths[t] = std::min(kThreads[t] == 1 ? 8 : 16, columns);
  }
  return widths;
}

/// Leaf width and team size for each combination of thresholds.
using Table =
    std::array<std::array<std::array<NbNthrPair, kThreads.size()>, kRows.size()>, kColumns.size()>;

template <class T>
constexpr Table MakeTable() {
  Table table = {};
  for (std::size_t n = 0; n < kColumns.size(); ++n) {
    for (std::size_t m = 0; m < kRows.size(); ++m) {
      const LeafWidths leafWidths = LeafWidthsFor<T>(kColumns[n], kRows[m]);
      const int largestTeam = LargestTeam(std::int64_t{kColumns[n]} * kRows[m] * sizeof(T));
      for (std::size_t t = 0; t < kThreads.size(); ++t) {
        table[n][m][t] = MakeNbNthr(leafWidths[t], std::min(largestTeam, kThreads[t]));
      }
    }
  }
  return table;
}

template <class T>
constexpr Table kTable = MakeTable<T>();

}  // namespace

template <class T>
int Getrf2Tune(int rows, int columns, int threads, int kind) {
  const NbNthrPair best =
      GetOptimalNbNthr(kTable<T>[0][0].data(), kRows.size(), kColumns.size(), kThreads.size(),
                       kRows.data(), kColumns.data(), kThreads.data(), rows, columns, threads);
  switch (kind) {
    case kGetrf2TeamSize:
      return std::min(threads, ThreadCount(best));
    case kGetrf2LeafWidth:
      return BlockSize(best);
    default:
      return -1;
  }
}

#define QLAPACK_DEFINE(letter, T) template int Getrf2Tune<T>(int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
