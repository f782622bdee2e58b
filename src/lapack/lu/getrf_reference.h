#pragma once

#include "frame/reference.h"
#include "lapack/lu/getrf2_leaf.h"
#include "threads/threads.h"

namespace qlapack {

/// P L U by the reference routine, where the library has nothing better. Returns INFO.
///
/// When all threads are to be used whatever the size, they are: the region that the caller expects
/// is there, though only its first thread has work.
template <class T>
int GetrfReference(const LuPanel<T>& matrix, ThreadBudget budget) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  OnWorkers(budget.policy == ThreadPolicyAll ? budget.threads : 1, [&](int member, int) {
    if (member == 0) fortran::getrf_netlib<T>(&m, &n, a, &lda, ipiv, &info);
  });
  return info;
}

}  // namespace qlapack
