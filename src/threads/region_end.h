// How OpenMP's idle threads wait for the next region.
//
// They keep their cores for some milliseconds: the next region begins at once, but whoever else
// needs a core waits. GNU's runtime lets them sleep soon while it has more threads than there are
// processors. So others that only sleep are started to bring that about, as a region ends:
//
//     for good          if the BLAS has threads of its own
//     for a second      if several in a row ended late, as some member had no core
// Not sooner: to wake them for each region of a BLAS on OpenMP can take longer than its work.
// What the user sets by OMP_WAIT_POLICY or GOMP_SPINCOUNT holds.
#pragma once

#include <omp.h>

#include <atomic>

namespace qlapack {

/// The end of one region. Each member reaches it when it has done its part.
class RegionEnd {
 public:
  void Reach();

 private:
  std::atomic<int> members_ = 0;       ///< so many are there
  std::atomic<double> allButOne_ = 0;  ///< when all but the last one were
};

/// Whether idle threads sleep now, or in all of this process's life.
bool DoIdleThreadsSleep();
bool DoIdleThreadsAlwaysSleep();

}  // namespace qlapack
