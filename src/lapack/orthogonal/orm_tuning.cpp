/*
 * Picks a thread count and a panel width for a number of lines by looking them up in constant
 * tables, one for each precision. Both lookups walk thresholds that never fall from left to right
 * and keep the last one reached, so the largest setting that pays wins. The widths depend on the
 * thread count, so a caller must settle that first and pass it on.
 */
#include "lapack/orthogonal/orm_tuning.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdlib>
#include <iterator>

#include "frame/element.h"

namespace qlapack {
namespace {

// A threshold that no line count below INT_MAX reaches, which leaves that width out of a row.
constexpr int kNever = INT_MAX;

// Entry i belongs to entry i of each array in kLeastLines. The number of entries is also the
// number of rows that Nearest reads from an NbRow table, so all of them must change together.
constexpr int kThreads[] = {1, 2, 4, 8, 12, 16, 24, 32, 40, 48, 64, 96};

/// The lines of C from which on so many threads pay.
template <class T>
constexpr std::array kLeastLines =
    PerPrecision<T>(std::array{1, 16, 64, 256, 512, 512, 1024, 1024, 1024, 1024, 1024, 4096},
                    std::array{1, 16, 32, 128, 256, 256, 512, 512, 1024, 1024, 1024, 2048},
                    std::array{1, 16, 32, 128, 256, 256, 512, 512, 1024, 1024, 1024, 2048},
                    std::array{1, 8, 16, 64, 256, 256, 512, 512, 512, 512, 512, 1024});

/// The lines of C from which on panels of 8, 16, 32, ... reflectors pay, by thread count.
constexpr int kWidths[] = {8, 16, 32, 64, 128, 256};
struct NbRow {
  int threads;
  // Equal neighbours skip the narrower width: with {1, 1, 32, 32, 8192, 32768}, 31 lines give 16
  // reflectors and 32 lines give 64.
  int leastLines[std::size(kWidths)];
};

// clang-format off
constexpr NbRow kSingle[] = {
  {1, {1, 64, 256, 1024, 4096, 8192}},
  {2, {1, 32, 256, 1024, 4096, 8192}},
  {4, {1, 64, 256, 1024, 4096, 16384}},
  {8, {1, 1, 128, 1024, 4096, 16384}},
  {12, {1, 1, 64, 1024, 4096, 16384}},
  {16, {1, 8, 32, 1024, 4096, 16384}},
  {24, {1, 2, 4, 1024, 4096, 16384}},
  {32, {1, 1, 4, 1024, 4096, 16384}},
  {40, {1, 2, 8, 1024, 8192, 16384}},
  {48, {1, 1, 1, 128, 8192, 16384}},
  {64, {1, 1, 32, 32, 8192, 32768}},
  {96, {1, 4, 32, 32, 8192, 32768}},
};
constexpr NbRow kDouble[] = {
  {1, {1, 128, 512, 2048, 4096, 16384}},
  {2, {1, 64, 512, 2048, 4096, 16384}},
  {4, {1, 64, 512, 1024, 8192, kNever}},
  {8, {1, 2, 512, 1024, 4096, kNever}},
  {12, {1, 8, 128, 2048, 8192, kNever}},
  {16, {1, 4, 4, 2048, 4096, kNever}},
  {24, {1, 1, 1, 2048, 8192, kNever}},
  {32, {1, 1, 1, 2048, 8192, kNever}},
  {40, {1, 16, 32, 2048, 8192, kNever}},
  {48, {1, 1, 1, 2048, 8192, kNever}},
  {64, {1, 1, 1, 4096, 8192, kNever}},
  {96, {1, 8, 32, 128, 8192, kNever}},
};
constexpr NbRow kComplexSingle[] = {
  {1, {1, 64, 256, 1024, 4096, kNever}},
  {2, {1, 64, 512, 1024, 4096, kNever}},
  {4, {1, 64, 512, 1024, 4096, kNever}},
  {8, {1, 16, 512, 1024, 4096, kNever}},
  {12, {1, 16, 512, 2048, 4096, kNever}},
  {16, {1, 16, 512, 2048, 4096, kNever}},
  {24, {1, 1, 1, 2048, 4096, kNever}},
  {32, {1, 1, 32, 4096, 8192, kNever}},
  {40, {1, 1, 1, 4096, 8192, kNever}},
  {48, {1, 1, 1, 4096, 8192, kNever}},
  {64, {1, 1, 32, 4096, 8192, kNever}},
  {96, {1, 1, 32, 4096, 8192, kNever}},
};
constexpr NbRow kComplexDouble[] = {
  {1, {1, 128, 512, 1024, 4096, kNever}},
  {2, {1, 128, 512, 1024, 4096, kNever}},
  {4, {1, 128, 512, 1024, 4096, kNever}},
  {8, {1, 128, 512, 1024, 4096, 16384}},
  {12, {1, 16, 512, 1024, 4096, kNever}},
  {16, {1, 16, 512, 1024, 8192, kNever}},
  {24, {1, 1, 512, 2048, 8192, kNever}},
  {32, {1, 16, 1024, 2048, 8192, kNever}},
  {40, {1, 16, 2048, 2048, 8192, kNever}},
  {48, {1, 16, 2048, 2048, 8192, 16384}},
  {64, {1, 1, 32, 4096, 8192, 16384}},
  {96, {1, 1, 128, 4096, 16384, kNever}},
};
// clang-format on

/// The row whose thread count is nearest; of two, the later one.
const NbRow& Nearest(const NbRow* rows, int threads) {
  const NbRow* nearest = rows;
  for (const NbRow* row = rows; row != rows + std::size(kThreads); ++row) {
    // Less-or-equal lets the later row win a tie: 10 threads are 2 away from both 8 and 12, and
    // get the row for 12. Counts above 96 end at the last row.
    if (std::abs(row->threads - threads) <= std::abs(nearest->threads - threads)) nearest = row;
  }
  return *nearest;
}

}  // namespace

template <class T>
int OrmThreads(int lines, ThreadBudget budget) {
  constexpr std::array least = kLeastLines<T>;
  // The whole budget is returned here without rounding to an entry of kThreads, so 10 stays 10 and
  // 128 stays 128.
  const bool servesAll = budget.policy != ThreadPolicyTuned || lines >= least.back();
  if (servesAll) return std::max(1, budget.threads);
  int best = 1;
  for (std::size_t i = 0; i < std::size(kThreads); ++i) {
    // In double precision, 300 lines reach the 256 for 16 threads but not the 512 for 24. A budget
    // of 64 thus gives 16, and one of 10 gives 8.
    if (lines >= least[i] && kThreads[i] <= budget.threads) best = kThreads[i];
  }
  return best;
}

template <class T>
int OrmBlockSize(int lines, int threads) {
  const NbRow* const rows = PerPrecision<T>(std::begin(kSingle), std::begin(kDouble),
                                            std::begin(kComplexSingle), std::begin(kComplexDouble));
  const NbRow& row = Nearest(rows, threads);
  // Remains 1 only when there are no lines, since each row starts with a threshold of 1.
  int best = 1;
  for (std::size_t i = 0; i < std::size(kWidths); ++i) {
    // In double precision with 8 threads, 600 lines pass 512 but not 1024, so panels get 32
    // reflectors.
    if (lines >= row.leastLines[i]) best = kWidths[i];
  }
  return best;
}

#define QLAPACK_DEFINE(letter, T)                \
  template int OrmThreads<T>(int, ThreadBudget); \
  template int OrmBlockSize<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
