/*
 * Computes how many elements of workspace a tridiagonal reduction asks for, from the order and the
 * threads. Small orders get a flat 32 columns. Beyond them WidthFor finds a panel width, and the
 * size is one panel or, where threads may be used, three panels and a column for each thread up to
 * a limit.
 */
#include "lapack/reduction/sytrd_workspace.h"

#include <algorithm>
#include <array>

#include "frame/units.h"
#include "frame/workspace.h"

namespace qlapack {
namespace {

// The thread counts that the five columns of kWidths stand for; both must change together.
constexpr int kThreads[] = {12, 24, 48, 64, 96};

// clang-format off
constexpr PanelWidths<5> kWidths[] = {
  {  300, {{16, 16, 16, 16, 16}, { 8, 12, 12, 12, 12}, {12, 12, 12, 12, 12}, {16, 16, 16, 16, 16}}},
  {  500, {{16, 16, 16, 16, 16}, { 8, 12, 12, 12, 12}, {12, 12, 12, 12, 12}, {12, 12, 12, 12, 12}}},
  {  600, {{16, 16, 16, 16, 16}, { 8, 12, 12, 12, 12}, {16, 16, 16, 16, 16}, {16, 12, 12, 12, 12}}},
  {  800, {{16, 16, 16, 16, 16}, { 8, 12, 12, 12, 12}, {16, 12, 12, 12, 12}, {16, 12, 12, 12, 12}}},
  {  900, {{12, 12, 12, 12, 12}, { 8,  8,  8,  8,  8}, {16, 12, 12, 12, 12}, {16, 12, 12, 12, 12}}},
  { 1000, {{12, 12, 12, 12, 12}, { 8,  8,  8,  8,  8}, {16, 16, 16, 16, 16}, {16, 12, 12, 12, 12}}},
  { 2000, {{12, 24, 24, 24, 24}, {16, 16, 16, 16, 16}, {16, 16, 16, 16, 16}, {16, 16, 12, 12, 12}}},
  { 3000, {{12, 24, 24, 24, 24}, {16, 16, 16, 16, 16}, {16, 12,  8,  8,  8}, {16, 16, 12, 12, 12}}},
  { 4000, {{12, 28, 24, 24, 24}, {32, 32, 24, 24, 24}, {16, 12, 12, 12, 12}, {24, 24, 24, 32, 32}}},
  { 5000, {{12, 20, 24, 24, 24}, {32, 32, 24, 24, 24}, {16, 20, 12, 12, 20}, {24, 24, 24, 32, 32}}},
  { 6000, {{12, 32, 24, 24, 24}, {32, 32, 32, 32, 32}, {16, 16, 20, 16, 16}, {32, 32, 24, 16, 16}}},
  { 7000, {{12, 40, 32, 28, 28}, {32, 32, 32, 32, 32}, {16, 24, 24, 16, 12}, {32, 32, 24, 16, 16}}},
  { 8000, {{12, 36, 48, 32, 44}, {32, 32, 32, 32, 32}, {24, 24, 24, 24, 24}, {32, 32, 24, 16, 16}}},
  {10000, {{12, 24, 48, 32, 48}, {48, 48, 48, 48, 48}, {32, 32, 48, 48, 48}, {32, 32, 32, 32, 48}}},
  {15000, {{64, 64, 48, 48, 48}, {48, 48, 48, 32, 32}, {48, 48, 48, 48, 48}, {48, 48, 48, 48, 48}}},
  {20000, {{64, 64, 48, 48, 48}, {48, 48, 48, 48, 48}, {48, 48, 48, 48, 48}, {48, 48, 48, 48, 48}}},
  {30000, {{64, 64, 48, 48, 48}, {64, 64, 48, 48, 48}, {64, 64, 64, 48, 48}, {64, 64, 48, 48, 48}}},
  {40000, {{64, 64, 48, 48, 48}, {64, 64, 48, 48, 48}, {64, 64, 64, 48, 48}, {64, 64, 64, 48, 48}}},
};
// clang-format on

/// The most threads that the workspace of larger ones has room for: as many as pay on AArch64
/// servers.
template <class T>
constexpr std::array kMostThreads =
    PerPrecision<T>(std::array{UpTo{500, 4}, UpTo{800, 8}, UpTo{1000, 12}, UpTo{3000, 24},
                               UpTo{4000, 36}, UpTo{kAnySize, 48}},
                    std::array{UpTo{3000, 24}, UpTo{kAnySize, 48}},
                    std::array{UpTo{300, 4}, UpTo{400, 6}, UpTo{600, 12}, UpTo{700, 16},
                               UpTo{900, 20}, UpTo{2000, 24}, UpTo{kAnySize, 48}},
                    std::array{UpTo{500, 12}, UpTo{1000, 24}, UpTo{kAnySize, 48}});

template <class T>
int WidthFor(int n, int threads) {
  const int width = PanelWidth<T>(kThreads, kWidths, n, threads);
  // With few threads these widths replace the table's, whatever the order.
  if (std::is_same_v<T, float> && threads <= 8) return threads <= 2 ? 20 : 16;
  // This is only a cap: 48 becomes 16, but 12 stays.
  if (std::is_same_v<T, std::complex<float>> && threads <= 4) return std::min(width, 16);
  return width;
}

}  // namespace

template <class T>
std::int64_t SytrdWorkspace(int n, int threads) {
  // The maximum matters for n = 0, which still gets one element.
  if (n <= PerPrecision<T>(200, 20, 20, 20)) return std::max(1, 32 * n);

  // A panel; for larger matrices three, and a column of sums for each thread.
  const std::int64_t column = RoundUp(n, 128 / sizeof(T));
  // In 64 bits, so that the products below are too: as int, 2 * 48 * n would overflow from n =
  // 22369622 on.
  const std::int64_t width = std::min(WidthFor<T>(n, threads), n);
  // PlanSytrd gives these orders one thread, so they need no sums for others.
  if (n <= kLargestWithoutThreads<T>) return width * column;
  // Threads beyond the limit add no columns, though WidthFor has seen the full count. For double,
  // n = 5000, a width of 24 and 64 threads, a column is rounded up to 5008 and the limit is 48:
  // (24 + 48) * 5008 + 2 * 24 * 5000 = 600576 elements. Only the first panel and the sums have
  // rounded columns.
  return (width + std::min(threads, SettingFor(kMostThreads<T>, n))) * column + 2 * width * n;
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t SytrdWorkspace<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
