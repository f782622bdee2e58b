// The order of work in which a band matrix becomes tridiagonal.
//
// Sweep s takes column s to its final form. That makes a bulge below, which the sweep chases down
// the band: its step k works on as many columns as the band is wide, from s + 1 + k * band on.
// The next sweep may follow two steps behind, and so on.
#pragma once

#include <algorithm>

#include "threads/task_graph.h"

namespace qlapack {

/// Step k of a sweep.
struct SweepStep {
  int sweep;
  int k;
};

/// Hands out groups of neighbouring sweeps, the first ones first. A thread takes its group down the
/// band in one go: round r is step r of the first sweep, r - 2 of the second one, and so on. So the
/// columns that a sweep leaves are still in the thread's cache when the next one comes.
///
/// Each group counts its finished rounds, and waits for the one before it only. The first
/// unfinished group never waits: any number of threads comes to the end.
class Sb2stDag {
 public:
  /// For a matrix of order n. Check IsAllocated() before use.
  Sb2stDag(int n, int band, int groupWidth)
      : sweeps_(n - 1),
        band_(band),
        width_(groupWidth),
        groups_((sweeps_ + width_ - 1) / width_),
        rounds_(AllocateZeroed<SharedCounter>(groups_ + 1)) {}
  bool IsAllocated() const { return rounds_ != nullptr; }

  /// The steps of a sweep.
  int Steps(int sweep) const { return (sweeps_ - sweep + band_ - 1) / band_; }

  /// Takes part in the work until no group is left: calls run(step) for each step that falls to the
  /// calling thread.
  template <class Run>
  void Work(Run run) {
    for (int group; (group = next_.Increment() - 1) < groups_;) {
      for (int round = 0; round < Rounds(group); ++round) {
        WaitForTurn(group, round);
        for (int i = 0; i < Width(group) && 2 * i <= round; ++i) {
          const SweepStep step = {group * width_ + i, round - 2 * i};
          if (step.k < Steps(step.sweep)) run(step);
        }
        rounds_[group].Store(round + 1);
      }
    }
  }

 private:
  int Width(int group) const { return std::min(width_, sweeps_ - group * width_); }

  /// The last sweep of a group is also the last one to end.
  int Rounds(int group) const {
    const int behind = Width(group) - 1;
    return Steps(group * width_ + behind) + 2 * behind;
  }

  /// Step r of a sweep touches the last column of step r + 1 of the sweep before it.
  void WaitForTurn(int group, int round) const {
    if (group == 0) return;
    const int needed = std::min(round + 2 * width_, Rounds(group - 1));
    for (Idle idle; rounds_[group - 1].Load() < needed;) idle();
  }

  const int sweeps_;
  const int band_;
  const int width_;
  const int groups_;
  const Buffer<SharedCounter> rounds_;  // the finished ones of each group
  SharedCounter next_;
};

}  // namespace qlapack
