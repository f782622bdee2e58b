// ?GTTRS: solves a general tridiagonal system with the factors of its matrix.

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/tridiagonal_systems/general.h"
#include "qlapack.h"

namespace qlapack {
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
  if (!isValid) return;
  const int itrans = IsOneOf(trans, "N") ? 0 : IsOneOf(trans, "T") ? 1 : 2;
  Gtts2(&itrans, n, nrhs, dl, d, du, du2, ipiv, b, ldb);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                                \
  void letter##gttrs_(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, \
                      const T* du, const T* du2, const int* ipiv, T* b, const int* ldb,          \
                      int* info) {                                                               \
    qlapack::Gttrs(trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb, info);                          \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
