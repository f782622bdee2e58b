#pragma once

#include "gemm/kernel.h"
#include "gemm/operand.h"

namespace qlapack {

/// C := alpha op(A) op(B) + beta C.
template <class T>
struct GemmProduct {
  GemmOperand<T, kPackedA> a;
  GemmOperand<T, kPackedB> b;
  T* c;
  std::int64_t ldc;
  T alpha;
  T beta;
  int conjugation;                          ///< as GemmKernelDispatch takes it
  KernelSet kernelSet = AskKernelSet<T>();  ///< asked anew for each product

  bool IsEmpty() const { return alpha == T(0) || a.depth == 0; }

  /// What some steps add to C, where those before have done their part. Nothing may be packed.
  GemmProduct Steps(Range steps) const {
    GemmProduct some = *this;
    some.a.data = a.At(0, steps.begin);
    some.b.data = b.At(0, steps.begin);
    some.a.depth = some.b.depth = steps.Count();
    if (steps.begin > 0) some.beta = T(1);
    return some;
  }
};

/// Which elements of C are computed: in a triangle, those on the diagonal of C and on one side.
enum class PartOfC { All, Upper, Lower };

/// Adds alpha op(A) op(B) to a part of C, which counts as zero if beta is, with the operands read
/// where they are stored: the way for small products, and for those with few columns. The depth
/// isn't 0. The values are those of GemmKernelDispatch. Nothing beside a triangle is read or
/// written.
template <class T>
void MultiplyDirectly(const GemmProduct<T>& product, Range rows, Range columns,
                      PartOfC part = PartOfC::All);

}  // namespace qlapack
