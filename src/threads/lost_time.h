#pragma once

#include <omp.h>

#include <ctime>

namespace qlapack {

/// How long the calling thread has been without a core since a moment.
class LostTime {
 public:
  explicit LostTime(double since) : since_(since) {}

  double Since() const { return since_; }

  /// In seconds, until `now`.
  double Until(double now) const { return now - since_ - (ProcessorTime() - had_); }

 private:
  static double ProcessorTime() {
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec + 1e-9 * time.tv_nsec;
  }

  const double since_;
  const double had_ = ProcessorTime();
};

}  // namespace qlapack
