// The order of work in which a band matrix becomes tridiagonal.
//
// Sweep s takes column s to its final form. That makes a bulge below, which the sweep chases down
// the band: its step k works on as many columns as the band is wide, from s + 1 + k * band on.
// The next sweep may follow two steps behind, and so on.
#pragma once

#include <algorithm>
#include <chrono>

#include "threads/task_graph.h"

namespace qlapack {

/// The steps in which a sweep gets down so many rows.
inline int StepsOfSweep(int rows, int band) {
  return rows / band + (rows % band != 0 && (rows < 0) == (band < 0));
}

/// out[i] := (start - i decrement) / divisor, rounded up, for i < count: the steps of sweeps that
/// begin `decrement` rows apart. Returns 0, or -1 if the divisor is 0.
inline int Sb2stFillSteps(int start, int count, int divisor, int decrement, int* out) {
  if (divisor == 0) return -1;
  for (int i = 0; i < count; ++i) out[i] = StepsOfSweep(start - i * decrement, divisor);
  return 0;
}

/// The steps first, ..., end - 1 of a sweep.
struct SweepTask {
  int sweep;
  int part;
  int first;
  int end;
};

/// Cuts the way down the band in parts of some steps. Each part belongs to one thread, in whose
/// cache its columns stay while the sweeps pass through, and counts those that have. A part may be
/// entered by the sweep that has left the one before, once the last sweep has left the one behind.
/// On a busy machine a thread may have no core for milliseconds: then others work on its parts.
class Sb2stDag {
 public:
  /// For a matrix of order n. Check IsAllocated() before use.
  Sb2stDag(int n, int band, int stepsOfPart)
      : sweeps_(n - 1),
        band_(band),
        stepsOfPart_(stepsOfPart),
        parts_((Steps(0) + stepsOfPart - 1) / stepsOfPart),
        passed_(AllocateZeroed<SharedCounter>(parts_ + 1)) {}
  bool IsAllocated() const { return passed_ != nullptr; }
  int Parts() const { return parts_; }

  /// Works until all is done, as one of several members: calls run(task) for each task that it
  /// takes.
  ///
  /// Who lost its core in the middle of a task has held up all others. It will again, so for a
  /// while it only does what nobody else does.
  template <class Run>
  void Work(int member, int members, Run run) {
    if (members == 1) return WorkAlone(run);
    Clock::time_point restsUntil = {};
    bool isAnyoneLate = false;
    int passes = 0;
    for (Idle idle; Passed(0) < SweepsThrough(0); idle()) {
      const auto begin = Clock::now();
      const bool rests = begin < restsUntil;
      bool hasWorked = false;
      for (int part = member; part < parts_ && !rests; part += members) hasWorked |= Try(part, run);
      if (!hasWorked && ++passes > (isAnyoneLate && !rests ? kShortPatience : kPatience)) {
        for (int part = 0; part < parts_ && !hasWorked; ++part) hasWorked = Try(part, run);
        isAnyoneLate = hasWorked;
        passes = 0;
      }
      if (!hasWorked) continue;
      idle = Idle();
      const auto end = Clock::now();
      if (end - begin > kLong) restsUntil = end + kRest;
    }
  }

 private:
  using Clock = std::chrono::steady_clock;

  /// Longer than a task takes.
  static constexpr int kPatience = 1000;
  static constexpr int kShortPatience = 20;
  static constexpr std::chrono::milliseconds kLong{1}, kRest{50};

  int Steps(int sweep) const { return StepsOfSweep(sweeps_ - sweep, band_); }

  /// The later sweeps end before they come to the last parts. So the first part is done last.
  int SweepsThrough(int part) const { return sweeps_ - part * stepsOfPart_ * band_; }
  int Passed(int part) const { return step::Applied(passed_[part].Load()); }

  /// Nobody is held up, so no clock is asked: that takes longer than the steps of a small matrix.
  template <class Run>
  void WorkAlone(Run& run) {
    while (Passed(0) < SweepsThrough(0)) {
      for (int part = 0; part < parts_; ++part) Try(part, run);
    }
  }

  /// Does the next task of a part, unless it isn't ready or someone else does it.
  template <class Run>
  bool Try(int part, Run& run) {
    const int sweep = passed_[part].Load();
    if (sweep < 0 || !IsReady(part, sweep) || !step::Claim(passed_[part].word, sweep)) return false;
    const int first = part * stepsOfPart_;
    run(SweepTask{sweep, part, first, std::min(first + stepsOfPart_, Steps(sweep))});
    step::Finish(passed_[part].word, sweep);
    return true;
  }

  bool IsReady(int part, int sweep) const {
    if (sweep == SweepsThrough(part)) return false;
    if (part > 0 && Passed(part - 1) <= sweep) return false;
    return part + 1 == parts_ || Passed(part + 1) >= std::min(sweep, SweepsThrough(part + 1));
  }

  const int sweeps_;
  const int band_;
  const int stepsOfPart_;
  const int parts_;
  const Buffer<SharedCounter> passed_;  // words of steps: the sweeps that have left each part
};

}  // namespace qlapack
