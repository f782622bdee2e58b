// The regions of a call, joined to one.
//
// A region ends when the last of its threads has had a core. Beside a busy program that takes some
// milliseconds, each time. So a call that opens several regions, one after the other, opens a
// single one around them. Its thread goes on by itself there. Where it would open a region, it
// hands the work out to the members, who wait for it; who comes late finds it done.
#pragma once

#include "threads/shared_steps.h"

namespace qlapack {

class OneRegion final : public RegionOfCall {
 public:
  explicit OneRegion(int threads) : threads_(threads), steps_(threads) {}
  bool IsAllocated() const { return steps_.IsAllocated(); }

  /// What the members do: the first one makes the call.
  template <class Call>
  void Join(int member, int members, const Call& call) {
    auto next = steps_.For(member, members);
    if (member > 0) return Serve(next);
    members_ = members;
    next_ = &next;
    Resume();
    call();
    Pause();
    handedOut_.Store(kOver);
  }

  void Run(int threads, Work work, const void* data) override {
    work_ = work;
    data_ = data;
    working_ = std::min(threads, members_);
    Pause();
    handedOut_.Increment();
    DoStep(*next_);
    Resume();
  }

 private:
  static constexpr int kOver = -1;

  /// From now on the calling thread may ask for threads.
  void Resume() {
    omp_set_num_threads(threads_);
    omp_set_max_active_levels(omp_get_active_level() + 1);
    Current() = this;
  }
  void Pause() {
    Current() = nullptr;
    WorkAlone();
  }

  void Serve(SharedSteps::Member& next) {
    const Activity waiting(activity::kWaiting);
    int done = 0;
    for (Idle idle;; idle()) {
      const int handedOut = handedOut_.Load();
      if (handedOut == kOver) return;
      if (handedOut == done) continue;
      for (; done < handedOut; ++done) DoStep(next);
      idle = Idle();
    }
  }

  void DoStep(SharedSteps::Member& next) {
    next([this](int share) {
      if (share < working_) work_(data_, share, working_);
    });
  }

  const int threads_;
  SharedSteps steps_;
  SharedSteps::Member* next_ = nullptr;  ///< the caller's
  int members_ = 0;
  SharedCounter handedOut_;  ///< so many pieces of work, or kOver

  // The last one:
  Work work_ = nullptr;
  const void* data_ = nullptr;
  int working_ = 0;
};

/// Makes the call with all of its regions joined.
template <class Call>
[[gnu::noinline]] void JoinRegionsOf(int mostThreads, const Call& call) {
  const bool isJoined = RegionOfCall::Current() != nullptr;
  const int threads = isJoined ? 1 : std::min(mostThreads, AskThreads());
  if (threads == 1) return call();
  OneRegion region(threads);
  if (!region.IsAllocated()) return call();
  OnWorkers(threads, [&](int member, int members) { region.Join(member, members, call); });
}

/// The same where the call would open several, and not for one thread: to open a region for nothing
/// costs more. The members meet after each piece of work, so there should be no more of them than
/// some piece can use.
template <class Call>
[[gnu::always_inline]] inline void InOneRegion(int mostThreads, const Call& call) {
  mostThreads > 1 ? JoinRegionsOf(mostThreads, call) : call();
}

}  // namespace qlapack
