#pragma once

#include <omp.h>

/// From now on the calling thread works alone: whatever it calls gets no further threads from
/// OpenMP, be it this library, the BLAS or a function of the program's own. Inside a parallel
/// region that ends with the region.
inline void WorkAlone() {
  omp_set_num_threads(1);                             // for those who ask how many there are
  omp_set_max_active_levels(omp_get_active_level());  // for those who open a region unasked
}

/// The same to the end of a scope.
class Alone {
 public:
  Alone() { WorkAlone(); }
  ~Alone() {
    omp_set_num_threads(threads_);
    omp_set_max_active_levels(levels_);
  }
  Alone(const Alone&) = delete;

 private:
  const int threads_ = omp_get_max_threads();
  const int levels_ = omp_get_max_active_levels();
};
