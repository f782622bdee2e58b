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
      : shares_(shares), done_(AllocateZeroed<SharedCounter>(shares)) {}
  bool IsAllocated() const { return done_ != nullptr; }

  class Member {
   public:
    Member(SharedSteps& steps, int member, int members)
        : steps_(steps), member_(member), members_(members) {}

    /// Returns when the next step is over.
    template <class Work>
    void operator()(Work work) {
      const int step = step_++;
      for (int i = member_; i < steps_.shares_; i += members_) steps_.Do(step, i, work);
      int passes = isAnyoneLate_ ? kPatience : 0;
      for (Idle idle; !steps_.IsOver(step); idle()) {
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
    int& word = done_[share].word;
    if (step::Value(word) != step || !step::Claim(word, step)) return false;
    work(share);
    step::Finish(word, step);
    return true;
  }

  bool IsOver(int step) const {
    for (int share = 0; share < shares_; ++share) {
      if (step::Applied(done_[share].Load()) <= step) return false;
    }
    return true;
  }

  const int shares_;
  const Buffer<SharedCounter> done_;  ///< the steps of each share, so that no word is everyone's
};

}  // namespace qlapack
