#include "tiles/triangle.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// A triangle as (first corner; 0 second). A lower one is that from its last row and column on.
template <class T>
struct Halves {
  Halves(Triangle triangle, const View<T>& a, int unit)
      : head(ShareInUnits(a.rows, unit, 2, 0)), tail{head.end, a.rows} {
    if (triangle == Triangle::Lower) std::swap(head, tail);
    first = a.Block(head.begin, head.begin, head.Count(), head.Count());
    corner = a.Block(head.begin, tail.begin, head.Count(), tail.Count());
    second = a.Block(tail.begin, tail.begin, tail.Count(), tail.Count());
  }

  Range head, tail;  ///< the rows of `first` and of `second`
  View<T> first, corner, second;
};

/// Room for a square of zeros that has the order of A, up to kLeaf, and is seen as A is.
template <class T, int kLeaf>
class Square {
 public:
  View<T> Like(const View<T>& a) { return {elements_, a.rows, a.rows, kLeaf, a.isAdjoint}; }

 private:
  T elements_[kLeaf * kLeaf] = {};
};

template <class T>
void Negate(const View<T>& a) {
  if (a.isAdjoint) return Negate(a.Adjoint());
  for (std::int64_t j = 0; j < a.columns; ++j) {
    T* const column = a.data + j * a.ld;
    std::transform(column, column + a.rows, column, std::negate<>());
  }
}

/// Solves X A = I, or A X = I if the inverse overflows, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(Triangle triangle, const View<T>& a, bool overflows) {
  Square<T, kLeaf> room;
  const View<T> x = room.Like(a);
  for (int j = 0; j < a.rows; ++j) x.data[j + j * x.ld] = T(1);
  overflows ? Solve(triangle, a, x) : Solve(Opposite(triangle), a.Adjoint(), x.Adjoint());
  CopyTriangle(triangle, x, a);
}

/// The inverse of (U V; 0 W) is (U^-1 -U^-1 V W^-1; 0 W^-1).
///
/// V is multiplied by the inverse of U, not solved for: so the errors of X A - I are units of
/// rounding of |X| |A|, whatever the condition of A is. But where a reciprocal overflows, only
/// solutions keep it to its place.
template <class T>
void InvertInHalves(Triangle triangle, const View<T>& a, bool overflows) {
  constexpr int kLeaf = 16;
  if (a.rows <= kLeaf) return InvertLeaf<kLeaf>(triangle, a, overflows);
  const auto [head, tail, first, corner, second] = Halves(triangle, a, kLeaf);
  if (overflows) {
    Negate(corner);
    Solve(triangle, first, corner);
    InvertInHalves(triangle, first, overflows);
  } else {
    InvertInHalves(triangle, first, overflows);
    MultiplyByTriangle(triangle, T(-1), first, corner);
  }
  Solve(Opposite(triangle), second.Adjoint(), corner.Adjoint());
  InvertInHalves(triangle, second, overflows);
}

/// Up to this order a triangle is multiplied as a square.
constexpr int kLeaf = 32;

template <class T>
void MultiplyByLeaf(Triangle triangle, T alpha, const View<T>& a, const View<T>& b) {
  constexpr int kColumns = 64;
  Square<T, kLeaf> room;
  const View<T> factor = room.Like(a);
  CopyTriangle(triangle, a, factor);
  T copies[kLeaf * kColumns];
  for (int j = 0; j < b.columns; j += kColumns) {
    const View<T> c = b.Block(0, j, b.rows, std::min(kColumns, b.columns - j));
    const View<T> copy = {copies, c.rows, c.columns, b.isAdjoint ? kColumns : kLeaf, b.isAdjoint};
    Copy(c, copy);
    Multiply(alpha, factor, copy, T(0), c);
  }
}

template <class T>
void MultiplyLeafByAdjoint(const View<T>& u) {
  Square<T, kLeaf> forFactor, forProduct;
  const View<T> factor = forFactor.Like(u), product = forProduct.Like(u);
  CopyTriangle(Triangle::Upper, u, factor);
  Multiply(T(1), factor, factor.Adjoint(), T(0), product);
  CopyTriangle(Triangle::Upper, product, u);
}

}  // namespace

template <class T>
void CopyTriangle(Triangle triangle, const View<T>& a, const View<T>& c) {
  const char* const uplo = (triangle == Triangle::Upper) != a.isAdjoint ? "U" : "L";
  LacpyWithThreads(uplo, a.rows, a.rows, a.data, a.ld, c.data, c.ld, 1, ThreadPolicyTuned);
}

template <class T>
void MultiplyByTriangle(Triangle triangle, std::type_identity_t<T> alpha, const View<T>& a,
                        const View<T>& b) {
  if (a.rows <= kLeaf) return MultiplyByLeaf(triangle, alpha, a, b);
  const auto [head, tail, first, corner, second] = Halves(triangle, a, kLeaf);
  const View<T> ofFirst = b.Block(head.begin, 0, head.Count(), b.columns);
  const View<T> ofSecond = b.Block(tail.begin, 0, tail.Count(), b.columns);
  MultiplyByTriangle(triangle, alpha, first, ofFirst);
  Multiply(alpha, corner, ofSecond, T(1), ofFirst);
  MultiplyByTriangle(triangle, alpha, second, ofSecond);
}

/// (U V; 0 W) gives U U^H + V V^H, V W^H and W W^H.
template <class T>
void MultiplyByAdjoint(const View<T>& u) {
  if (u.rows <= kLeaf) return MultiplyLeafByAdjoint(u);
  const auto [head, tail, first, corner, second] = Halves(Triangle::Upper, u, kLeaf);
  MultiplyByAdjoint(first);
  MultiplyToTriangle(Triangle::Upper, T(1), corner, corner.Adjoint(), T(1), first);
  MultiplyByTriangle(Triangle::Upper, T(1), second, corner.Adjoint());
  MultiplyByAdjoint(second);
}

template <class T>
void InvertTriangle(Triangle triangle, const View<T>& a) {
  InvertInHalves(triangle, a, HasInfiniteReciprocal(a));
}

template <class T>
bool HasInfiniteReciprocal(const View<T>& a) {
  for (std::int64_t i = 0; i < a.rows; ++i) {
    const T* const pivot = a.data + i * a.ld + i;
    if (!HasTinyPivot(1, pivot, a.ld)) continue;
    const T reciprocal = T(1) / *pivot;
    if (std::isinf(std::real(reciprocal)) || std::isinf(std::imag(reciprocal))) return true;
  }
  return false;
}

#define QLAPACK_DEFINE(letter, T)                                                \
  template void CopyTriangle(Triangle, const View<T>&, const View<T>&);          \
  template void MultiplyByTriangle(Triangle, T, const View<T>&, const View<T>&); \
  template void MultiplyByAdjoint(const View<T>&);                               \
  template void InvertTriangle(Triangle, const View<T>&);                        \
  template bool HasInfiniteReciprocal(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
