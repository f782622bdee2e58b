// ?GETRF: P L U of a general matrix, with partial pivoting.

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/lu/getrf_reference.h"
#include "qlapack.h"

namespace qlapack {
namespace {

template <class T>
void Getrf(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  const bool isValid = CheckArguments<T>("GETRF", info, {m, n, a, lda, ipiv}, [&] {
    return *m < 0 ? 1 : *n < 0 ? 2 : *lda < std::max(1, *m) ? 4 : 0;
  });
  if (isValid) *info = GetrfReference(*m, *n, a, *lda, ipiv, AskThreadBudget());
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                               \
  void letter##getrf_(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) { \
    qlapack::Getrf(m, n, a, lda, ipiv, info);                                                   \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
