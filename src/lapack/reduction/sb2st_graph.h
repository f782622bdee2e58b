// The order of work in which a band matrix becomes tridiagonal.
//
// Sweep s takes column s to its final form. That makes a bulge below, which the sweep chases down
// the band: its step k works on as many columns as the band is wide, from s + 1 + k * band on.
// The next sweep may follow two steps behind, and so on.
#pragma once

#include <algorithm>

#include "threads/task_graph.h"

namespace qlapack {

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

  /// Does the work of one of several members, all of whom have to call this: calls run(task) for
  /// each task in its parts.
  template <class Run>
  void Work(int member, int members, Run run) {
    int open = 0;
    for (int part = member; part < parts_; part += members) ++open;
    for (Idle idle; open > 0; idle()) {
      for (int part = member; part < parts_; part += members) {
        const int sweep = passed_[part].Load();
        if (!IsReady(part, sweep)) continue;
        const int first = part * stepsOfPart_;
        run(SweepTask{sweep, part, first, std::min(first + stepsOfPart_, Steps(sweep))});
        passed_[part].Store(sweep + 1);
        if (sweep + 1 == SweepsThrough(part)) --open;
        idle = Idle();
      }
    }
  }

 private:
  int Steps(int sweep) const { return (sweeps_ - sweep + band_ - 1) / band_; }

  /// The later sweeps end before they come to the last parts.
  int SweepsThrough(int part) const { return sweeps_ - part * stepsOfPart_ * band_; }

  bool IsReady(int part, int sweep) const {
    if (sweep == SweepsThrough(part)) return false;
    if (part > 0 && passed_[part - 1].Load() <= sweep) return false;
    return part + 1 == parts_ ||
           passed_[part + 1].Load() >= std::min(sweep, SweepsThrough(part + 1));
  }

  const int sweeps_;
  const int band_;
  const int stepsOfPart_;
  const int parts_;
  const Buffer<SharedCounter> passed_;  // the sweeps that have left each part
};

}  // namespace qlapack
