// The inverse of U^H U, where U = (V W; 0 X), is (V^H V)^-1 + P B P^H, -P B, and B = (X^H X)^-1
// with P = V^-1 W. By block columns, the last one first while V is still there, and back:
//
//     for j = ..., 1, 0
//       P(:,j) = U(:,:)^-1 U(:,j)             of the rows above
//     for j = 0, 1, ...
//       A(j,j) = (U(j,j)^H U(j,j))^-1
//       Q = -P(:,j) A(j,j)
//       A(:,:) = A(:,:) - Q P(:,j)^H          all that is left of column j
//       A(:,j) = Q

#include "lapack/cholesky/potri_tile.h"

#include <algorithm>

#include "frame/buffer.h"
#include "lapack/cholesky/compact.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// C := A, where A has only its upper triangle.
template <class T>
void CopyHermitian(const View<T>& a, const View<T>& c) {
  for (std::int64_t j = 0; j < a.columns; ++j) {
    for (std::int64_t i = 0; i <= j; ++i) {
      const T x = a.isAdjoint ? Conj(a.data[j + i * a.ld]) : a.data[i + j * a.ld];
      c.data[i + j * c.ld] = x;
      c.data[j + i * c.ld] = Conj(x);
    }
  }
}

}  // namespace

template <class T>
bool InvertFactor(const View<T>& u) {
  constexpr int kBlock = kInverseOrder<T>;
  const int n = u.rows;
  if (n <= kBlock) {
    InvertCompact(u);
    return true;
  }
  const int blocks = (n + kBlock - 1) / kBlock;
  const int nb = ((n + blocks - 1) / blocks + 15) / 16 * 16;
  const Buffer<T> room = AllocateBuffer<T>(std::int64_t{n} * nb);
  if (!room) return false;

  const int last = (n - 1) / nb * nb;
  for (int j = last; j > 0; j -= nb) {
    Solve(Triangle::Upper, u.Block(0, 0, j, j), u.Block(0, j, j, std::min(nb, n - j)));
  }
  for (int j = 0; j <= last; j += nb) {
    const int width = std::min(nb, n - j);
    const View<T> corner = u.Block(j, j, width, width);
    InvertCompact(corner);
    if (j == 0) continue;
    const View<T> p = u.Block(0, j, j, width);
    const View<T> q = {room.get(), j, width, j};
    const View<T> full = {room.get() + std::int64_t{j} * width, width, width, width};
    CopyHermitian(corner, full);
    Multiply(T(-1), p, full, T(0), q);
    MultiplyToTriangle(Triangle::Upper, T(-1), q, p.Adjoint(), T(1), u.Block(0, 0, j, j));
    Copy(q, p);
  }
  DropImaginaryParts(n, u.data, u.ld);
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool InvertFactor(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
