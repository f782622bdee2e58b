#pragma once

#include <omp.h>

/// From now on the calling thread works alone: whatever it calls gets no further threads from
/// OpenMP, be it this library, the BLAS or a function of the program's own. Inside a parallel
/// region that ends with the region.
inline void WorkAlone() {
  omp_set_num_threads(1);                             // for those who ask how many there are
  omp_set_max_active_levels(omp_get_active_level());  // for those who open a region unasked
}
