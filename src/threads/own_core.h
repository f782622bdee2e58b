// One core for each member of a team that works.
//
// Linux often wakes several members on one core, most often the caller's, while threads of the BLAS
// still wait on the others. They would take turns there, for milliseconds each, and everybody would
// wait for what one of them has begun. So only one of them takes tasks. The others give the core
// back until he has finished, or until Linux moves them.
#pragma once

#include <pthread.h>
#include <sched.h>

#include <atomic>

namespace qlapack {

class OwnCore {
 public:
  /// Marks the core of the calling thread as its own, unless another one works there.
  static bool Take() {
    Mark& here = marks_[sched_getcpu() % kCores];
    if (&here == Mine()) return true;
    if (here.takenIn.exchange(forks_) == forks_) return false;
    Leave();
    Mine() = &here;
    return true;
  }

  /// Returns when the calling thread may take a task. Who still has the core after many yields
  /// shares it with nobody, whatever the mark says: its owner has been moved, or waits.
  static void Await() {
    for (int yields = 0; yields < kMostYields && !Take(); ++yields) sched_yield();
  }

  /// Before the calling thread waits for others: they may need its core.
  static void Leave() {
    if (Mine() == nullptr) return;
    Mine()->takenIn = 0;
    Mine() = nullptr;
  }

 private:
  struct alignas(128) Mark {
    std::atomic<int> takenIn;  ///< forks_ as it was then, or 0
  };

  static Mark*& Mine() {
    static thread_local Mark* mine = nullptr;
    return mine;
  }

  static constexpr int kMostYields = 300;
  static constexpr int kCores = 1024;
  static Mark marks_[kCores];

  /// Counts how often this process was forked from another one: owners don't come along.
  static inline constinit std::atomic<int> forks_ = 1;
  static inline const int watchingForks_ = pthread_atfork(nullptr, nullptr, [] { ++forks_; });
};

inline constinit OwnCore::Mark OwnCore::marks_[kCores] = {};

}  // namespace qlapack
