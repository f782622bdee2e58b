// Blocks of a matrix, and products and solves with them that read as on paper.
#pragma once

#include "tiles/trsm.h"
#include "gemm/gemm.h"

namespace qlapack {

/// A block of a column-major matrix, or its adjoint: A^H is seen where A is stored. So an algorithm
/// for an upper triangle serves the lower one too, and one for columns serves rows.
template <class T>
struct View {
  T* data;
  int rows;  ///< as seen
  int columns;
  int ld;
  bool isAdjoint = false;
  OrvGemmPackParam packed = kPackedNone;  ///< which operand of a product `data` was packed as

  View Adjoint() const { return {data, columns, rows, ld, !isAdjoint, packed}; }

  View Block(std::int64_t i, std::int64_t j, int blockRows, int blockColumns) const {
    T* const corner = data + (isAdjoint ? j + i * ld : i + j * ld);
    return {corner, blockRows, blockColumns, ld, isAdjoint};
  }
  int Code() const { return isAdjoint ? kConjTrans : kNoTrans; }
};

/// C := C - A B. One of the factors may be packed.
template <class T>
void SubtractProduct(const View<T>& a, const View<T>& b, const View<T>& c) {
  if (c.isAdjoint) return SubtractProduct(b.Adjoint(), a.Adjoint(), c.Adjoint());
  GemmComputeWrapper(a.packed != kPackedNone ? a.packed : b.packed, a.Code(), b.Code(), c.rows,
                     c.columns, a.columns, a.data, a.ld, b.data, b.ld, c.data, c.ld, T(-1), T(1));
}

/// The block `a`, packed in `room` as the left factor of products C - A B with such a C.
template <class T>
View<T> PackLeftFactor(const View<T>& a, const View<T>& c, T* room) {
  const View<T> factor = c.isAdjoint ? a.Adjoint() : a;
  const OrvGemmPackParam which = c.isAdjoint ? kPackedB : kPackedA;
  GemmPackWrapper(which, factor.Code(), factor.rows, factor.columns, factor.data, factor.ld, room);
  return {room, a.rows, a.columns, a.ld, a.isAdjoint, which};
}

/// B := U^-H B, with U seen as an upper triangle.
template <class T>
void SolveWithAdjoint(const View<T>& u, const View<T>& b) {
  const Triangle stored = u.isAdjoint ? Triangle::Lower : Triangle::Upper;
  if (b.isAdjoint) {  // B^H := B^H U^-1
    TileTrsm(Side::Right, stored, u.isAdjoint ? kAdjoint<T> : Op::None, Diagonal::NonUnit,
             b.columns, b.rows, u.data, u.ld, b.data, b.ld);
  } else {
    TileTrsm(Side::Left, stored, u.isAdjoint ? Op::None : kAdjoint<T>, Diagonal::NonUnit, b.rows,
             b.columns, u.data, u.ld, b.data, b.ld);
  }
}

}  // namespace qlapack
