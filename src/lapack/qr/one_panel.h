#pragma once

#include <algorithm>
#include <cstdint>

#include "householder/panel.h"
#include "lapack/qr/column_copy.h"

namespace qlapack {

/// The elements of work memory that a panel takes.
template <class T>
std::int64_t RoomForOnePanel(int rows, int columns) {
  return ColumnCopy<T>::Room(rows, columns) + RoomAlone<T>(rows + kElements<T>, columns);
}

/// Factors some columns on the calling thread, on a copy that fits the cache. The last row has
/// nothing below it: there, H = I for real numbers, whatever they are.
template <class T>
void FactorOnePanel(const View<T>& a, bool isBackward, T* tau, T* room) {
  const int order = std::min(a.rows, a.columns);
  const ColumnCopy<T> copy(a, isBackward, room);
  const bool isLastIdentity = !kIsComplex<T> && order == a.rows;
  if (isLastIdentity) tau[order - 1] = 0;
  FactorColumns<T>(copy.Make(), order - isLastIdentity, tau,
                   room + ColumnCopy<T>::Room(a.rows, a.columns));
  if (isBackward) std::reverse(tau, tau + order);
  copy.BringBack();
}

}  // namespace qlapack
