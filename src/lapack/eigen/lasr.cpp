// ?LASR: applies a sequence of plane rotations to a matrix, A := P A or A := A P^T.
//
//     for j = 1, ..., n - 1, or from n - 1 down to 1
//       (x, y) := (c(j) x + s(j) y, c(j) y - s(j) x)
//
// x and y are two of the n lines of A: rows for P A, columns for A P^T. The pivot says which ones:
// j and j + 1 ("V"), 1 and j + 1 ("T"), or j and n ("B"). Each way, one of the two lines takes part
// in the next rotation as well, and so stays in registers while the others pass by.

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string>

#include "frame/arguments.h"
#include "frame/options.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/threads.h"
#include "vectors/simd.h"
#include "vectors/vector_tile.h"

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

/// Calls work(run) for all rotations. A run ends where a rotation turns nothing: that one may not
/// even write what it reads.
template <class R, class Work>
void ForEachRun(const Sequence<R>& sequence, int longest, R* lines, std::ptrdiff_t distance,
                Work work) {
  const int step = sequence.Step();
  const int end = sequence.End();
  for (int j = sequence.First(); j != end;) {
    int next = j;
    while (next != end && sequence.Turns(next) && std::abs(next - j) != longest) next += step;
    if (next == j) {
      j += step;
      continue;
    }
    work(Run<R>{sequence.c + j, sequence.s + j, step, std::abs(next - j),
                lines + sequence.Held(j) * distance, lines + sequence.Passing(j) * distance,
                step * distance});
    j = next;
  }
}

/// Neighbouring numbers of a line, as many as a vector of that size holds.
template <class R, int bytes>
struct Neighbours {
  using V = Vector<R, bytes>;
  static V Get(const R* from) { return Load<R, bytes>(from); }
  static void Put(R* to, V x) { Store<R, bytes>(to, x); }
};

/// A number of a matrix, whose parts are rotated at once.
template <class T>
struct OneNumber : Neighbours<Real<T>, sizeof(T)> {};
template <>
struct OneNumber<std::complex<float>> {
  using V = Vector<float>;
  static V Get(const float* from) {
    double pair;  // moved as one number
    std::memcpy(&pair, from, sizeof pair);
    return reinterpret_cast<V>(Vector<double>{pair});
  }
  static void Put(float* to, V x) {
    const double pair = reinterpret_cast<Vector<double>>(x)[0];
    std::memcpy(to, &pair, sizeof pair);
  }
};

/// Rotates `Count` elements of each line, which lie `distance` numbers apart. All are rounded
/// alike, whatever they are.
template <class Element, int Count, bool HoldsX, bool HandsOn, class R>
[[gnu::always_inline]] inline void RotateElements(Run<R> run, std::ptrdiff_t distance) {
  using V = typename Element::V;
  V h[Count];
  Unroll<Count>([&](auto i) { h[i] = Element::Get(run.held + i * distance); });
  for (; run.count > 0; --run.count) {
    const V c = *run.c - V{};
    const V s = *run.s - V{};
    Unroll<Count>([&](auto i) {
      const V p = Element::Get(run.passing + i * distance);
      const V x = HoldsX ? h[i] : p;
      const V y = HoldsX ? p : h[i];
      const V newX = Fma(s, y, c * x);
      const V newY = Fma(c, y, -s * x);
      h[i] = HoldsX != HandsOn ? newX : newY;
      Element::Put((HandsOn ? run.held : run.passing) + i * distance,
                   HoldsX != HandsOn ? newY : newX);
    });
    if (HandsOn) run.held = run.passing;
    run.passing += run.lineStep;
    run.c += run.step;
    run.s += run.step;
  }
  Unroll<Count>([&](auto i) { Element::Put(run.held + i * distance, h[i]); });
}

// ---- columns, and rows as columns of a copy --------------------------------------------------

/// The lines of a run stay in the cache while all strips pass.
constexpr int kLongestRun = 32;

/// As many numbers as fill the multiply-add units until the next rotation can begin.
template <class R>
constexpr int kWidestStrip = 4 * kLanes<R>;

/// Rotates the numbers of each line from `first` on, in strips.
template <bool HoldsX, bool HandsOn, int Widest, class R>
void RotateColumns(const Run<R>& run, std::int64_t first, std::int64_t end) {
  constexpr int kBytes = std::min<int>(Widest * sizeof(R), kVectorBytes);
  constexpr int kEach = kBytes >= 16 ? kBytes / sizeof(R) : 1;
  for (; end - first >= Widest; first += Widest) {
    Run<R> strip = run;
    strip.held += first;
    strip.passing += first;
    RotateElements<Neighbours<R, kEach * sizeof(R)>, Widest / kEach, HoldsX, HandsOn>(strip, kEach);
  }
  if constexpr (Widest > 1) {
    if (first < end) RotateColumns<HoldsX, HandsOn, Widest / 2>(run, first, end);
  }
}

