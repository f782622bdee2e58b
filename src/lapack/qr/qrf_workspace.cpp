/*
 * Works out how much workspace a factorization is said to need, from its shape, direction and
 * thread budget alone; no matrix is read. QrfWorkspace tries its cases in order and returns at the
 * first that fits: an empty matrix, one much higher than wide, a single thread or a small order,
 * and last the blocked case. That one takes its panel width from kWidths and its team from
 * TeamFor, which reads kMostThreads. A changed table entry therefore changes the numbers that
 * callers get.
 */
#include "lapack/qr/qrf_workspace.h"

#include <algorithm>
#include <array>
#include <limits>

#include "frame/workspace.h"

namespace qlapack {
namespace {

// In rising order. Each row of kWidths has eleven entries, one for each count here, so adding or
// removing a count means changing all those rows and the 11 in their type.
constexpr int kThreads[] = {2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

// clang-format off
constexpr PanelWidths<11> kWidths[] = {
  {  400, {{ 32,  16,  16,  16,  16,  16,  16,  16,  16,  16,  16},
           { 24,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
           { 32,  16,  16,   8,   8,   8,   8,   8,   8,   8,   8},
           { 24,  16,  12,   8,   8,   8,   8,   8,   8,   8,   8}}},
  {  500, {{ 48,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
           { 32,  24,  16,  12,  12,  12,  12,  12,  12,  12,  12},
           { 32,  32,  16,   8,   8,   8,   8,   8,   8,   8,   8},
           { 32,  24,  16,  12,   8,   8,   8,   8,   8,   8,   8}}},
  {  600, {{ 48,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
           { 32,  24,  16,  16,  12,  12,  12,  12,  12,  12,  12},
           { 32,  32,  16,  16,   8,   8,   8,   8,   8,   8,   8},
           { 32,  24,  16,  12,   8,   8,   8,   8,   8,   8,   8}}},
  {  700, {{ 48,  32,  16,  16,  16,  16,  16,  16,  16,  16,  16},
           { 32,  32,  24,  16,  12,  12,  12,  12,  12,  12,  12},
           { 32,  32,  16,  16,   8,   8,   8,   8,   8,   8,   8},
           { 32,  32,  16,  16,  12,   8,   8,   8,   8,   8,   8}}},
  {  800, {{ 48,  32,  24,  16,  16,  16,  16,  16,  16,  16,  16},
           { 32,  32,  24,  16,  16,  12,  12,  12,  12,  12,  12},
           { 64,  32,  16,  16,  16,   8,   8,   8,   8,   8,   8},
           { 48,  32,  16,  16,  12,   8,   8,   8,   8,   8,   8}}},
  { 1000, {{ 64,  48,  24,  16,  16,  16,  16,  16,  16,  16,  16},
           { 64,  32,  24,  24,  16,  12,  12,  12,  12,  12,  12},
           { 64,  32,  24,  16,  16,   8,   8,   8,   8,   8,   8},
           { 48,  32,  24,  16,  16,  12,   8,   8,   8,   8,   8}}},
  { 2000, {{128,  64,  64,  32,  32,  16,  16,  16,  16,  16,  16},
           { 96,  96,  48,  32,  32,  24,  16,  12,  12,  12,  12},
           {128,  64,  48,  32,  32,  16,  16,  16,  16,  16,  16},
           { 64,  64,  48,  32,  24,  24,  16,  12,   8,   8,   8}}},
  { 3000, {{128, 128,  64,  64,  32,  32,  16,  16,  16,  16,  16},
           { 96,  96,  64,  48,  48,  32,  24,  16,  16,  16,  16},
           {128, 128,  64,  64,  32,  32,  24,  16,  16,  16,  16},
           { 80,  64,  48,  48,  32,  32,  24,  16,  16,  12,  12}}},
  { 5000, {{144, 144, 128,  64,  64,  48,  32,  32,  32,  32,  24},
           {160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  24},
           {192, 128, 128,  64,  64,  48,  32,  24,  24,  24,  24},
           {128,  80,  80,  64,  48,  32,  32,  24,  24,  24,  24}}},
  { 6000, {{192, 144, 144, 128,  96,  64,  64,  32,  32,  32,  24},
           {160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  32},
           {192, 192, 128, 128,  96,  64,  64,  48,  32,  32,  24},
           {160, 144,  80,  80,  64,  48,  48,  32,  32,  32,  24}}},
  { 7000, {{192, 144, 144, 128,  96,  64,  64,  32,  32,  32,  24},
           {160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  48},
           {192, 192, 128, 128,  96,  64,  64,  48,  32,  32,  24},
           {160, 144,  80,  80,  64,  48,  48,  32,  32,  32,  24}}},
  { 8000, {{192, 144, 144, 128,  96,  64,  64,  32,  32,  32,  24},
           {224, 192, 160,  96,  96,  80,  64,  48,  48,  32,  64},
           {192, 192, 128, 128,  96,  64,  64,  48,  32,  32,  24},
           {160, 144,  80,  80,  64,  48,  48,  32,  32,  32,  24}}},
  {10000, {{192, 192, 144, 144, 128,  96,  64,  48,  32,  48,  48},
           {192, 192, 160, 128,  96,  80,  64,  48,  48,  48,  80},
           {192, 192, 192, 128,  96,  64,  64,  64,  48,  48,  48},
           {192, 160, 144,  80,  80,  64,  48,  48,  48,  32,  48}}},
  {20000, {{192, 192, 144, 144, 128, 144,  64,  96,  32,  96,  96},
           {192, 192, 160, 128, 128, 128,  96,  96,  80,  80,  96},
           {192, 192, 192, 128, 128, 128,  80,  80,  80,  80,  96},
           {192, 160, 144,  80,  80,  80,  64,  64,  48,  32,  96}}},
  {30000, {{192, 192, 144, 144, 128, 192, 128, 144,  64, 114, 114},
           {256, 192, 160, 160, 160, 160, 128, 128, 128, 128, 114},
           {192, 192, 192, 160, 160, 160, 128, 128, 128, 128, 114},
           {192, 160, 144, 144,  80, 152,  80,  80,  64,  64, 114}}},
  {40000, {{192, 192, 144, 144, 128, 192, 144, 144, 128, 128, 128},
           {256, 256, 192, 192, 192, 192, 128, 128, 128, 128, 114},
           {192, 192, 192, 160, 160, 160, 144, 144, 144, 144, 128},
           {192, 160, 144, 144, 144, 180,  96,  96,  80,  80, 114}}},
  {50000, {{192, 192, 192, 192, 192, 192, 192, 192, 192, 192, 180},
           {256, 256, 192, 192, 192, 192, 144, 144, 128, 128, 114},
           {192, 192, 192, 192, 192, 192, 160, 160, 144, 144, 144},
           {192, 160, 144, 144, 144, 180, 144, 144,  80,  80, 128}}},
};
// clang-format on

/// The threads that pay for so many rows.
template <class T>
constexpr std::array kMostThreads =
    PerPrecision<T>(std::array{UpTo{700, 8}, UpTo{800, 12}, UpTo{1000, 16}, UpTo{2000, 32},
                               UpTo{5000, 48}, UpTo{8000, 64}, UpTo{kAnySize, 96}},
                    std::array{UpTo{400, 8}, UpTo{500, 12}, UpTo{700, 16}, UpTo{800, 24},
                               UpTo{1000, 32}, UpTo{2000, 48}, UpTo{3000, 64}, UpTo{kAnySize, 96}},
                    std::array{UpTo{400, 12}, UpTo{700, 16}, UpTo{800, 24}, UpTo{1000, 32},
                               UpTo{2000, 48}, UpTo{3000, 64}, UpTo{kAnySize, 96}},
                    std::array{UpTo{400, 16}, UpTo{600, 24}, UpTo{700, 32}, UpTo{1000, 48},
                               UpTo{2000, 80}, UpTo{kAnySize, 96}});

// The smaller of the budget and what the table grants for m rows, passed through TunedThreadRule.
// For m = 1500 and a budget of 64, the first precision's list gives 32, so 32 is asked for. The
// columns play no part.
template <class T>
int TeamFor(int m, ThreadBudget budget) {
  // Here the table is passed over: for m = 4000 and 96 threads the first list would stop at 48,
  // but 96 is taken.
  const bool isWholeMachine = m > 2000 && budget.threads > 80;
  const int most = isWholeMachine ? 96 : SettingFor(kMostThreads<T>, m);
  return TunedThreadRule(budget, std::min(budget.threads, most));
}

}  // namespace

// The answer is at least LeastQrfWorkspace in every case, and 64 bits wide because the products
// below can outgrow an int.
template <class T>
std::int64_t QrfWorkspace(int m, int n, Direction direction, ThreadBudget budget) {
  const std::int64_t lines = LeastQrfWorkspace(m, n, direction);
  const int order = std::min(m, n);
  // Without rows or columns the answer is still at least 1: m = 0 and n = 5 by columns give 5.
  if (order == 0) return lines;

  // Square matrices with factors by rows are transposed and factored by columns.
  const bool isTransposed = direction.isRow && m == n;
  const bool isQr = !direction.isBackward && (!direction.isRow || isTransposed);

  // A matrix much higher than wide is one panel: a triangle for each thread, and one for all.
  if (isQr && m >= 500 && m / 4 >= n) {
    // The leading 1.0 makes this a product of doubles, since n * n alone would overflow an int
    // from n = 46341 on. With m = 1000, n = 100 and 8 threads it is 100 * 100 * 9 = 90000.
    const double count = 1.0 * n * n * (budget.threads + 1);
    // A count beyond the range of int gives way to the least answer: m = 80000 and n = 20000 with
    // 8 threads come to 3.6e9, so 20000 is returned.
    return count <= std::numeric_limits<int>::max() ? static_cast<std::int64_t>(count) : lines;
  }

  // Panels of 32 lines serve a single thread, and small matrices.
  const std::int64_t width = PanelWidth<T>(kThreads, kWidths, m, budget.threads);
  // Past this line the order is at least 10 and at least one full width.
  if (budget.threads == 1 || order < std::max<std::int64_t>(10, width)) return 32 * lines;

  // A factor T for each panel, and a product for each block of lines.
  const std::int64_t threads = TeamFor<T>(m, budget);
  // Rounds up, so that a last block that isn't full counts too: 1000 lines at width 48 make 1047 /
  // 48 = 21 blocks.
  const auto blocks = [&](std::int64_t length) { return (length + width - 1) / width; };
  // For m = n = 1000 and width 64 there are 16 + 16 = 32 squares. The other bound matters for
  // small QR with many threads: at order 100, width 16 and a team of 16, the 7 + 7 blocks give way
  // to 17 squares.
  const std::int64_t squares = std::max(blocks(order) + blocks(lines), isQr ? threads + 1 : 0);
  // The m elements for each thread outweigh the squares when panels are narrow: for m = 1000,
  // width 8 and 48 threads it is 48000 against 250 * 64 = 16000.
  return std::max(squares * width * width, isTransposed ? m * threads : 0);
}

#define QLAPACK_DEFINE(letter, T) \
  template std::int64_t QrfWorkspace<T>(int, int, Direction, ThreadBudget);
// The template's body is only in this source, so a precision left out here would fail to link.
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
