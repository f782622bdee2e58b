#include "tiles/view.h"

#include "tiles/trsm.h"

namespace qlapack {
namespace {

template <class T>
int CodeOf(const View<const T>& a) {
  return a.isAdjoint ? kConjTrans : kNoTrans;
}

}  // namespace

template <class T>
void Multiply(std::type_identity_t<T> alpha, const Operand<T>& a, const Operand<T>& b,
              std::type_identity_t<T> beta, const View<T>& c) {
  if (c.isAdjoint) {
    return Multiply(Conj(alpha), b.Adjoint(), a.Adjoint(), Conj(beta), c.Adjoint());
  }
  GemmComputeWrapper(a.packed != kPackedNone ? a.packed : b.packed, CodeOf(a), CodeOf(b), c.rows,
                     c.columns, a.columns, a.data, a.ld, b.data, b.ld, c.data, c.ld, alpha, beta);
}

template <class T>
View<const T> PackLeftFactor(const Operand<T>& a, const View<T>& c, T* room) {
  // C^H = B^H A^H: there the left factor is the right one.
  const View<const T> factor = c.isAdjoint ? a.Adjoint() : a;
  const OrvGemmPackParam which = c.isAdjoint ? kPackedB : kPackedA;
  GemmPackWrapper(which, CodeOf(factor), factor.rows, factor.columns, factor.data, factor.ld, room);
  return {room, a.rows, a.columns, a.ld, a.isAdjoint, which};
}

template <class T>
void Solve(Triangle triangle, const Operand<T>& a, const View<T>& b, Diagonal diagonal) {
  const Triangle stored = a.isAdjoint ? Opposite(triangle) : triangle;
  if (b.isAdjoint) {  // B^H := B^H A^-H
    TileTrsm(Side::Right, stored, a.isAdjoint ? Op::None : kAdjoint<T>, diagonal, b.columns, b.rows,
             a.data, a.ld, b.data, b.ld);
  } else {
    TileTrsm(Side::Left, stored, a.isAdjoint ? kAdjoint<T> : Op::None, diagonal, b.rows, b.columns,
             a.data, a.ld, b.data, b.ld);
  }
}

#define QLAPACK_DEFINE(letter, T)                                                           \
  template void Multiply(T, const View<const T>&, const View<const T>&, T, const View<T>&); \
  template View<const T> PackLeftFactor(const View<const T>&, const View<T>&, T*);          \
  template void Solve(Triangle, const View<const T>&, const View<T>&, Diagonal);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
