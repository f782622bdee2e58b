// ?GTTRF: the LU factors of a general tridiagonal matrix.

#include "frame/arguments.h"
#include "lapack/short_call.h"
#include "lapack/tridiagonal_systems/elimination.h"
#include "qlapack.h"

namespace qlapack {
namespace {

template <class T>
[[gnu::flatten]] void Gttrf(const int* n, T* dl, T* d, T* du, T* du2, int* ipiv, int* info) {
  // A negative n is refused as argument 1. The n == 0 exit below is needed too, since both Finish
  // and the last pivot are stored at index n - 1.
  const bool isValid =
      CheckArguments<T>("GTTRF", info, {n, dl, d, du, du2, ipiv}, [&] { return *n < 0 ? 1 : 0; });
  if (!isValid || *n == 0) return;

  // The multipliers may overwrite dl because step i reads dl[i] before it writes there.
  const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 1));
  *info = Eliminate<T, AtZeroPivot::GoOn>({*n, dl, d, du, du2, dl, ipiv});
  // Steps fill only n - 1 pivots; the last row has none below to change with.
  ipiv[*n - 1] = *n;
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                       \
  void letter##gttrf_(const int* n, T* dl, T* d, T* du, T* du2, int* ipiv, int* info) { \
    qlapack::Gttrf(n, dl, d, du, du2, ipiv, info);                                      \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
