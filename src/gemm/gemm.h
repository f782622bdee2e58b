// The library's own matrix product, as LAPACK code calls it: pack an operand once, multiply with it
// as often as needed. Every function exists for float, double, their complex types and half.
#pragma once

#include <cstdint>

#include "frame/options.h"

namespace qlapack {

/// Which operand is packed.
enum OrvGemmPackParam { kPackedA = 0, kPackedB = 1, kPackedNone = 2 };

/// The rows MR and the columns NR of the tile the engine works in. Work is best cut in multiples of
/// them.
template <class T>
std::int64_t GemmRegisterBlockM();
template <class T>
std::int64_t GemmRegisterBlockN();

/// The elements that a packed operand takes: m k for A, n k for B.
template <class T>
std::int64_t gemm_get_buffsize(int packParam, int m, int n, int k);

/// Packs op(X) into `packed`: rows x cols as it enters the product, so m x k for A and k x n for B.
/// It is never conjugated here; the code given to GemmComputeWrapper decides.
///
/// While k fits one depth block (240 for double and complex<float>, 512 for float and
/// complex<double>), rows r0 to r0 + count of A with r0 a multiple of MR may be packed by a call of
/// their own at packed + r0 k, and columns of B likewise in multiples of NR.
template <class T>
void GemmPackWrapper(int packParam, int transCode, int rows, int cols, const T* source, int ld,
                     T* packed);

/// C := alpha op(A) op(B) + beta C. The packed operand, if any, stands in the place of A or B, with
/// the code and the leading dimension of the matrix it was packed from.
template <class T>
void GemmComputeWrapper(int packParam, int transA, int transB, int m, int n, int k, const T* a,
                        int lda, const T* b, int ldb, T* c, int ldc, T alpha, T beta);

/// The same by the calling thread alone, unchecked, with no operand packed.
template <class T>
void GemmAlone(int transA, int transB, int m, int n, int k, const T* a, int lda, const T* b,
               int ldb, T* c, int ldc, T alpha, T beta);

}  // namespace qlapack
