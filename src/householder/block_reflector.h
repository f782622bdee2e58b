// Products of reflectors, H = H(1) H(2) ... = I - V T V^H, from what a factorization leaves.
#pragma once

#include <cmath>
#include <cstdint>

#include "tiles/view.h"

namespace qlapack {

/// Which factorization the reflectors are from. Those of a row factorization are those of the
/// column factorization of A^H, with the same TAU and T: seen in the adjoint view, there are only
/// two.
struct Direction {
  bool isRow;
  bool isBackward;  ///< the unit elements of V stand at its far end, and T is lower triangular
};
inline constexpr Direction kQr = {false, false}, kQl = {false, true}, kLq = {true, false},
                           kRq = {true, true};

/// Copies reflectors to `v` without gaps, and writes out what isn't stored: the unit elements and
/// the zeros beside them. `stored` is the block of A that holds them as columns: for a row
/// factorization the adjoint view.
template <class T>
void WriteOutReflectors(const Operand<T>& stored, bool isBackward, T* v);

/// T, k x k without gaps and with zeros in the other triangle, for k reflectors written out.
template <class T>
void FormT(int rows, int k, const T* v, const T* tau, bool isBackward, T* t);

/// The same in the place of V^H V.
template <class T>
void FormT(const T* tau, bool isBackward, const View<T>& t);

/// Y := op(T) Y, from the products V^H V above the diagonal: what the reflectors one after the
/// other take of columns C is V Y, where Y was V^H C.
template <class T>
void ApplyT(Op op, bool isBackward, const Operand<T>& products, const T* tau, const View<T>& y);

/// Whether TAU and V are finite, as the products of the longest column of V with each one tell.
/// These lie `step` apart.
template <class T>
bool AreFinite(int k, const T* tau, const T* products, std::int64_t step) {
  int i = 0;
  while (i < k && std::isfinite(Abs1(tau[i]) + Abs1(products[i * step]))) ++i;
  return i == k;
}

}  // namespace qlapack
