#include "lapack/cholesky/potrf_tile.h"

#include <cmath>

#include "gemm/gemm.h"
#include "tiles/trsm.h"
#include "vectors/lanes.h"

namespace qlapack {
namespace {

/// The order up to which columns are held in registers.
template <class T>
constexpr int kLeaf = sizeof(T) < 16 ? 16 : 8;

/// Factors a matrix of order n <= kLeaf, column by column. That of an upper triangle is read as the
/// lower one of its conjugate.
template <class T>
int FactorLeaf(Triangle triangle, int n, T* a, std::int64_t lda) {
  const bool isUpper = triangle == Triangle::Upper;
  const std::int64_t toNextRow = isUpper ? lda : 1;
  const std::int64_t toNextColumn = isUpper ? 1 : lda;

  Lanes<T, kLeaf<T>> columns[kLeaf<T>];
  for (int j = 0; j < n; ++j) columns[j].Load(a + j * toNextColumn, toNextRow, j, n);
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
  for (int j = 0; j < n; ++j) columns[j].Store(a + j * toNextColumn, toNextRow, j, n);
  return info;
}

/// The order up to which a triangle is computed as a whole square, of which half is thrown away.
constexpr int kSquare = 32;

/// C -= op(A) op(B)^H, with C m x n.
template <class T>
void Subtract(Op op, int m, int n, int k, const T* a, const T* b, int ld, T beta, T* c, int ldc) {
  GemmComputeWrapper(kPackedNone, TransCodeOf(op), op == Op::None ? kConjTrans : kNoTrans, m, n, k,
                     a, ld, b, ld, c, ldc, T(-1), beta);
}

}  // namespace

template <class T>
void UpdateTriangle(Triangle triangle, Op op, int n, int k, const T* a, int lda, T* c, int ldc) {
  const bool isUpper = triangle == Triangle::Upper;
  if (n <= kSquare) {
    T square[kSquare * kSquare];
    Subtract(op, n, n, k, a, a, lda, T(0), square, kSquare);
    for (std::int64_t j = 0; j < n; ++j) {
      const int begin = isUpper ? 0 : j;
      const int end = isUpper ? j + 1 : n;
      for (int i = begin; i < end; ++i) c[i + j * ldc] += square[i + j * kSquare];
    }
    return;
  }
  const int head = (n / 2 + kSquare - 1) / kSquare * kSquare;
  const int tail = n - head;
  const T* const rest = a + head * (op == Op::None ? 1 : std::int64_t{lda});
  UpdateTriangle(triangle, op, head, k, a, lda, c, ldc);
  if (isUpper) {
    Subtract(op, head, tail, k, a, rest, lda, T(1), c + head * std::int64_t{ldc}, ldc);
  } else {
    Subtract(op, tail, head, k, rest, a, lda, T(1), c + head, ldc);
  }
  UpdateTriangle(triangle, op, tail, k, rest, lda, c + head * (std::int64_t{ldc} + 1), ldc);
}

template <class T>
int PotrfTile(Triangle triangle, int n, T* a, int lda) {
  if (n <= kLeaf<T>) return FactorLeaf(triangle, n, a, lda);
  const bool isUpper = triangle == Triangle::Upper;
  const int head = (n / 2 + kLeaf<T> - 1) / kLeaf<T> * kLeaf<T>;
  const int tail = n - head;
  T* const panel = a + head * (isUpper ? std::int64_t{lda} : 1);
  T* const rest = a + head * (std::int64_t{lda} + 1);

  if (const int info = PotrfTile(triangle, head, a, lda)) return info;
  TileTrsm(isUpper ? Side::Left : Side::Right, triangle, kAdjoint<T>, Diagonal::NonUnit,
           isUpper ? head : tail, isUpper ? tail : head, a, lda, panel, lda);
  UpdateTriangle(triangle, isUpper ? kAdjoint<T> : Op::None, tail, head, panel, lda, rest, lda);
  const int info = PotrfTile(triangle, tail, rest, lda);
  return info == 0 ? 0 : head + info;
}

#define QLAPACK_DEFINE(letter, T)                                               \
  template void UpdateTriangle(Triangle, Op, int, int, const T*, int, T*, int); \
  template int PotrfTile(Triangle, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
