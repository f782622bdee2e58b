#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Work in steps, of which each needs all of the one before. Every member of a team has a share of
/// each step. On a busy machine some members may have no core for milliseconds: then those who wait
/// do their shares, and the late ones go on with the step that they find.
///
///     SharedSteps steps(shares);             // check IsAllocated()
///     OnTeam(shares, [&](int member, int members) {
///       auto next = steps.For(member, members);
///       next([&](int share) { ... });        // may read what all shares of the last step wrote
///       next([&](int share) { ... });
///     });
///
/// Whoever does a share has to find all that it needs in shared memory.
class SharedSteps {
 public:
  explicit SharedSteps(int shares)
      : shares_(shares), counters_(AllocateZeroed<SharedCounter>(shares + 2)) {}
  bool IsAllocated() const { return counters_ != nullptr; }

  class Member {
   public:
    Member(SharedSteps& steps, int member, int members)
        : steps_(steps), member_(member), members_(members) {}

    /// Returns when the next step is over.
    template <class Work>
    void operator()(Work work) {
      const int step = step_++;
      for (int i = member_; i < steps_.shares_; i += members_) steps_.Do(step, i, work);
      OwnCore::Leave();
      const Activity waiting(activity::kWaiting);
      int passes = isAnyoneLate_ ? kPatience : 0;
      for (Idle idle; steps_.Over().Load() <= step; idle()) {
        if (++passes < kPatience) continue;
        isAnyoneLate_ = false;
        for (int i = 1; i < steps_.shares_; ++i) {
          isAnyoneLate_ |= steps_.Do(step, (member_ + i) % steps_.shares_, work);
        }
        passes = 0;
      }
    }

   private:
    /// Some microseconds: longer than those take that are at work.
    static constexpr int kPatience = 150;

    SharedSteps& steps_;
    const int member_;
    const int members_;
    int step_ = 0;
    bool isAnyoneLate_ = false;
  };

  Member For(int member, int members) { return {*this, member, members}; }

 private:
  /// Does a share unless someone has taken it.
  template <class Work>
  bool Do(int step, int share, Work& work) {
    if (Taken(share).Load() != step || !Taken(share).Exchange(step, step + 1)) return false;
    work(share);
    if (Done().Increment() == (step + 1) * shares_) Over().Store(step + 1);
    return true;
  }

  SharedCounter& Taken(int share) { return counters_[share]; }  ///< in how many steps
  SharedCounter& Done() { return counters_[shares_]; }          ///< the shares of all steps
  SharedCounter& Over() { return counters_[shares_ + 1]; }      ///< the steps

  const int shares_;
  const Buffer<SharedCounter> counters_;
};

}  // namespace qlapack
