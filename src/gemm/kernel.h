#pragma once

#include <cstdint>

#include "gemm/traits.h"
#include "service/service.h"

namespace qlapack {

/// The instructions that complex kernels are made of: those of the architecture, or a processor's
/// own extension for complex multiply-adds. Both sets compute the same products.
enum KernelSet { FcmlaKernelSet, CfmaKernelSet };

/// The set that the service library's option chooses. Real products have no choice, and don't ask.
template <class T>
KernelSet AskKernelSet() {
  return kIsComplex<T> && OrvGetCfmaAccelerationOption() != 0 ? CfmaKernelSet : FcmlaKernelSet;
}

/// C := C + alpha op(A) op(B) for one m x n block of C, from packed blocks of k >= 1 steps. A block
/// of A is panels of MR rows, each k steps of MR consecutive elements, then one panel of the rows
/// left over, k steps of that many elements; B likewise in panels of NR columns. Nothing is padded.
///
/// `conjugation` is 1 when A enters conjugated, plus 2 when B does; it has no effect on real types.
///
/// The value of an element, to the bit: a running sum over ascending steps, each product added by
/// one fused operation, and in the end C := fma(sum, alpha, C). It depends on nothing else, so
/// blocks, threads and packing may be chosen freely.
template <class T>
void GemmKernelDispatch(int conjugation, std::int64_t k, const T* packedA, const T* packedB, T* c,
                        std::int64_t ldc, std::int64_t m, std::int64_t n, T alpha,
                        KernelSet set = FcmlaKernelSet);

}  // namespace qlapack
