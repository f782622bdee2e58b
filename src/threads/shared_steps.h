#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Work in steps, of which each needs all of the one before. Every member of a team has a share of
/// each step. On a busy machine some members may have no core for milliseconds: then those who wait
/// do their shares, and the late ones go on with the step that they find.
///
///     SharedSteps steps(shares);             // check IsAllocated()
///     OnWorkers(shares, [&](int member, int members) {
///       auto next = steps.For(member, members);
///       next([&](int share) { ... });        // may read what all shares of the last step wrote
///       next([&](int share) { ... });
///     });
///
/// Whoever does a share has to find all that it needs in shared memory. How many steps there are
/// may follow from data, if these stay as they are until all members have gone by.
class SharedSteps {
 public:
  explicit SharedSteps(int shares)
      : shares_(shares), counters_(AllocateZeroed<SharedCounter>(CountersFor(shares))) {}
  bool IsAllocated() const { return counters_ != nullptr; }

  class Member {
   public:
    /// `counters` begin as zeros. Other work in steps, with other shares, may have used them: then
    /// this one begins with the step that follows.
    Member(SharedCounter* counters, int shares, int member, int members, int step = 0)
        : counters_(counters), shares_(shares), member_(member), members_(members), step_(step) {}

    /// Returns when the next step is over.
    template <class Work>
    void operator()(Work work) {
      const int step = step_++;
      for (int i = member_; i < shares_; i += members_) Do(step, i, work);
      const Activity waiting(activity::kWaiting);
      int passes = isAnyoneLate_ ? kPatience : 0;
      for (Idle idle; Over(counters_).Load() <= step; idle()) {
        if (++passes < kPatience) continue;
        isAnyoneLate_ = false;
        for (int i = 1; i < shares_; ++i) {
          isAnyoneLate_ |= Do(step, (member_ + i) % shares_, work);
        }
        passes = 0;
      }
    }

   private:
    /// Some microseconds: longer than those take that are at work.
    static constexpr int kPatience = 150;

    /// Does a share unless someone has taken it.
    template <class Work>
    bool Do(int step, int share, Work& work) {
      SharedCounter& next = counters_[2 + share];  // the first step in which nobody has taken it
      const int free = next.Load();
      if (free > step || !next.Exchange(free, step + 1)) return false;
      work(share);
      SharedCounter& done = counters_[0];  // the shares of this step
      if (done.Increment() == shares_) {
        done.Store(0);
        Over(counters_).Store(step + 1);
      }
      return true;
    }

    SharedCounter* const counters_;
    const int shares_;
    const int member_;
    const int members_;
    int step_;
    bool isAnyoneLate_ = false;
  };

  Member For(int member, int members) { return {counters_.get(), shares_, member, members}; }

  static constexpr int CountersFor(int shares) { return 2 + shares; }
  /// So many steps are over.
  static SharedCounter& Over(SharedCounter* counters) { return counters[1]; }

 private:
  const int shares_;
  const Buffer<SharedCounter> counters_;
};

}  // namespace qlapack
