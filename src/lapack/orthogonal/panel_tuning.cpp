#include "lapack/orthogonal/panel_tuning.h"

#include <algorithm>

#include "frame/element.h"
#include "frame/tuning.h"
#include "gemm/worker.h"
#include "householder/few_reflectors.h"
#include "householder/reflector_panels.h"

namespace qlapack {
namespace {

// As measured on 8 x86-64 cores.

/// Up to so many multiply-adds, plain loops are done before anything else has begun.
template <class T>
constexpr int kMostOfLoops = kIsComplex<T> ? 64 : 216;
constexpr int kLongestOfLoops = 30;

/// From so many multiply-adds on, threads are worth the time until they work. To read a number
/// takes as long as some of them.
template <class T>
constexpr double kWorthThreads = PerPrecision<T>(3e6, 1.8e6, 8e5, 5e5);
constexpr int kWhileReading = 6;

/// Few lines meet few reflectors at a time, and so do others if these are all, unless there are too
/// many.
constexpr int kManyForFew = 8;
/// The numbers that each thread needs then of the lines, for it waits more often.
constexpr int kNumbersOfThread = 10000;

/// Other lines are shared by rows if they are so many times as long as they are many. Threads meet
/// for each panel then: it pays where as many reflectors as the lines are long would be worth
/// threads so many times over. A single thread does so where the lines outgrow its caches.
constexpr int kTall = 8, kWorthMeeting = 6, kLong = 6000;
/// Panels have as many reflectors as there are lines, within bounds, since the products of these
/// with each other take time, too. Each thread adds up a part of the products: it takes less memory
/// than its rows, if these are so many times as many as the reflectors.
constexpr int kNarrowestByRows = 32, kWidestByRows = 200, kRowsOfReflector = 4;

/// The lines that a thread needs for vectors of full length. More threads than were measured with
/// need more: they wait longer for each other.
constexpr int kLinesOfThread = 16, kLinesOfMany = 24;

/// Narrow panels are made ready sooner, while threads wait. Once there are some, each block of
/// lines gets several at a time.
constexpr UpTo<int> kWidths[] = {{300, 32}, {1000, 64}, {kAnySize, 96}};
constexpr int kWidthAlone = 192;

/// All threads read the panels that are ready from the last cache: they must not outgrow it.
constexpr std::int64_t kBytesOfPanels = 24 << 20;

bool AreFew(int length, int lines, int reflectors) {
  return lines <= kFewReflectors || (reflectors <= kFewReflectors && lines / kManyForFew < length);
}

/// Whether a single thread applies four reflectors at a time. All at once take their products with
/// each other, which pays where lines are short, or not so few. Lines in rows are copied each time.
bool SuitsFewAtATime(int length, int lines, int reflectors, bool areRows) {
  constexpr int kMostLines = 24, kMostReflectors = 40;
  if (areRows && lines > kFewColumns) return false;
  const int met = std::min(lines, kMostLines) * std::min(reflectors, kMostReflectors);
  return length - reflectors / 2 >= (areRows ? 3 : 1.5) * met;
}

template <class T>
bool AreTall(int length, int lines, bool isAlone) {
  const bool isWorthIt =
      isAlone ? length > kLong : 1.0 * length * length * lines >= kWorthMeeting * kWorthThreads<T>;
  return length / kTall > lines && isWorthIt;
}

int WidthByRows(int length, int lines, int threads) {
  const int widest = std::clamp(lines, kNarrowestByRows, kWidestByRows);
  return std::clamp(length / kRowsOfReflector / threads, kNarrowestByRows, widest);
}

/// How many threads the problem is worth.
template <class T>
int WorthThreads(int length, int lines, int reflectors, int most) {
  const double perRow = 1.0 * lines * reflectors + kWhileReading * (1.0 * lines + reflectors);
  if (length * perRow < kWorthThreads<T>) return 1;
  const double parts =
      AreFew(length, lines, reflectors)
          ? 1.0 * length * std::max(lines, kFewReflectors) / kNumbersOfThread
      : AreTall<T>(length, lines, false)
          ? most
          : std::min(lines / kLinesOfThread, std::max(kMeasuredThreads, lines / kLinesOfMany));
  return std::clamp<double>(parts, 1, std::max(1, most));
}

}  // namespace

template <class T>
PanelPlan PlanPanels(int length, int lines, int reflectors, ThreadBudget budget, bool areRows) {
  const int worth = WorthThreads<T>(length, lines, reflectors, budget.threads);
  const int threads = TunedThreadRule(budget, worth);
  const bool isAlone = threads == 1;
  const bool isShort =
      length <= kLongestOfLoops && 1.0 * length * lines * reflectors <= kMostOfLoops<T>;
  if (reflectors == 0 || (isAlone && isShort)) return {1, reflectors, 1, PanelWay::Loops};

  const bool areFew = AreFew(length, lines, reflectors) || (isAlone && lines <= kFewColumns);
  if (areFew && (!isAlone || SuitsFewAtATime(length, lines, reflectors, areRows))) {
    return {threads, kFewReflectors, 1, PanelWay::ByRows};
  }
  if (AreTall<T>(length, lines, isAlone)) {
    return {threads, WidthByRows(length, lines, threads), 1, PanelWay::ByRows};
  }
  if (isAlone && ReflectorPanels<T>::Room(length, reflectors, 1, 1) * sizeof(T) <= kStackBytes) {
    return {1, reflectors, 1, PanelWay::OnePanel};
  }
  using Wide = WidePanels<T>;
  const bool areEnough = lines >= threads * Wide::kWidth;
  if (Wide::AreFor(length) && Wide::AreWorthTheirRoom(reflectors) && areEnough) {
    return {threads, Wide::kWidth, Wide::Slots(reflectors, 4)};
  }
  const int width = isAlone ? kWidthAlone : SettingFor(kWidths, lines);
  const std::int64_t bytes = sizeof(T) * width * std::max(1, length);
  const int slots = isAlone ? 1 : std::clamp<std::int64_t>(kBytesOfPanels / bytes, 4, 8);
  return {threads, width, slots};
}

#define QLAPACK_DEFINE(letter, T) \
  template PanelPlan PlanPanels<T>(int, int, int, ThreadBudget, bool);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
