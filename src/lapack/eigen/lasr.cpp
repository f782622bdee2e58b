// ?LASR: applies a sequence of plane rotations to a matrix, A := P A or A := A P^T.
//
//     for j = 1, ..., n - 1, or from n - 1 down to 1
//       (x, y) := (c(j) x + s(j) y, c(j) y - s(j) x)
//
// x and y are two of the n lines of A: rows for P A, columns for A P^T. The pivot says which ones:
// j and j + 1 ("V"), 1 and j + 1 ("T"), or j and n ("B"). Each way, one of the two lines takes part
// in the next rotation as well, and so stays in registers while the others pass by.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "frame/arguments.h"
#include "frame/options.h"
#include "qlapack.h"
#include "threads/threads.h"
#include "vectors/simd.h"

namespace qlapack {
namespace {

/// The rotations in their order, and which lines they take, counted from 0.
template <class R>
struct Sequence {
  char pivot;  ///< V, T or B
  bool isForward;
  int rotations;
  const R* c;
  const R* s;

  int Step() const { return isForward ? 1 : -1; }
  int First() const { return isForward ? 0 : rotations - 1; }
  int End() const { return isForward ? rotations : -1; }
  bool Turns(int j) const { return !(c[j] == 1 && s[j] == 0); }

  /// Whether x takes part in the next rotation too, or else y.
  bool HoldsX() const { return pivot == 'T' || (pivot == 'V' && isForward); }
  /// Whether the next rotation holds the line that passes by in this one, not the same again.
  bool HandsOn() const { return pivot == 'V'; }
  int Held(int j) const { return pivot == 'V' ? j + !isForward : pivot == 'T' ? 0 : rotations; }
  int Passing(int j) const { return j + HoldsX(); }
};

/// Some rotations that follow each other, and the lines that the first one takes.
template <class R>
struct Run {
  const R* c;
  const R* s;
  int step;  ///< 1, or -1 for descending order
  int count;
  R* held;
  R* passing;
  std::ptrdiff_t lineStep;  ///< from this passing line to the next one
};

/// Where the numbers of a line lie: those of a column side by side, those of a row apart, with the
/// two parts of a complex number together.
struct SideBySide {
  static constexpr int kTogether = 1024;  // more than a vector holds
  std::ptrdiff_t operator()(std::ptrdiff_t i) const { return i; }

  static std::int64_t WidthOfNextStrip(std::int64_t left, std::int64_t widest) {
    return std::min(left, widest);
  }
};
template <int Parts>
struct Apart {
  static constexpr int kTogether = Parts;
  std::ptrdiff_t distance;
  std::ptrdiff_t operator()(std::ptrdiff_t i) const { return i / Parts * distance + i % Parts; }

