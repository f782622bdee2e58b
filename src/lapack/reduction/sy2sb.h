// The first stage of the reduction in two: a Hermitian matrix becomes a band matrix.
#pragma once

#include "lapack/reduction/sb2st.h"
#include "threads/shared_steps.h"
#include "tiles/view.h"

namespace qlapack {

/// The elements that ReduceToBand needs.
template <class T>
std::int64_t RoomForBand(int n, int band, int threads);

/// A = Q B Q^H, where Q leaves the first `band` elements of a vector alone. The matrix is the lower
/// triangle of A as seen; there the reflectors of Q take the place of what lies below the band.
///
/// If `q` isn't NULL, it also receives the reflectors, n - band of them, n elements apart, as
/// ?GEQRF would leave those of Q's last n - band rows and columns. The steps have a share for each
/// thread.
template <class T>
void ReduceToBand(const View<T>& a, const BandMatrix<T>& b, T* tau, T* q, int threads,
                  SharedSteps& steps, T* room);

}  // namespace qlapack
