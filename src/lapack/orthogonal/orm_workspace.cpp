#include "lapack/orthogonal/orm_workspace.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

// As measured on machines with 24 to 96 AArch64 cores.

constexpr int kThreads[] = {1, 2, 4, 8, 12, 16, 24, 32, 40, 48, 64, 96};

/// The threads that pay for so many lines of C.
template <class T>
constexpr std::array kMostThreads =
    PerPrecision<T>(std::array{UpTo{15, 1}, UpTo{63, 2}, UpTo{255, 4}, UpTo{511, 8}, UpTo{1023, 16},
                               UpTo{4095, 64}, UpTo{kAnySize, kEveryThread}},
                    std::array{UpTo{15, 1}, UpTo{31, 2}, UpTo{127, 4}, UpTo{255, 8}, UpTo{511, 16},
                               UpTo{1023, 32}, UpTo{2047, 64}, UpTo{kAnySize, kEveryThread}},
                    std::array{UpTo{15, 1}, UpTo{31, 2}, UpTo{127, 4}, UpTo{255, 8}, UpTo{511, 16},
                               UpTo{1023, 32}, UpTo{2047, 64}, UpTo{kAnySize, kEveryThread}},
                    std::array{UpTo{7, 1}, UpTo{15, 2}, UpTo{63, 4}, UpTo{255, 8}, UpTo{511, 16},
                               UpTo{1023, 64}, UpTo{kAnySize, kEveryThread}});

/// Up to how many lines of C panels of 8, 16, ... reflectors suit, by thread count. More lines want
/// panels of the last width.
constexpr int kWidths[] = {8, 16, 32, 64, 128, 256};
struct NbRow {
  int threads;
  int mostLines[std::size(kWidths) - 1];
};

// clang-format off
constexpr NbRow kSingle[] = {
  {1, {63, 255, 1023, 4095, 8191}},
  {2, {31, 255, 1023, 4095, 8191}},
  {4, {63, 255, 1023, 4095, 16383}},
  {8, {0, 127, 1023, 4095, 16383}},
  {12, {0, 63, 1023, 4095, 16383}},
  {16, {7, 31, 1023, 4095, 16383}},
  {24, {1, 3, 1023, 4095, 16383}},
  {32, {0, 3, 1023, 4095, 16383}},
  {40, {1, 7, 1023, 8191, 16383}},
  {48, {0, 0, 127, 8191, 16383}},
  {64, {0, 31, 31, 8191, 32767}},
  {96, {3, 31, 31, 8191, 32767}},
};
constexpr NbRow kDouble[] = {
  {1, {127, 511, 2047, 4095, 16383}},
  {2, {63, 511, 2047, 4095, 16383}},
  {4, {63, 511, 1023, 8191, kAnySize}},
  {8, {1, 511, 1023, 4095, kAnySize}},
  {12, {7, 127, 2047, 8191, kAnySize}},
  {16, {3, 3, 2047, 4095, kAnySize}},
  {24, {0, 0, 2047, 8191, kAnySize}},
  {32, {0, 0, 2047, 8191, kAnySize}},
  {40, {15, 31, 2047, 8191, kAnySize}},
  {48, {0, 0, 2047, 8191, kAnySize}},
  {64, {0, 0, 4095, 8191, kAnySize}},
  {96, {7, 31, 127, 8191, kAnySize}},
};
constexpr NbRow kComplexSingle[] = {
  {1, {63, 255, 1023, 4095, kAnySize}},
  {2, {63, 511, 1023, 4095, kAnySize}},
  {4, {63, 511, 1023, 4095, kAnySize}},
  {8, {15, 511, 1023, 4095, kAnySize}},
  {12, {15, 511, 2047, 4095, kAnySize}},
  {16, {15, 511, 2047, 4095, kAnySize}},
  {24, {0, 0, 2047, 4095, kAnySize}},
  {32, {0, 31, 4095, 8191, kAnySize}},
  {40, {0, 0, 4095, 8191, kAnySize}},
  {48, {0, 0, 4095, 8191, kAnySize}},
  {64, {0, 31, 4095, 8191, kAnySize}},
  {96, {0, 31, 4095, 8191, kAnySize}},
};
constexpr NbRow kComplexDouble[] = {
  {1, {127, 511, 1023, 4095, kAnySize}},
  {2, {127, 511, 1023, 4095, kAnySize}},
  {4, {127, 511, 1023, 4095, kAnySize}},
  {8, {127, 511, 1023, 4095, 16383}},
  {12, {15, 511, 1023, 4095, kAnySize}},
  {16, {15, 511, 1023, 8191, kAnySize}},
  {24, {0, 511, 2047, 8191, kAnySize}},
  {32, {15, 1023, 2047, 8191, kAnySize}},
  {40, {15, 2047, 2047, 8191, kAnySize}},
  {48, {15, 2047, 2047, 8191, 16383}},
  {64, {0, 31, 4095, 8191, 16383}},
  {96, {0, 127, 4095, 16383, kAnySize}},
};
// clang-format on

/// The row whose thread count is nearest; of two, the later one.
const NbRow& Nearest(const NbRow* rows, int threads) {
  const NbRow* nearest = rows;
  for (const NbRow* row = rows; row != rows + std::size(kThreads); ++row) {
    if (std::abs(row->threads - threads) <= std::abs(nearest->threads - threads)) nearest = row;
  }
  return *nearest;
}

template <class T>
int OrmThreads(int lines, ThreadBudget budget) {
  const int most =
      budget.policy == ThreadPolicyTuned ? SettingFor(kMostThreads<T>, lines) : kEveryThread;
  const int threads = std::clamp(budget.threads, 1, most);
  if (most == kEveryThread) return threads;
  return *std::prev(std::upper_bound(std::begin(kThreads), std::end(kThreads), threads));
}

template <class T>
int OrmBlockSize(int lines, int threads) {
  const NbRow* const rows = PerPrecision<T>(std::begin(kSingle), std::begin(kDouble),
                                            std::begin(kComplexSingle), std::begin(kComplexDouble));
  return kWidths[ThresholdIndex(Nearest(rows, threads).mostLines, std::size(kWidths), lines)];
}

}  // namespace

template <class T>
std::int64_t OrmWorkspace(int lines, int reflectors, ThreadBudget budget) {
  if (reflectors == 0 || lines == 0) return std::max(1, lines);
  const int threads = OrmThreads<T>(lines, budget);
  const int fewLines = PerPrecision<T>(31, 31, 15, threads == 1 ? 31 : 15);
  if (budget.policy == ThreadPolicyTuned && lines <= fewLines) {
    return std::int64_t{32} * lines + 64 * 65;
  }
  constexpr std::int64_t kFactorT = 256 * 256;
  constexpr std::int64_t kMost = 0x7fffff80;  // what LWORK can say, and a float, too
  const std::int64_t blockSize = OrmBlockSize<T>(lines, threads);
  return std::min((reflectors + blockSize - 1) / blockSize * kFactorT + blockSize * lines, kMost);
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t OrmWorkspace<T>(int, int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
