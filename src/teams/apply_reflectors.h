// Products with a block reflector whose triangular factor the caller has: H = I - V T V^H, or
// I - V^H T V where the k reflectors are the rows of V.
//
// V is stored as a factorization leaves it: a triangle V1 of order k, whose unit diagonal and zeros
// aren't read, and a rectangle V2. C1 and C2 are the lines of C that meet them. C is m x n.
#pragma once

#include "householder/block_reflector.h"
#include "teams/team_kernel.h"

namespace qlapack {

/// V2 and its transpose, packed for products from one side. Each takes as many elements as V2 has.
template <class T>
struct PackedReflector {
  T* plain;
  T* transposed;
};

/// Packs V2 once, for any number of products with an H of this order.
template <class T>
void BlockReflectorPack(Side side, Direction direction, int order, int k, const T* v, int ldv,
                        const PackedReflector<T>& packed);

/// C := op(H) C, or C op(H) on the right side, by the calling thread. `w` is room for a copy of C1.
/// If V2 comes from `packed`, `v` points to V1 rather than to the beginning of V.
template <class T>
void BlockReflectorApply(Side side, Direction direction, Op op, int m, int n, int k, const T* v,
                         int ldv, const T* t, int ldt, T* c, int ldc, T* w, int ldw,
                         const PackedReflector<T>* packed = nullptr);

/// C := H C, or H^H C for any other op, by a team, with the reflectors of a QR factorization. `w`
/// is room for C1^H, and `room` that of GemmSplitKTeam for such a block and m - k terms.
template <class T>
void BlockReflectorApplyTeam(TeamBarrierArea* barrier, const Team& team, Op op, int m, int n, int k,
                             const T* v, int ldv, const T* t, int ldt, T* c, int ldc, T* w, int ldw,
                             T* room, int ldRoom);

}  // namespace qlapack
