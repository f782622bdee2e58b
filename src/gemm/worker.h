#pragma once

#include "frame/threads.h"
#include "gemm/operand.h"

namespace qlapack {

/// One product: C := alpha op(A) op(B) + beta C.
template <class T>
struct GemmProduct {
  Operand<T> a;
  Operand<T> b;
  T* c;
  std::int64_t ldc;
  T alpha;
  T beta;
  int conjugation;  ///< as GemmKernelDispatch takes it
};

/// Computes rows x columns of C, from (row, column) on, on the calling thread.
template <class T>
void GemmTeamWorker(const GemmProduct<T>& product, Range rows, Range columns);

}  // namespace qlapack
