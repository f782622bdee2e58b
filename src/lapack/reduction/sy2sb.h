// The first stage of the reduction in two: a Hermitian matrix becomes a band matrix.
#pragma once

#include <algorithm>

#include "frame/arguments.h"
#include "threads/shared_steps.h"
#include "tiles/view.h"

namespace qlapack {

/// Where Q goes: nowhere (VECT = 'N'), in the place of A ('V'), or into a matrix of its own ('U').
enum class VectCode { kNowhere, kInA, kApart };

inline VectCode VectCodeOf(const char* vect) {
  if (IsOneOf(vect, "V")) return VectCode::kInA;
  return IsOneOf(vect, "U") ? VectCode::kApart : VectCode::kNowhere;
}

/// The elements that ReduceToBand and FormFirstFactor need.
template <class T>
std::int64_t RoomForBand(int n, int band, int threads);

/// A = Q B Q^H, where Q leaves the first `band` elements of a vector alone. The matrix is the lower
/// triangle of A as seen; there the n - band reflectors of Q take the place of the panels, with
/// their ones and the zeros above them. Of B only the lower band is written. The steps have a share
/// for each thread.
template <class T>
void ReduceToBand(const View<T>& a, int band, const View<T>& b, T* tau, int threads,
                  SharedSteps& steps, T* room);

/// Forms that Q from what is left in A and TAU. It may take the place of A.
template <class T>
void FormFirstFactor(const View<T>& a, int band, const T* tau, const View<T>& q, int threads,
                     T* room);

/// The workspace that callers are asked for on behalf of this stage.
inline std::int64_t Sy2sbWorkspace(std::int64_t n, std::int64_t band, int threads) {
  return 2 * band * band + n * band + std::max(band * band * threads, n * band);
}

/// The stage on its own, with the band in AB as LAPACK stores a lower one. Q goes where VECT says:
/// with 'U' into QOUT. kd is at least 1 unless n is 1. lwork = -1 only asks for the workspace. INFO
/// is 0, or 1 with nothing done when memory is short.
template <class T>
void Sy2sbEntry(const char* vect, const char* uplo, int n, int kd, T* a, int lda, T* ab, int ldab,
                T* tau, T* work, int lwork, T* qout, int ldqout, int* info);

}  // namespace qlapack
