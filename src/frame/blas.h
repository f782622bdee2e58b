// BLAS routines by value and by overload: `blas::Gemm(...)` works for all four precisions. They
// come from whatever BLAS the process has loaded.
#pragma once

#include "frame/fortran.h"
#include "frame/options.h"

namespace qlapack {
namespace fortran {

// clang-format off
template <class T> using GemmCall = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*, const int*, Length, Length);
template <class T> using TrmmCall = void(const char*, const char*, const char*, const char*, const int*, const int*, const T*, const T*, const int*, T*, const int*, Length, Length, Length, Length);
template <class T> using GemvCall = void(const char*, const int*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*, const int*, Length);
template <class T> using TrsvCall = void(const char*, const char*, const char*, const int*, const T*, const int*, T*, const int*, Length, Length, Length);
// clang-format on

QLAPACK_FORTRAN_ALIKE(gemm, GemmCall)
QLAPACK_FORTRAN_ALIKE(trmm, TrmmCall)
QLAPACK_FORTRAN_ALIKE(gemv, GemvCall)
QLAPACK_FORTRAN_ALIKE(trsv, TrsvCall)
QLAPACK_FORTRAN_ALIKE(trmv, TrsvCall)

inline const char* Letter(const Op& op) { return reinterpret_cast<const char*>(&op); }
inline const char* Letter(const Side& side) { return reinterpret_cast<const char*>(&side); }
inline const char* Letter(const Triangle& part) { return reinterpret_cast<const char*>(&part); }
inline const char* Letter(const Diagonal& kind) { return reinterpret_cast<const char*>(&kind); }

}  // namespace fortran

namespace blas {

/// C := alpha op(A) op(B) + beta C, with C m x n and k the inner dimension.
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

/// y := alpha op(A) x + beta y, with A m x n.
template <class T>
void Gemv(Op op, int m, int n, T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y,
          int incy) {
  fortran::gemv<T>(fortran::Letter(op), &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &incy, 1);
}

/// x := op(A)^-1 x.
template <class T>
void Trsv(Triangle triangle, Op op, Diagonal diagonal, int n, const T* a, int lda, T* x, int incx) {
  fortran::trsv<T>(fortran::Letter(triangle), fortran::Letter(op), fortran::Letter(diagonal), &n, a,
                   &lda, x, &incx, 1, 1, 1);
}

/// x := op(A) x.
template <class T>
void Trmv(Triangle triangle, Op op, Diagonal diagonal, int n, const T* a, int lda, T* x, int incx) {
  fortran::trmv<T>(fortran::Letter(triangle), fortran::Letter(op), fortran::Letter(diagonal), &n, a,
                   &lda, x, &incx, 1, 1, 1);
}

}  // namespace blas
}  // namespace qlapack
