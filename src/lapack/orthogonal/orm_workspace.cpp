/*
 * Works out the element count that Orm reports in the first element of its workspace. The thread
 * budget is first cut to what the line count justifies; that thread count selects an entry of
 * thresholds, and the bit width of the line count selects the panel width from it. The size is
 * then a fixed block for each panel plus one panel width of elements for each line. Few lines
 * under the tuned policy take a shorter formula without the table.
 */
#include "lapack/orthogonal/orm_workspace.h"

#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "frame/workspace.h"

namespace qlapack {
namespace {

/// Up to how many lines of C, in bits, panels of 8, 16, 32, 64 and 128 reflectors suited: by thread
/// count, for each precision. More lines had panels of 256.
struct BitsOfLines {
  int threads;
  // The first index is the precision: single, double, complex single, complex double. A bound of 0
  // skips its width, as one line already has 1 bit; a bound of 31 covers every positive int, so
  // 256 is not reached.
  int bits[4][5];
};

// clang-format off
constexpr BitsOfLines kMostLines[] = {
  { 1, {{ 6,  8, 10, 12, 13}, { 7,  9, 11, 12, 14}, { 6,  8, 10, 12, 31}, { 7,  9, 10, 12, 31}}},
  { 2, {{ 5,  8, 10, 12, 13}, { 6,  9, 11, 12, 14}, { 6,  9, 10, 12, 31}, { 7,  9, 10, 12, 31}}},
  { 4, {{ 6,  8, 10, 12, 14}, { 6,  9, 10, 13, 31}, { 6,  9, 10, 12, 31}, { 7,  9, 10, 12, 31}}},
  { 8, {{ 0,  7, 10, 12, 14}, { 1,  9, 10, 12, 31}, { 4,  9, 10, 12, 31}, { 7,  9, 10, 12, 14}}},
  {12, {{ 0,  6, 10, 12, 14}, { 3,  7, 11, 13, 31}, { 4,  9, 11, 12, 31}, { 4,  9, 10, 12, 31}}},
  {16, {{ 3,  5, 10, 12, 14}, { 2,  2, 11, 12, 31}, { 4,  9, 11, 12, 31}, { 4,  9, 10, 13, 31}}},
  {24, {{ 1,  2, 10, 12, 14}, { 0,  0, 11, 13, 31}, { 0,  0, 11, 12, 31}, { 0,  9, 11, 13, 31}}},
  {32, {{ 0,  2, 10, 12, 14}, { 0,  0, 11, 13, 31}, { 0,  5, 12, 13, 31}, { 4, 10, 11, 13, 31}}},
  {40, {{ 1,  3, 10, 13, 14}, { 4,  5, 11, 13, 31}, { 0,  0, 12, 13, 31}, { 4, 11, 11, 13, 31}}},
  {48, {{ 0,  0,  7, 13, 14}, { 0,  0, 11, 13, 31}, { 0,  0, 12, 13, 31}, { 4, 11, 11, 13, 14}}},
  {64, {{ 0,  5,  5, 13, 15}, { 0,  0, 12, 13, 31}, { 0,  5, 12, 13, 31}, { 0,  5, 12, 13, 14}}},
  {96, {{ 2,  5,  5, 13, 15}, { 3,  5,  7, 13, 31}, { 0,  5, 12, 13, 31}, { 0,  7, 12, 14, 31}}},
};
// clang-format on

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

/// The entry for the nearest thread count, of two the later one; where not all threads pay, the one
/// before.
const BitsOfLines& EntryFor(int threads, bool allPay) {
  const auto next = std::find_if(std::begin(kMostLines), std::end(kMostLines),
                                 [&](const BitsOfLines& entry) { return entry.threads > threads; });
  // Needs at least 1 thread: then the first entry is never the one found, and there is one before
  // it.
  const auto before = std::prev(next);
  // For 10 threads, 8 and 12 are equally near: 12 is taken if all threads pay, otherwise 8. The
  // test for the end must come before next is read.
  const bool isNextNearer = allPay && next != std::end(kMostLines) &&
                            next->threads - threads <= threads - before->threads;
  return isNextNearer ? *next : *before;
}

}  // namespace

template <class T>
std::int64_t OrmWorkspace(int lines, int reflectors, ThreadBudget budget) {
  // Even with nothing to apply, the answer meets the least LWORK that Orm accepts.
  if (reflectors == 0 || lines == 0) return std::max(1, lines);
  const bool isTuned = budget.policy == ThreadPolicyTuned;
  const int most = isTuned ? SettingFor(kMostThreads<T>, lines) : kEveryThread;
  const int threads = std::min(budget.threads, most);
  // Thread count matters here only for complex double, where a single thread extends the bound
  // from 15 to 31 lines. Ten lines give 320 + 4160 = 4480 elements, whatever the number of
  // reflectors.
  if (isTuned && lines <= PerPrecision<T>(31, 31, 15, threads == 1 ? 31 : 15)) {
    return std::int64_t{32} * lines + 64 * 65;
  }
  const auto& mostLines = EntryFor(threads, most == kEveryThread).bits[PerPrecision<T>(0, 1, 2, 3)];
  const int bits = std::bit_width(static_cast<unsigned>(lines));
  // Five bounds separate six widths, hence the size plus one. In double precision with one thread,
  // 600 lines have 10 bits, which is above 9 but within 11: index 2, width 32.
  const std::int64_t width = 8 << ThresholdIndex(mostLines, std::size(mostLines) + 1, bits);
  constexpr std::int64_t kFactorT = 256 * 256;
  constexpr std::int64_t kMost = 0x7fffff80;  // what LWORK can say, and a float, too
  // The panel count is rounded up: 100 reflectors at width 32 make 4 panels, so 600 lines need 4 *
  // 65536 + 32 * 600 = 281344 elements. The 64-bit width keeps these products from overflowing
  // before the cap applies.
  return std::min((reflectors + width - 1) / width * kFactorT + width * lines, kMost);
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t OrmWorkspace<T>(int, int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
