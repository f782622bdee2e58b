#pragma once

#include "lapack/reduction/sb2st.h"
#include "threads/shared_steps.h"
#include "tiles/view.h"

namespace qlapack {

/// The elements that MultiplyBySweeps needs.
template <class T>
std::int64_t RoomForSweeps(int n, int band, int groupWidth, int threads);

/// Q := Q H(1) H(2) ... with all reflectors of the sweeps, of which `groupWidth` neighbouring ones,
/// at most as many as the band is wide, are applied as one. The steps have a share for each thread.
template <class T>
void MultiplyBySweeps(const View<T>& q, const SweepReflectors<T>& reflectors, int band,
                      int groupWidth, int threads, SharedSteps& steps, T* room);

}  // namespace qlapack
