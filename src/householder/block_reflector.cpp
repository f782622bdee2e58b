#include "householder/block_reflector.h"

#include <algorithm>

namespace qlapack {

template <class T>
void WriteOutReflectors(const Operand<T>& stored, bool isBackward, T* v) {
  const int m = stored.rows, k = stored.columns;
  Copy(stored, View<T>{v, m, k, m});
  for (int j = 0; j < k; ++j) {
    T* const column = v + std::int64_t{j} * m;
    T* const unit = column + (isBackward ? m - k + j : j);
    if (isBackward) {
      std::fill(unit, column + m, T(0));
    } else {
      std::fill(column, unit, T(0));
    }
    *unit = 1;
  }
}

template <class T>
void FormT(int rows, int k, const T* v, const T* tau, bool isBackward, T* t) {
  const View<const T> columns = {v, rows, k, rows};
  Multiply(1, columns.Adjoint(), columns, 0, View<T>{t, k, k, k});
  FormT(k, tau, isBackward, t);
}

/// Each column becomes T(0:i, i) = -tau(i) T(0:i, 0:i) V^H v(i).
template <class T>
void FormT(int k, const T* tau, bool isBackward, T* t) {
  // Seen in the opposite order, backward reflectors are forward ones.
  const std::int64_t step = isBackward ? -1 : 1;
  T* const first = isBackward ? t + std::int64_t{k} * k - 1 : t;
  const auto at = [&](std::int64_t i, std::int64_t j) -> T& { return first[step * (i + j * k)]; };
  for (int i = 0; i < k; ++i) {
    const T factor = -tau[isBackward ? k - 1 - i : i];
    for (int j = 0; j < i; ++j) {
      const T coupling = factor * at(j, i);
      for (int l = 0; l < j; ++l) at(l, i) += at(l, j) * coupling;
      at(j, i) = at(j, j) * coupling;
    }
    at(i, i) = -factor;
    for (int j = i + 1; j < k; ++j) at(j, i) = 0;
  }
}

#define QLAPACK_DEFINE(letter, T)                                \
  template void WriteOutReflectors(const Operand<T>&, bool, T*); \
  template void FormT(int, int, const T*, const T*, bool, T*);   \
  template void FormT(int, const T*, bool, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
