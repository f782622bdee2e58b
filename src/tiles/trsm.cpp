#include "tiles/trsm.h"

#include <algorithm>
#include <cstdint>

#include "frame/blas.h"
#include "vectors/lanes.h"

namespace qlapack {
namespace {

// Every form of the problem is the same one for the lines x of B, its columns on the left side and
// its rows on the right:
//
//     x(j) = (x(j) - G(j,0) x(0) - ... - G(j,j-1) x(j-1)) / G(j,j)
//
// G is A, or its transpose, or either from the last element backwards.

/// As many lines as fit a vector register are solved at once.
template <class T>
using Lines = Lanes<T, kVectorBytes / sizeof(Real<T>)>;

/// The order up to which the unknowns of some lines stay in registers.
template <class T>
constexpr int kLeaf = kIsComplex<T> ? 8 : 16;

/// G, with the reciprocals of its diagonal.
template <class T>
using Factors = T[kLeaf<T>][kLeaf<T>];

/// The distances between elements of B.
struct Strides {
  std::int64_t line;
  std::int64_t unknown;
};

/// Solves a group: kLeaf unknowns for each of Lines::kCount lines. The compiler has to know when
/// the lines are adjacent in memory.
template <bool AreAdjacent, class T>
void SolveGroup(const Factors<T>& g, T* x, Strides strides) {
  if (AreAdjacent) strides.line = 1;
  Lines<T> unknowns[kLeaf<T>] = {};
#pragma GCC unroll 16
  for (int j = 0; j < kLeaf<T>; ++j) {
    unknowns[j].Load(x + j * strides.unknown, strides.line, 0, Lines<T>::kCount);
  }
#pragma GCC unroll 16
  for (int j = 0; j < kLeaf<T>; ++j) {
    unknowns[j].Multiply(g[j][j]);
#pragma GCC unroll 16
    for (int i = j + 1; i < kLeaf<T>; ++i) unknowns[i].Subtract(g[i][j], unknowns[j]);
  }
#pragma GCC unroll 16
  for (int j = 0; j < kLeaf<T>; ++j) {
    unknowns[j].Store(x + j * strides.unknown, strides.line, 0, Lines<T>::kCount);
  }
}

/// Solves a smaller group, by way of a full one.
template <class T>
void SolvePart(const Factors<T>& g, T* x, Strides strides, int order, int lines) {
  T group[kLeaf<T>][Lines<T>::kCount] = {};
  for (int j = 0; j < order; ++j) {
    for (int i = 0; i < lines; ++i) group[j][i] = x[i * strides.line + j * strides.unknown];
  }
  SolveGroup<true>(g, &group[0][0], {1, Lines<T>::kCount});
  for (int j = 0; j < order; ++j) {
    for (int i = 0; i < lines; ++i) x[i * strides.line + j * strides.unknown] = group[j][i];
  }
}

template <class T>
class Solver {
 public:
  Solver(Side side, Triangle triangle, Op op, Diagonal diagonal, int lines, int lda, int ldb)
      : isLeft_(side == Side::Left),
        isLower_(triangle == Triangle::Lower),
        op_(op),
        diagonal_(diagonal),
        lines_(lines),
        lda_(lda),
        ldb_(ldb) {}

  void Solve(int order, const T* a, T* b) const {
    if (order <= kLeaf<T>) return SolveLeaf(order, a, b);
    const int head = (order / 2 + kLeaf<T> - 1) / kLeaf<T> * kLeaf<T>;
    const int tail = order - head;
    const T* const aTail = a + head * (lda_ + 1);
    T* const bTail = b + head * (isLeft_ ? 1 : ldb_);
    const T* const link = a + head * (isLower_ ? 1 : lda_);
    if (IsForward()) {
      Solve(head, a, b);
      Update(tail, head, link, b, bTail);
      Solve(tail, aTail, bTail);
    } else {
      Solve(tail, aTail, bTail);
      Update(head, tail, link, bTail, b);
      Solve(head, a, b);
    }
  }

 private:
  /// Whether G is the transpose of A.
  bool IsTurned() const { return isLeft_ == (op_ != Op::None); }
  /// Whether the first unknown comes first.
  bool IsForward() const { return isLower_ != IsTurned(); }

  void Update(int unknowns, int known, const T* link, const T* from, T* to) const {
    if (isLeft_) {
      blas::Gemm(op_, Op::None, unknowns, lines_, known, T(-1), link, lda_, from, ldb_, T(1), to,
                 ldb_);
    } else {
      blas::Gemm(Op::None, op_, lines_, unknowns, known, T(-1), from, ldb_, link, lda_, T(1), to,
                 ldb_);
    }
  }

  void SolveLeaf(int order, const T* a, T* b) const {
    constexpr int kCount = Lines<T>::kCount;
    const int first = IsForward() ? 0 : order - 1;
    const int direction = IsForward() ? 1 : -1;
    const Strides strides = {isLeft_ ? ldb_ : 1, direction * (isLeft_ ? 1 : ldb_)};
    Factors<T> g = {};
    ReadFactors(order, a + first * (lda_ + 1), direction, g);
    T* x = b + first * (isLeft_ ? 1 : ldb_);
    for (int line = 0; line < lines_; line += kCount, x += kCount * strides.line) {
      const int count = std::min(kCount, lines_ - line);
      if (order < kLeaf<T> || count < kCount) {
        SolvePart(g, x, strides, order, count);
      } else if (isLeft_) {
        SolveGroup<false>(g, x, strides);
      } else {
        SolveGroup<true>(g, x, strides);
      }
    }
  }

  void ReadFactors(int order, const T* a, int direction, Factors<T>& g) const {
    const std::int64_t row = direction * (IsTurned() ? lda_ : 1);
    const std::int64_t column = direction * (IsTurned() ? 1 : lda_);
    for (int j = 0; j < order; ++j) {
      for (int i = j + 1; i < order; ++i) g[i][j] = Value(a[i * row + j * column]);
      g[j][j] = diagonal_ == Diagonal::Unit ? T(1) : T(1) / Value(a[j * (row + column)]);
    }
  }
  T Value(T x) const { return op_ == Op::ConjTranspose ? Conj(x) : x; }

  const bool isLeft_;
  const bool isLower_;
  const Op op_;
  const Diagonal diagonal_;
  const int lines_;
  const std::int64_t lda_;
  const std::int64_t ldb_;
};

}  // namespace

template <class T>
void TileTrsm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, const T* a,
              int lda, T* b, int ldb) {
  const bool isLeft = side == Side::Left;
  Solver<T>(side, triangle, op, diagonal, isLeft ? n : m, lda, ldb).Solve(isLeft ? m : n, a, b);
}

template <class T>
void SolveTriangular(Triangle triangle, Op op, Diagonal diagonal, int n, int nrhs, const T* a,
                     int lda, T* b, int ldb) {
  constexpr int kFew = 8;  // The time goes into reading A, but the BLAS has threads share B.
  if (nrhs <= kFew) {
    TileTrsm(Side::Left, triangle, op, diagonal, n, nrhs, a, lda, b, ldb);
  } else {
    blas::Trsm(Side::Left, triangle, op, diagonal, n, nrhs, T(1), a, lda, b, ldb);
  }
}

#define QLAPACK_DEFINE(letter, T)                                                         \
  template void TileTrsm(Side, Triangle, Op, Diagonal, int, int, const T*, int, T*, int); \
  template void SolveTriangular(Triangle, Op, Diagonal, int, int, const T*, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
