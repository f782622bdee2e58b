// The routines of the process's BLAS that the kernels for teams call. Several members do so at
// once: the BLAS has to bear that.
#pragma once

#include "frame/lapack.h"

namespace qlapack {
namespace fortran {

// clang-format off
template <class T> using DotCall = T(const int*, const T*, const int*, const T*, const int*);
template <class T> using SymvCall = void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*, const int*, Length);
template <class T> using GemmCall = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*, const int*, Length, Length);
template <class T> using TrmmCall = void(const char*, const char*, const char*, const char*, const int*, const int*, const T*, const T*, const int*, T*, const int*, Length, Length, Length, Length);
template <class T> using Syr2kCall = void(const char*, const char*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const Real<T>*, T*, const int*, Length, Length);
// clang-format on

QLAPACK_FORTRAN(dot, DotCall, sdot, ddot, cdotc, zdotc)
QLAPACK_FORTRAN(symv, SymvCall, ssymv, dsymv, chemv, zhemv)
QLAPACK_FORTRAN_ALIKE(gemm, GemmCall)
QLAPACK_FORTRAN_ALIKE(trmm, TrmmCall)
QLAPACK_FORTRAN(syr2k, Syr2kCall, ssyr2k, dsyr2k, cher2k, zher2k)

}  // namespace fortran

namespace blas {

/// C := alpha op(A) op(B) + beta C; C is m x n, and k is the inner dimension.
template <class T>
void Gemm(Op opA, Op opB, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
          T beta, T* c, int ldc) {
  fortran::gemm<T>(fortran::Letter(opA), fortran::Letter(opB), &m, &n, &k, &alpha, a, &lda, b, &ldb,
                   &beta, c, &ldc, 1, 1);
}

/// B := alpha op(A) B, or alpha B op(A) on the right side; B is m x n, A triangular.
template <class T>
void Trmm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, T alpha, const T* a,
          int lda, T* b, int ldb) {
  fortran::trmm<T>(fortran::Letter(side), fortran::Letter(triangle), fortran::Letter(op),
                   fortran::Letter(diagonal), &m, &n, &alpha, a, &lda, b, &ldb, 1, 1, 1, 1);
}

}  // namespace blas
}  // namespace qlapack
