#include "lapack/qr/qrf_workspace.h"

#include <algorithm>
#include <array>
#include <limits>

#include "frame/tuning.h"

namespace qlapack {
namespace {

constexpr std::array kThreads = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

/// The panels and the teams that the answers are made for, by thread count, in matrices of up to so
/// many rows.
struct Planned {
  int size;
  std::array<int, kThreads.size()> blockSizes;
  std::array<int, kThreads.size()> threads;
};

// clang-format off
template <class T>
constexpr std::array kPlanned = PerPrecision<T>(
    std::array{
        Planned{400,
                 { 48,  32,  16,  16,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Planned{500,
                 { 48,  48,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Planned{600,
                 { 48,  48,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Planned{700,
                 { 48,  48,  32,  16,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Planned{800,
                 { 64,  48,  32,  24,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  12,  12,  12,  12,  12,  12,  12}},
        Planned{1000,
                 { 64,  64,  48,  24,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{2000,
                 {128, 128,  64,  64,  32,  32,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  32,  32,  32,  32}},
        Planned{3000,
                 {128, 128, 128,  64,  64,  32,  32,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  96}},
        Planned{5000,
                 {144, 144, 144, 128,  64,  64,  48,  32,  32,  32,  32,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  96}},
        Planned{8000,
                 {144, 192, 144, 144, 128,  96,  64,  64,  32,  32,  32,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  64,  96}},
        Planned{10000,
                 {144, 192, 192, 144, 144, 128,  96,  64,  48,  32,  48,  48},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{20000,
                 {144, 192, 192, 144, 144, 128, 144,  64,  96,  32,  96,  96},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{30000,
                 {144, 192, 192, 144, 144, 128, 192, 128, 144,  64, 114, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{40000,
                 {144, 192, 192, 144, 144, 128, 192, 144, 144, 128, 128, 128},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{50000,
                 {144, 192, 192, 192, 192, 192, 192, 192, 192, 192, 192, 180},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}}},
    std::array{
        Planned{400,
                 { 32,  24,  24,  16,  16,  16,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,   8,   8,   8,   8,   8,   8,   8,   8}},
        Planned{500,
                 { 32,  32,  24,  16,  12,  12,  12,  12,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  12,  12,  12,  12,  12,  12,  12}},
        Planned{600,
                 { 32,  32,  24,  16,  16,  12,  12,  12,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{700,
                 { 32,  32,  32,  24,  16,  12,  12,  12,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{800,
                 { 64,  32,  32,  24,  16,  16,  12,  12,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  24,  24,  24,  24,  24,  24}},
        Planned{1000,
                 { 64,  64,  32,  24,  24,  16,  12,  12,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  32,  32,  32,  32}},
        Planned{2000,
                 { 96,  96,  96,  48,  32,  32,  24,  16,  12,  12,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  48}},
        Planned{3000,
                 { 96,  96,  96,  64,  48,  48,  32,  24,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  64,  96}},
        Planned{5000,
                 {144, 160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{6000,
                 {144, 160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  32},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{7000,
                 {144, 160, 144,  96,  80,  64,  48,  32,  32,  24,  24,  48},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{8000,
                 {224, 224, 192, 160,  96,  96,  80,  64,  48,  48,  32,  64},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{10000,
                 {192, 192, 192, 160, 128,  96,  80,  64,  48,  48,  48,  80},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{20000,
                 {192, 192, 192, 160, 128, 128, 128,  96,  96,  80,  80,  96},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{30000,
                 {256, 256, 192, 160, 160, 160, 160, 128, 128, 128, 128, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{40000,
                 {256, 256, 256, 192, 192, 192, 192, 128, 128, 128, 128, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{50000,
                 {256, 256, 256, 192, 192, 192, 192, 144, 144, 128, 128, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}}},
    std::array{
        Planned{400,
                 { 32,  32,  16,  16,   8,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  12,  12,  12,  12,  12,  12,  12}},
        Planned{500,
                 { 32,  32,  32,  16,   8,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{600,
                 { 64,  32,  32,  16,  16,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{700,
                 { 64,  32,  32,  16,  16,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{800,
                 { 64,  64,  32,  16,  16,  16,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  24,  24,  24,  24,  24}},
        Planned{1000,
                 { 64,  64,  32,  24,  16,  16,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  32,  32,  32,  32}},
        Planned{2000,
                 {128, 128,  64,  48,  32,  32,  16,  16,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  48}},
        Planned{3000,
                 {128, 128, 128,  64,  64,  32,  32,  24,  16,  16,  16,  16},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  64,  96}},
        Planned{5000,
                 {128, 192, 128, 128,  64,  64,  48,  32,  24,  24,  24,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{8000,
                 {192, 192, 192, 128, 128,  96,  64,  64,  48,  32,  32,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{10000,
                 {192, 192, 192, 192, 128,  96,  64,  64,  64,  48,  48,  48},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{20000,
                 {192, 192, 192, 192, 128, 128, 128,  80,  80,  80,  80,  96},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{30000,
                 {192, 192, 192, 192, 160, 160, 160, 128, 128, 128, 128, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{40000,
                 {192, 192, 192, 192, 160, 160, 160, 144, 144, 144, 144, 128},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{50000,
                 {192, 192, 192, 192, 192, 192, 192, 160, 160, 144, 144, 144},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}}},
    std::array{
        Planned{400,
                 { 24,  24,  16,  12,   8,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  16,  16,  16,  16,  16,  16}},
        Planned{500,
                 { 32,  32,  24,  16,  12,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  24,  24,  24,  24,  24}},
        Planned{600,
                 { 32,  32,  24,  16,  12,   8,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  24,  24,  24,  24,  24}},
        Planned{700,
                 { 32,  32,  32,  16,  16,  12,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  32,  32,  32,  32}},
        Planned{800,
                 { 48,  48,  32,  16,  16,  12,   8,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  48}},
        Planned{1000,
                 { 48,  48,  32,  24,  16,  16,  12,   8,   8,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  48,  48,  48}},
        Planned{2000,
                 { 64,  64,  64,  48,  32,  24,  24,  16,  12,   8,   8,   8},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  80}},
        Planned{3000,
                 { 96,  80,  64,  48,  48,  32,  32,  24,  16,  16,  12,  12},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{5000,
                 {128, 128,  80,  80,  64,  48,  32,  32,  24,  24,  24,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{8000,
                 {160, 160, 144,  80,  80,  64,  48,  48,  32,  32,  32,  24},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{10000,
                 {192, 192, 160, 144,  80,  80,  64,  48,  48,  48,  32,  48},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{20000,
                 {192, 192, 160, 144,  80,  80,  80,  64,  64,  48,  32,  96},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{30000,
                 {192, 192, 160, 144, 144,  80, 152,  80,  80,  64,  64, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{40000,
                 {192, 192, 160, 144, 144, 144, 180,  96,  96,  80,  80, 114},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}},
        Planned{50000,
                 {192, 192, 160, 144, 144, 144, 180, 144, 144,  80,  80, 128},
                 {  1,   2,   4,   8,  12,  16,  24,  32,  48,  64,  80,  96}}});
// clang-format on

/// The width of a panel and the number of threads in such a plan.
struct Plan {
  std::int64_t width;
  int threads;
};

template <class T>
Plan PlanFor(int m, int threads) {
  const Planned& plan = EntryFor(kPlanned<T>, m);
  const std::size_t t = ThresholdIndex(kThreads, threads);
  return {plan.blockSizes[t], std::min(threads, plan.threads[t])};
}

/// A T for each panel, and room for a product for each block column.
std::int64_t ForBlockColumns(int m, int n, Direction direction, int threads, std::int64_t width) {
  const auto blocks = [&](std::int64_t length) { return (length + width - 1) / width; };
  const std::int64_t all =
      (blocks(direction.isRow ? m : n) + blocks(std::min(m, n))) * width * width;
  const bool isQr = !direction.isRow && !direction.isBackward;
  return isQr ? std::max(all, width * width * (threads + 1)) : all;
}

template <class T>
std::int64_t Wanted(int m, int n, Direction direction, ThreadBudget budget) {
  const int lines = direction.isRow ? m : n, order = std::min(m, n);
  const bool isQr = !direction.isRow && !direction.isBackward;
  if (isQr && m > 499 && 4 * std::int64_t{n} <= m) {
    const std::int64_t all = std::int64_t{n} * n * (budget.threads + 1);
    return all <= std::numeric_limits<int>::max() ? all : n;
  }
  const auto [width, planned] = PlanFor<T>(m, budget.threads);
  const int threads = TunedThreadRule(budget, planned);
  constexpr int kLeastOrder = 10, kWidthOfReference = 32;
  if (order == 0) return 1;
  if (order < std::max<std::int64_t>(kLeastOrder, width)) {
    return std::int64_t{lines} * kWidthOfReference;
  }
  if (!direction.isRow || m != n) return ForBlockColumns(m, n, direction, threads, width);
  // Room for a transposition, or for a factorization by columns after it.
  const Direction byColumns = {false, direction.isBackward};
  return std::max(ForBlockColumns(m, m, byColumns, threads, PlanFor<T>(m, threads).width),
                  std::int64_t{m} * threads);
}

}  // namespace

template <class T>
std::int64_t QrfWorkspace(int m, int n, Direction direction, ThreadBudget budget) {
  return std::max(Wanted<T>(m, n, direction, budget), LeastQrfWorkspace(m, n, direction));
}

#define QLAPACK_DEFINE(letter, T) \
  template std::int64_t QrfWorkspace<T>(int, int, Direction, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