  /// A narrow strip takes as long as one of medium width, so all are alike.
  static std::int64_t WidthOfNextStrip(std::int64_t left, std::int64_t widest) {
    if (left <= widest) return left;
    const std::int64_t strips = (left + widest - 1) / widest;
    return (left / Parts + strips - 1) / strips * Parts;
  }
};

/// As many numbers as fill the multiply-add units until the next rotation can begin.
template <class R, class Place>
inline constexpr int kWidestStrip = std::is_same_v<Place, SideBySide> ? 4 * kLanes<R> : 8;

/// Rotates `Count` numbers of each line. All are rounded alike, whichever vectors they are in.
template <int Count, bool HoldsX, bool HandsOn, class R, class Place>
void RotateStrip(Run<R> run, Place place) {
  constexpr int kBytes = std::min<int>(std::min(Count, Place::kTogether) * sizeof(R), kVectorBytes);
  using V = std::conditional_t<kBytes >= 16, Vector<R, kBytes>, R>;
  constexpr int kEach = sizeof(V) / sizeof(R);

  const auto load = [&](V& to, const R* line, int i) {
    std::memcpy(&to, line + place(i * kEach), sizeof(V));
  };
  const auto store = [&](const V& from, R* line, int i) {
    std::memcpy(line + place(i * kEach), &from, sizeof(V));
  };
  V h[Count / kEach];
  Unroll<Count / kEach>([&](auto i) { load(h[i], run.held, i); });
  for (; run.count > 0; --run.count) {
    const V c = *run.c - V{};
    const V s = *run.s - V{};
    Unroll<Count / kEach>([&](auto i) {
      V p;
      load(p, run.passing, i);
      const V x = HoldsX ? h[i] : p;
      const V y = HoldsX ? p : h[i];
      const V newX = Fma(s, y, c * x);
      const V newY = Fma(c, y, -s * x);
      h[i] = HoldsX != HandsOn ? newX : newY;
      store(HoldsX != HandsOn ? newY : newX, HandsOn ? run.held : run.passing, i);
    });
    if (HandsOn) run.held = run.passing;
    run.passing += run.lineStep;
    run.c += run.step;
    run.s += run.step;
  }
  Unroll<Count / kEach>([&](auto i) { store(h[i], run.held, i); });
}

/// Rotates the numbers `lanes` of each line, at most Count of them.
template <int Count, bool HoldsX, bool HandsOn, class R, class Place>
void RotateFew(Run<R> run, Place place, Range lanes) {
  constexpr int kNext = std::is_same_v<Place, SideBySide> ? Count / 2 : Count - Place::kTogether;
  if (lanes.Count() >= Count) {
    Run<R> strip = run;
    strip.held += place(lanes.begin);
    strip.passing += place(lanes.begin);
    RotateStrip<Count, HoldsX, HandsOn>(strip, place);
    lanes.begin += Count;
  }
  if constexpr (kNext > 0) {
    if (lanes.Count() > 0) RotateFew<kNext, HoldsX, HandsOn>(run, place, lanes);
  }
}

/// Rotates the numbers `lanes` of each line, in strips.
template <int Count, bool HoldsX, bool HandsOn, class R, class Place>
void RotateLanes(const Run<R>& run, Place place, Range lanes) {
  while (lanes.Count() > 0) {
    const std::int64_t width = Place::WidthOfNextStrip(lanes.Count(), Count);
    RotateFew<Count, HoldsX, HandsOn>(run, place, {lanes.begin, lanes.begin + width});
    lanes.begin += width;
  }
}

/// Applies the whole sequence to the numbers `lanes` of the lines, which lie `distance` apart. A
/// run is short enough for its lines to stay in the cache while all strips pass, and ends where a
/// rotation turns nothing: that one may not even write what it reads.
template <bool HoldsX, bool HandsOn, class R, class Place>
void RotateInRuns(const Sequence<R>& sequence, R* lines, std::ptrdiff_t distance, Place place,
                  Range lanes) {
  constexpr int kLongestRun = 32;
  const int step = sequence.Step();
  const int end = sequence.End();
  for (int j = sequence.First(); j != end;) {
    int next = j;
    while (next != end && sequence.Turns(next) && next - j != kLongestRun * step) next += step;
    if (next == j) {
      j += step;
      continue;
    }
    const Run<R> run = {sequence.c + j,
                        sequence.s + j,
                        step,
                        std::abs(next - j),
                        lines + sequence.Held(j) * distance,
                        lines + sequence.Passing(j) * distance,
                        step * distance};
    RotateLanes<kWidestStrip<R, Place>, HoldsX, HandsOn>(run, place, lanes);
    j = next;
  }
}

/// One rotation after the other: a small matrix is done before others have looked for strips.
template <class R>
void RotateRowsPlainly(const Sequence<R>& sequence, R* a, std::ptrdiff_t lda,
                       std::int64_t columns) {
  for (int j = sequence.First(); j != sequence.End(); j += sequence.Step()) {
    if (!sequence.Turns(j)) continue;
    const R c = sequence.c[j], s = sequence.s[j];
    R* x = a + std::min(sequence.Held(j), sequence.Passing(j));
    R* y = a + std::max(sequence.Held(j), sequence.Passing(j));
    for (std::int64_t i = 0; i < columns; ++i, x += lda, y += lda) {
      const R newX = Fma(s, *y, c * *x);
      *y = Fma(c, *y, -s * *x);
      *x = newX;
    }
  }
}

template <class R, class Place>
void Rotate(const Sequence<R>& sequence, R* lines, std::ptrdiff_t distance, Place place,
            Range lanes) {
  const auto rotate = sequence.HandsOn()  ? sequence.HoldsX() ? RotateInRuns<true, true, R, Place>
                                                              : RotateInRuns<false, true, R, Place>
                       : sequence.HoldsX() ? RotateInRuns<true, false, R, Place>
                                          : RotateInRuns<false, false, R, Place>;
  rotate(sequence, lines, distance, place, lanes);
}

/// How many threads pay for an m x n matrix. A small call doesn't ask how many there are.
int ThreadsFor(std::int64_t m, std::int64_t n) {
  const bool isSmall = m * n < 100000;
  if (isSmall && OrvGetThreadUsingPolicy() != ThreadPolicyAll) return 1;
  const ThreadBudget budget = AskThreadBudget();
  return TunedThreadRule(budget, isSmall ? 1 : budget.threads);
}

template <class T>
void Lasr(const char* side, const char* pivot, const char* direct, const int* m, const int* n,
          const Real<T>* c, const Real<T>* s, T* a, const int* lda) {
  if (CheckPointers<T>("LASR", {side, pivot, direct, m, n, c, s, a, lda}) != 0) return;
  const int badValue = !IsOneOf(side, "LR")     ? 1
                       : !IsOneOf(pivot, "VTB") ? 2
                       : !IsOneOf(direct, "FB") ? 3
                       : *m < 0                 ? 4
                       : *n < 0                 ? 5
                       : *lda < std::max(1, *m) ? 9
                                                : 0;
  if (badValue != 0) return ReportValue(RoutineName<T>("LASR"), badValue);
  if (*m == 0 || *n == 0) return;

  const bool isLeft = IsOneOf(side, "L");
  const Sequence<Real<T>> sequence = {IsOneOf(pivot, "V")   ? 'V'
                                      : IsOneOf(pivot, "T") ? 'T'
                                                            : 'B',
                                      IsOneOf(direct, "F"), (isLeft ? *m : *n) - 1, c, s};
  constexpr int kFewColumns = 16;
  // A rotation treats the parts of a complex number alike.
  constexpr int kParts = kIsComplex<T> ? 2 : 1;
  auto* const parts = reinterpret_cast<Real<T>*>(a);
  const std::ptrdiff_t column = std::ptrdiff_t{*lda} * kParts;
  const auto rotate = [&](Range lanes) {
    if (isLeft) {
      Rotate(sequence, parts, kParts, Apart<kParts>{column}, lanes);
    } else {
      Rotate(sequence, parts, column, SideBySide{}, lanes);
    }
  };
  const std::int64_t lanes = std::int64_t{isLeft ? *n : *m} * kParts;
  const int threads = ThreadsFor(*m, *n);
  if (threads == 1 && isLeft && !kIsComplex<T> && lanes <= kFewColumns) {
    return RotateRowsPlainly(sequence, parts, column, lanes);
  }
  if (threads == 1) return rotate({0, lanes});
  OnWorkers(threads, [&](int member, int members) {
    rotate(ShareInUnits(lanes, isLeft ? 8 : 128 / sizeof(*c), members, member));
  });
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                              \
  void letter##lasr_(const char* side, const char* pivot, const char* direct, const int* m,    \
                     const int* n, const qlapack::Real<T>* c, const qlapack::Real<T>* s, T* a, \
                     const int* lda) {                                                         \
    qlapack::Lasr(side, pivot, direct, m, n, c, s, a, lda);                                    \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
