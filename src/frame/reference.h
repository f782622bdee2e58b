// The reference routines that an exported routine falls back to, from libqlapack-reference. Each is
// called with the caller's own arguments.
#pragma once

#include "frame/lapack.h"

namespace qlapack::fortran {

// clang-format off
template <class T> using GetriCall = void(const int*, T*, const int*, const int*, T*, const int*, int*);
template <class T> using PpsvCall = void(const char*, const int*, const int*, T*, T*, const int*, int*, Length);
template <class T> using GttrfCall = void(const int*, T*, T*, T*, T*, int*, int*);
// clang-format on

QLAPACK_FORTRAN_ALIKE(getrf_netlib, GetrfCall)
QLAPACK_FORTRAN_ALIKE(getri_netlib, GetriCall)
QLAPACK_FORTRAN_ALIKE(potrf_netlib, PotrfCall)
QLAPACK_FORTRAN_ALIKE(potri_netlib, PotrfCall)
QLAPACK_FORTRAN_ALIKE(ppsv_netlib, PpsvCall)
QLAPACK_FORTRAN_ALIKE(gttrf_netlib, GttrfCall)
QLAPACK_FORTRAN(sytrd_netlib, SytrdCall, ssytrd_netlib, dsytrd_netlib, chetrd_netlib, zhetrd_netlib)

}  // namespace qlapack::fortran
