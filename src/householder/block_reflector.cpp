/*
 * Makes reflectors V explicit, forms their triangular factor T, and applies op(T) without having T
 * at all. One FormT writes V^H V to the place of T and the other turns it into T there, which
 * destroys the products. ApplyT works from tau and such products instead, so it needs a copy that
 * FormT hasn't overwritten.
 */
#include "householder/block_reflector.h"

#include <algorithm>

#include "frame/units.h"

namespace qlapack {

template <class T>
void WriteOutReflectors(const Operand<T>& stored, bool isBackward, T* v) {
  const int m = stored.rows, k = stored.columns;
  // The copy also brings what the block holds beside V, so the fills must come after it.
  Copy(stored, View<T>{v, m, k, m});
  for (int j = 0; j < k; ++j) {
    T* const column = v + std::int64_t{j} * m;
    // With m = 5 and k = 2, the units stand in rows 0 and 1, or in 3 and 4 if backward.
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
  const View<T> square = {t, k, k, k};
  Multiply(1, columns.Adjoint(), columns, 0, square);
  FormT(tau, isBackward, square);
}

/// Each column becomes T(0:i, i) = -tau(i) T(0:i, 0:i) V^H v(i).
template <class T>
void FormT(const T* tau, bool isBackward, const View<T>& t) {
  const int k = t.rows;
  const std::int64_t ld = t.ld;
  // Seen in the opposite order, backward reflectors are forward ones.
  const std::int64_t step = isBackward ? -1 : 1;
  // With k = 3 and backward, at(0, 1) is t(2, 1): the same loops then work on the lower triangle.
  T* const first = isBackward ? t.data + (k - 1) * (ld + 1) : t.data;
  const auto at = [&](std::int64_t i, std::int64_t j) -> T& { return first[step * (i + j * ld)]; };
  for (int i = 0; i < k; ++i) {
    const T factor = -tau[isBackward ? k - 1 - i : i];
    for (int j = 0; j < i; ++j) {
      // Here at(j, i) is still the plain product, as earlier turns changed just the rows above it;
      // j must therefore ascend.
      const T coupling = factor * at(j, i);
      for (int l = 0; l < j; ++l) at(l, i) += at(l, j) * coupling;
      at(j, i) = at(j, j) * coupling;
    }
    at(i, i) = -factor;
    for (int j = i + 1; j < k; ++j) at(j, i) = 0;
  }
}

/// Each reflector takes what those before it have left:
///
///     y(i) = tau(i) (v(i)^H c - sum of v(i)^H v(j) y(j) over the reflectors j before)
template <class T>
void ApplyT(Op op, bool isBackward, const Operand<T>& products, const T* tau, const View<T>& y) {
  const int k = y.rows;
  // A forward T is upper triangular: without op, each row needs the later ones finished first.
  // Either the adjoint or backward reflectors reverse that, both together don't.
  const bool isAscending = (op != Op::None) != isBackward;
  constexpr int kFew = 8;
  if (k > kFew) {
    // A multiple of 8 below k: 20 splits into 16 and 4.
    const int half = RoundUp(k / 2, kFew), others = k - half;
    const View<T> y1 = y.Block(0, 0, half, y.columns), y2 = y.Block(half, 0, others, y.columns);
    const View<const T> between = products.Block(0, half, half, others);
    if (!isAscending) {
      ApplyT(op, isBackward, products.Block(half, half, others, others), tau + half, y2);
      SubtractProduct(between, y2, y1);
    }
    ApplyT(op, isBackward, products.Block(0, 0, half, half), tau, y1);
    if (isAscending) {
      // Products below the diagonal aren't read; the adjoint of those above stands in for them.
      SubtractProduct(between.Adjoint(), y1, y2);
      ApplyT(op, isBackward, products.Block(half, half, others, others), tau + half, y2);
    }
    return;
  }
  const std::int64_t ld = products.ld;
  for (int column = 0; column < y.columns; ++column) {
    T* const own = y.data + column * std::int64_t{y.ld};
    for (int turn = 0; turn < k; ++turn) {
      const int i = isAscending ? turn : k - 1 - turn;
      T sum = own[i];
      if (isAscending) {
        for (int j = 0; j < i; ++j) sum -= Conj(products.data[j + i * ld]) * own[j];
      } else {
        for (int j = i + 1; j < k; ++j) sum -= products.data[i + j * ld] * own[j];
      }
      own[i] = (op == Op::None ? tau[i] : Conj(tau[i])) * sum;
    }
  }
}

#define QLAPACK_DEFINE(letter, T)                                \
  template void WriteOutReflectors(const Operand<T>&, bool, T*); \
  template void FormT(int, int, const T*, const T*, bool, T*);   \
  template void FormT(const T*, bool, const View<T>&);           \
  template void ApplyT(Op, bool, const View<const T>&, const T*, const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
