#include "lapack/orthogonal/panel_tuning.h"

#include <algorithm>

#include "frame/element.h"
#include "frame/tuning.h"
#include "householder/wide_panels.h"

namespace qlapack {
namespace {

// As measured on 8 x86-64 cores.

/// From so many multiply-adds on, threads are worth the time it takes to wake them.
template <class T>
constexpr double kWorthThreads = PerPrecision<T>(3e6, 1.8e6, 8e5, 5e5);

/// The lines that a thread needs for vectors of full length.
constexpr int kLinesOfThread = 16;

/// Narrow panels are made ready sooner, while threads wait. Once there are some, each block of
/// lines gets several at a time.
constexpr UpTo<int> kWidths[] = {{300, 32}, {1000, 64}, {kAnySize, 96}};
constexpr int kWidthAlone = 192;

/// All threads read the panels that are ready from the last cache: they must not outgrow it.
constexpr std::int64_t kBytesOfPanels = 24 << 20;

/// Few lines and reflectors, and lines too long for the caches.
constexpr int kFew = 64, kLong = 4000;

}  // namespace

template <class T>
PanelPlan PlanPanels(int length, int lines, int reflectors, ThreadBudget budget) {
  const bool isLarge = 1.0 * length * lines * reflectors >= kWorthThreads<T>;
  const bool isTall = std::max(lines, reflectors) <= kFew && length >= kLong;
  const int parts = !isLarge ? 1 : isTall ? budget.threads : lines / kLinesOfThread;
  const int threads = TunedThreadRule(budget, std::clamp(parts, 1, std::max(1, budget.threads)));
  using Wide = WidePanels<T>;
  const bool areEnough = lines >= threads * Wide::kWidth;
  if (Wide::AreFor(length) && Wide::AreWorthTheirRoom(reflectors) && areEnough) {
    return {threads, Wide::kWidth, Wide::Slots(reflectors, 4), false};
  }
  const int width = threads == 1 ? kWidthAlone : SettingFor(kWidths, lines);
  const std::int64_t bytes = sizeof(T) * width * std::max(1, length);
  const int slots = threads == 1 ? 1 : std::clamp<std::int64_t>(kBytesOfPanels / bytes, 4, 8);
  return {threads, width, slots, isTall};
}

#define QLAPACK_DEFINE(letter, T) template PanelPlan PlanPanels<T>(int, int, int, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
