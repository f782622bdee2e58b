#include "lapack/cholesky/potrf_tile.h"

#include <cmath>

#include "vectors/lanes.h"

namespace qlapack {
namespace {

/// The order up to which columns are held in registers.
template <class T>
constexpr int kLeaf = sizeof(T) < 16 ? 16 : 8;

/// Factors a matrix of order n <= kLeaf as L L^H, column by column: U^H U is its conjugate.
template <class T>
int FactorLeaf(const View<T>& a) {
  const int n = a.rows;
  const std::int64_t toNextRow = a.isAdjoint ? 1 : a.ld;
  const std::int64_t toNextColumn = a.isAdjoint ? a.ld : 1;

  Lanes<T, kLeaf<T>> columns[kLeaf<T>];
  for (int j = 0; j < n; ++j) columns[j].Load(a.data + j * toNextColumn, toNextRow, j, n);
  int info = 0;
  for (int j = 0; j < n && info == 0; ++j) {
    const Real<T> pivot = std::real(columns[j][j]);
    if (!(pivot > 0)) {
      info = j + 1;
    } else {
      const Real<T> root = std::sqrt(pivot);
      columns[j].Multiply(1 / root);
      columns[j].Set(j, root);
      for (int i = j + 1; i < n; ++i) columns[i].Subtract(Conj(columns[j][i]), columns[j]);
    }
  }
  for (int j = 0; j < n; ++j) columns[j].Store(a.data + j * toNextColumn, toNextRow, j, n);
  return info;
}

}  // namespace

template <class T>
int FactorTile(const View<T>& a) {
  if (a.rows <= kLeaf<T>) return FactorLeaf(a);
  const int head = (a.rows / 2 + kLeaf<T> - 1) / kLeaf<T> * kLeaf<T>;
  const int tail = a.rows - head;
  const View<T> corner = a.Block(0, 0, head, head);
  const View<T> panel = a.Block(0, head, head, tail);
  const View<T> rest = a.Block(head, head, tail, tail);

  if (const int info = FactorTile(corner)) return info;
  Solve(Triangle::Lower, corner.Adjoint(), panel);
  MultiplyToTriangle(Triangle::Upper, T(-1), panel.Adjoint(), panel, T(1), rest);
  const int info = FactorTile(rest);
  return info == 0 ? 0 : head + info;
}

#define QLAPACK_DEFINE(letter, T) template int FactorTile(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
