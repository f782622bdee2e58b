#pragma once

#include <sched.h>

/// What a thread does between two looks at a word that another thread will change: it pauses, and
/// after some passes gives its core away, since the other thread may be waiting for one.
class Idle {
 public:
  void operator()() {
    if (IsLong()) {
      sched_yield();
    } else {
      ++passes_;
      Pause();
    }
  }

  /// Whether the time for pauses is over.
  bool IsLong() const { return passes_ == kPassesBeforeYield; }

 private:
  /// Time for many a task to end. Linux puts a thread that yields behind all others on its core for
  /// several milliseconds, even behind those of the lowest priority.
  static constexpr int kPassesBeforeYield = 5000;

  static void Pause() {
#if defined(__aarch64__)
    asm volatile("isb" ::: "memory");  // "yield" takes no time on most cores
#elif defined(__x86_64__)
    __builtin_ia32_pause();
#endif
  }

  int passes_ = 0;
};
