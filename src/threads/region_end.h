#pragma once

#include <omp.h>

#include <atomic>

#include "threads/lost_time.h"

namespace qlapack {

/// The end of one region. Each member reaches it when it has done its part. If the others often
/// wait for one that had no core, the standing team is called in.
class RegionEnd {
 public:
  double Begin() const { return begin_; }
  void Reach(const LostTime& lost);

 private:
  const double begin_ = omp_get_wtime();
  std::atomic<int> members_ = 0;  ///< so many are there
  std::atomic<double> half_ = 0;  ///< when half of them were
};

}  // namespace qlapack
