// The reference routines that an exported routine falls back to, from libqlapack-reference. Each is
// called with the caller's own arguments.
#pragma once

#include "frame/lapack.h"

namespace qlapack::fortran {

// clang-format off
template <class T> using GetriCall = void(const int*, T*, const int*, const int*, T*, const int*, int*);
// A is a packed triangle of n(n+1)/2 elements, so the one leading dimension belongs to B. The
// Length at the end is the hidden length that Fortran passes for the character argument.
template <class T> using PpsvCall = void(const char*, const int*, const int*, T*, T*, const int*, int*, Length);
// Serves QR, QL, LQ and RQ alike. The integer before the last is the length of the workspace; -1
// there makes the call a query that only puts the best length into the first element of the
// workspace.
template <class T> using QrfCall = void(const int*, const int*, T*, const int*, T*, T*, const int*, int*);
// The tridiagonal matrix comes as its diagonals: below, main, above, and a second one above that
// receives what row swaps push out. For n = 5 they hold 4, 5, 4 and 3 elements.
template <class T> using GttrfCall = void(const int*, T*, T*, T*, T*, int*, int*);
// clang-format on

QLAPACK_FORTRAN_ALIKE(getri_netlib, GetriCall)
QLAPACK_FORTRAN_ALIKE(potri_netlib, PotrfCall)
QLAPACK_FORTRAN_ALIKE(ppsv_netlib, PpsvCall)
QLAPACK_FORTRAN_ALIKE(geqrf_reference, QrfCall)
QLAPACK_FORTRAN_ALIKE(geqlf_netlib, QrfCall)
QLAPACK_FORTRAN_ALIKE(gelqf_netlib, QrfCall)
QLAPACK_FORTRAN_ALIKE(gerqf_netlib, QrfCall)
QLAPACK_FORTRAN_ALIKE(gttrf_netlib, GttrfCall)
QLAPACK_FORTRAN(sytrd_netlib, SytrdCall, ssytrd_netlib, dsytrd_netlib, chetrd_netlib, zhetrd_netlib)
QLAPACK_FORTRAN(orgqr_netlib, OrgqrCall, sorgqr_netlib, dorgqr_netlib, cungqr_netlib, zungqr_netlib)
QLAPACK_FORTRAN(orgql_netlib, OrgqrCall, sorgql_netlib, dorgql_netlib, cungql_netlib, zungql_netlib)
QLAPACK_FORTRAN(orglq_netlib, OrgqrCall, sorglq_netlib, dorglq_netlib, cunglq_netlib, zunglq_netlib)
QLAPACK_FORTRAN(orgrq_netlib, OrgqrCall, sorgrq_netlib, dorgrq_netlib, cungrq_netlib, zungrq_netlib)
QLAPACK_FORTRAN(ormqr_netlib, OrmqrCall, sormqr_netlib, dormqr_netlib, cunmqr_netlib, zunmqr_netlib)
QLAPACK_FORTRAN(ormql_netlib, OrmqrCall, sormql_netlib, dormql_netlib, cunmql_netlib, zunmql_netlib)
QLAPACK_FORTRAN(ormlq_netlib, OrmqrCall, sormlq_netlib, dormlq_netlib, cunmlq_netlib, zunmlq_netlib)
QLAPACK_FORTRAN(ormrq_netlib, OrmqrCall, sormrq_netlib, dormrq_netlib, cunmrq_netlib, zunmrq_netlib)

}  // namespace qlapack::fortran