/// Rotates at most a strip of each row as columns of a copy, where the numbers fill whole vectors.
template <class T, bool HoldsX, bool HandsOn>
void RotateCopyOfRows(const Run<Real<T>>& run, std::int64_t lda, std::int64_t columns) {
  using R = Real<T>;
  alignas(64) std::byte room[(kLongestRun + 1) * kWidestStrip<R> * sizeof(R)];
  T* const copy = reinterpret_cast<T*>(room);
  // The copies of passing rows stand in the order in which they pass.
  T* const held = reinterpret_cast<T*>(run.held);
  T* const passing = reinterpret_cast<T*>(run.passing) - (run.step < 0 ? run.count - 1 : 0);
  T* const copyOfPassing = copy + columns * (run.step < 0 ? run.count : 1);
  const std::int64_t next = run.step * columns;

  TransposeBlock<T, kVectorBytes>(1, columns, held, lda, copy, columns);
  TransposeBlock<T, kVectorBytes>(run.count, columns, passing, lda, copyOfPassing, next);
  const std::int64_t numbers = columns * sizeof(T) / sizeof(R);
  Run<R> ofCopy = run;
  ofCopy.held = reinterpret_cast<R*>(copy);
  ofCopy.passing = ofCopy.held + numbers;
  ofCopy.lineStep = numbers;
  RotateColumns<HoldsX, HandsOn, kWidestStrip<R>>(ofCopy, 0, numbers);
  TransposeBlock<T, kVectorBytes>(columns, 1, copy, columns, held, lda);
  TransposeBlock<T, kVectorBytes>(columns, run.count, copyOfPassing, next, passing, lda);
}

// ---- rows where they are ---------------------------------------------------------------------

/// Rotates the elements of each row from column `first` on, some columns at a time.
template <class T, bool HoldsX, bool HandsOn, int Widest = 8>
void RotateRows(const Run<Real<T>>& run, std::int64_t lda, std::int64_t first, std::int64_t end) {
  const std::ptrdiff_t distance = lda * (sizeof(T) / sizeof(Real<T>));
  for (; end - first >= Widest; first += Widest) {
    Run<Real<T>> group = run;
    group.held += first * distance;
    group.passing += first * distance;
    RotateElements<OneNumber<T>, Widest, HoldsX, HandsOn>(group, distance);
  }
  if constexpr (Widest > 1) {
    if (first < end) RotateRows<T, HoldsX, HandsOn, Widest - 1>(run, lda, first, end);
  }
}

// ---- all -------------------------------------------------------------------------------------

/// Rotates all lines of a part of the matrix, which begins with `a`.
template <class T, bool HoldsX, bool HandsOn>
void Rotate(const Sequence<Real<T>>& sequence, bool isLeft, T* a, std::int64_t lda,
            std::int64_t elements) {
  using R = Real<T>;
  constexpr int kParts = sizeof(T) / sizeof(R);
  constexpr int kFewColumns = 20, kFewRows = 8;  // a copy takes longer than it saves
  R* const lines = reinterpret_cast<R*>(a);
  if (!isLeft) {
    ForEachRun(sequence, kLongestRun, lines, lda * kParts, [&](const Run<R>& run) {
      RotateColumns<HoldsX, HandsOn, kWidestStrip<R>>(run, 0, elements * kParts);
    });
  } else if (elements <= kFewColumns || sequence.rotations < kFewRows) {
    ForEachRun(sequence, sequence.rotations, lines, kParts,
               [&](const Run<R>& run) { RotateRows<T, HoldsX, HandsOn>(run, lda, 0, elements); });
  } else {
    constexpr std::int64_t kStrip = kWidestStrip<R> / kParts;
    for (std::int64_t i = 0; i < elements; i += kStrip) {
      ForEachRun(sequence, kLongestRun, lines + i * lda * kParts, kParts, [&](const Run<R>& run) {
        RotateCopyOfRows<T, HoldsX, HandsOn>(run, lda, std::min(elements - i, kStrip));
      });
    }
  }
}

template <class T>
void Rotate(const Sequence<Real<T>>& sequence, bool isLeft, T* a, std::int64_t lda,
            std::int64_t elements) {
  const auto rotate = sequence.HandsOn()
                          ? sequence.HoldsX() ? Rotate<T, true, true> : Rotate<T, false, true>
                      : sequence.HoldsX() ? Rotate<T, true, false>
                                          : Rotate<T, false, false>;
  rotate(sequence, isLeft, a, lda, elements);
}

/// How many threads pay for an m x n matrix: from the right, one is as fast as the caches are. A
/// small call doesn't ask how many there are.
int ThreadsFor(bool isLeft, std::int64_t m, std::int64_t n) {
  const bool isSmall = m * n < (isLeft ? 100'000 : 1'000'000);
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
  const std::int64_t elements = isLeft ? *n : *m;
  const AloneIfShort scope(WorkOfCall<T>{.elements = 1.0 * *m * *n});
  const int threads = ThreadsFor(isLeft, *m, *n);
  if (threads == 1) return Rotate(sequence, isLeft, a, *lda, elements);
  OnWorkers(threads, [&](int member, int members) {
    const Range mine = ShareInUnits(elements, 128 / sizeof(T), members, member);
    Rotate(sequence, isLeft, a + mine.begin * (isLeft ? *lda : 1), *lda, mine.Count());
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
