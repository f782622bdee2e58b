// ?GTTRS: solves a general tridiagonal system with the factors A = P L U of its matrix.
//
//   A X = B:    X = U^-1 (P L)^-1 B
//   A^H X = B:  X = (P L)^-H U^-H B, and the same with the transpose

#include "lapack/tridiagonal_systems/gttrs.h"

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/short_call.h"
#include "lapack/tridiagonal_systems/general_factors.h"
#include "lapack/tridiagonal_systems/planning.h"
#include "qlapack.h"
#include "threads/one_region.h"

namespace qlapack {

// There is no info argument here, so a bad value goes to ReportValue alone. Unlike Gttrs below, it
// opens no region around the solve.
template <class T>
void Gtts2(const int* itrans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du,
           const T* du2, const int* ipiv, T* b, const int* ldb) {
  if (CheckPointers<T>("GTTS2", {itrans, n, nrhs, dl, d, du, du2, ipiv, b, ldb}) != 0) return;
  // The codes are argument positions, and the first bad one wins: with n = -1 and ldb = 0 the
  // result is 2. Even for n = 0, ldb has to be at least 1.
  const int badValue = *itrans < 0 || *itrans > 2 ? 1
                       : *n < 0                   ? 2
                       : *nrhs < 0                ? 3
                       : *ldb < std::max(1, *n)   ? 10
                                                  : 0;
  if (badValue != 0) return ReportValue(RoutineName<T>("GTTS2"), badValue);
  // SolveGeneral wants at least one column, and its sweeps read a first row of B before any step.
  if (*n == 0 || *nrhs == 0) return;

  // Indexed by itrans, so the order has to stay 0, 1, 2; the range check above keeps the index
  // inside. For real types SolveGeneral takes the last entry down the path of the plain transpose.
  constexpr Op kOps[] = {Op::None, Op::Transpose, Op::ConjTranspose};
  SolveGeneral(kOps[*itrans], {*n, dl, d, du, du2, ipiv}, *nrhs, b, *ldb);
}

namespace {

template <class T>
void Gttrs(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du,
           const T* du2, const int* ipiv, T* b, const int* ldb, int* info) {
  const bool isValid =
      CheckArguments<T>("GTTRS", info, {trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb}, [&] {
        return !IsOneOf(trans, "NTC")   ? 1
               : *n < 0                 ? 2
               : *nrhs < 0              ? 3
               : *ldb < std::max(1, *n) ? 10
                                        : 0;
      });
  if (!isValid || *n == 0 || *nrhs == 0) return;
  const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 1, *nrhs));
  // The thread count depends on n * nrhs: 1000 equations with 10 columns give 10000, which is at
  // most kTooFewToShare, so one thread solves them.
  InOneRegion(MostThreads(*n, *nrhs), [=] {
    SolveGeneral(OpOf(trans), {*n, dl, d, du, du2, ipiv}, *nrhs, b, *ldb);
  });
}

}  // namespace

// The header only declares Gtts2, so its callers in other sources link against these instances.
// Gttrs needs none, being used only by the wrappers below.
#define QLAPACK_DEFINE(letter, T)                                                                 \
  template void Gtts2(const int*, const int*, const int*, const T*, const T*, const T*, const T*, \
                      const int*, T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                                \
  void letter##gttrs_(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, \
                      const T* du, const T* du2, const int* ipiv, T* b, const int* ldb,          \
                      int* info) {                                                               \
    qlapack::Gttrs(trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb, info);                          \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
