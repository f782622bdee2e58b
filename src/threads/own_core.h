// One core for each member of a team that works.
//
// Linux often wakes several members on one core, most often the caller's, while threads of the BLAS
// still wait on the others. They would take turns there, for milliseconds each, and everybody would
// wait for what one of them has begun. So only one of them takes tasks. The others give the core
// back until he has finished, or until Linux moves them.
#pragma once

#include <sched.h>

#include <atomic>

namespace qlapack {

class OwnCore {
 public:
  /// Marks the core of the calling thread as its own, unless another one works there.
  static bool Take(bool isAbandoned = false) {
    Mark& here = marks_[sched_getcpu() % kCores];
    if (&here == Mine()) return true;
    if (here.isTaken.exchange(true) && !isAbandoned) return false;
    Leave();
    Mine() = &here;
    return true;
  }

  /// Returns when the calling thread may take a task. Who still has the core after many yields
  /// shares it with nobody, whatever the mark says: its owner has been moved, waits, or stayed
  /// behind when this process was forked.
  static void Await() {
    for (int yields = 0; !Take(yields >= kMostYields); ++yields) sched_yield();
  }

  /// Before the calling thread waits for others: they may need its core.
  static void Leave() {
    if (Mine() == nullptr) return;
    Mine()->isTaken = false;
    Mine() = nullptr;
  }

 private:
  struct alignas(128) Mark {
    std::atomic<bool> isTaken;
  };

  static Mark*& Mine() {
    static thread_local Mark* mine = nullptr;
    return mine;
  }

  static constexpr int kMostYields = 300;
  static constexpr int kCores = 1024;
  static Mark marks_[kCores];
};

inline constinit OwnCore::Mark OwnCore::marks_[kCores] = {};

}  // namespace qlapack
