/*
 * Turns operations on views, which may show the adjoint of what is stored, into products, solves
 * and copies on the stored elements. A product is first flipped if its target is an adjoint, then
 * its factors are described as operands, and the result is computed whole or in one triangle. A
 * factor that is packed ahead has to be packed for a target seen the same way as that of the
 * product, since the flip swaps left and right.
 */
#include "tiles/view.h"

#include <algorithm>

#include "frame/units.h"
#include "gemm/worker.h"
#include "tiles/trsm.h"
#include "vectors/elements.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// A factor as the matrix product takes it: on the left kPackedA, on the right kPackedB.
template <OrvGemmPackParam Which, class T>
GemmOperand<T, Which> FactorOf(const View<const T>& x) {
  // Lines are the rows of a left factor and the columns of a right one. Steps along the depth are
  // adjacent in memory for a left factor that is an adjoint and for a right one that is not.
  // Packing overrides both.
  constexpr bool isLeft = Which == kPackedA;
  return {.form = x.packed != kPackedNone ? OperandForm::Packed
                  : x.isAdjoint == isLeft ? OperandForm::StepsAdjacent
                                          : OperandForm::LinesAdjacent,
          .lines = isLeft ? x.rows : x.columns,
          .depth = isLeft ? x.columns : x.rows,
          .data = x.data,
          .ld = x.ld};
}

/// A product that goes into an adjoint is seen as C^H = B^H A^H.
template <class T>
GemmProduct<T> ProductOf(T alpha, const View<const T>& a, const View<const T>& b, T beta,
                         const View<T>& c) {
  // The scalars are conjugated too: (alpha A B + beta C)^H = conj(alpha) B^H A^H + conj(beta) C^H.
  // The target is then seen as it is stored, so this happens once.
  if (c.isAdjoint) {
    return ProductOf(Conj(alpha), b.Adjoint(), a.Adjoint(), Conj(beta), c.Adjoint());
  }
  return {.a = FactorOf<kPackedA>(a),
          .b = FactorOf<kPackedB>(b),
          .c = c.data,
          .ldc = c.ld,
          .alpha = alpha,
          .beta = beta,
          .conjugation = a.isAdjoint + 2 * b.isAdjoint};
}

/// The order up to which a triangle is computed as a whole square, of which half is thrown away:
/// packed factors have to be cut in whole panels.
template <class T>
constexpr int kPackedSquare = PerPrecision<T>(48, 24, 32, 32);

/// Copies one triangle of a square.
template <class T>
void CopyTriangle(Triangle triangle, int n, const T* from, std::int64_t ldFrom, T* to,
                  std::int64_t ldTo) {
  for (int j = 0; j < n; ++j) {
    const int begin = triangle == Triangle::Upper ? 0 : j;
    const int end = triangle == Triangle::Upper ? j + 1 : n;
    std::copy(from + begin + j * ldFrom, from + end + j * ldFrom, to + begin + j * ldTo);
  }
}

/// The triangle on the rows and columns in `lines`: two smaller ones, and the block between them.
template <class T>
void ComputeTriangle(Triangle triangle, const GemmProduct<T>& product, Range lines) {
  constexpr int Square = kPackedSquare<T>;
  const int n = lines.Count();
  // The direct way is only tried where C is simply added to. An alpha of zero, an empty depth or
  // another beta is left to the worker.
  const bool isPlain = product.alpha != T(0) && product.a.depth > 0 && product.beta == T(1);
  if (isPlain && IsFasterDirectly(product, lines, lines)) {
    return MultiplyDirectly(product, lines, lines,
                            triangle == Triangle::Upper ? PartOfC::Upper : PartOfC::Lower);
  }
  if (n <= Square) {
    // The worker fills whole blocks, so it gets a square of its own, and the other triangle of C
    // is not touched. The triangle of C is copied in first because beta may need it.
    T square[Square * Square];
    std::fill_n(square, n * Square, T(0));
    T* const c = product.c + lines.begin * (product.ldc + 1);
    CopyTriangle(triangle, n, c, product.ldc, square, Square);
    GemmProduct<T> whole = product;
    // The worker indexes C by the lines of the whole product, so the origin is moved back. With
    // Square = 48 and lines from 48 on, it lies 48 * 49 = 2352 elements before the square, and
    // element (48,48) falls on square[0].
    whole.c = square - lines.begin * (Square + 1);
    whole.ldc = Square;
    GemmTeamWorker(whole, lines, lines);
    return CopyTriangle(triangle, n, square, Square, c, product.ldc);
  }
  // Cuts fall on multiples of Square, as packed panels need. With Square = 48, n = 100 gives 50
  // rounded up to 96, so a head of 96 and a tail of 4. The tail isn't empty, since n > Square
  // here.
  const std::int64_t middle = lines.begin + RoundUp(n / 2, Square);
  const Range head = {lines.begin, middle};
  const Range tail = {middle, lines.end};
  const bool isUpper = triangle == Triangle::Upper;
  ComputeTriangle(triangle, product, head);
  GemmTeamWorker(product, isUpper ? head : tail, isUpper ? tail : head);
  ComputeTriangle(triangle, product, tail);
}

template <class T>
View<const T> Pack(OrvGemmPackParam which, const View<const T>& a, T* room) {
  // The view points into room, which must outlive it. It keeps isAdjoint, from which ProductOf
  // still derives the conjugation.
  GemmPackWrapper(which, a.isAdjoint ? kConjTrans : kNoTrans, a.rows, a.columns, a.data, a.ld,
                  room);
  return {room, a.rows, a.columns, a.ld, a.isAdjoint, which};
}

}  // namespace

template <class T>
void Multiply(std::type_identity_t<T> alpha, const Operand<T>& a, const Operand<T>& b,
              std::type_identity_t<T> beta, const View<T>& c) {
  const GemmProduct<T> product = ProductOf(alpha, a, b, beta, c);
  GemmTeamWorker(product, {0, product.a.lines}, {0, product.b.lines});
}

template <class T>
void MultiplyOnAllThreads(std::type_identity_t<T> alpha, const Operand<T>& a, const Operand<T>& b,
                          std::type_identity_t<T> beta, const View<T>& c) {
  GemmTeamDriver(ProductOf(alpha, a, b, beta, c));
}

template <class T>
void MultiplyToTriangle(Triangle triangle, std::type_identity_t<T> alpha, const Operand<T>& a,
                        const Operand<T>& b, std::type_identity_t<T> beta, const View<T>& c) {
  // The upper triangle of C^H is the lower one of C as stored, so the triangle flips along with
  // the product.
  ComputeTriangle(c.isAdjoint ? Opposite(triangle) : triangle, ProductOf(alpha, a, b, beta, c),
                  {0, c.rows});
}

template <class T>
void Copy(const Operand<T>& a, const View<T>& c) {
  // If both are adjoints, this ends in a plain copy of the stored blocks. If just one is, the
  // elements are transposed, and conjugated when complex.
  if (c.isAdjoint) return Copy(a.Adjoint(), c.Adjoint());
  if (!a.isAdjoint) return CopyBlock(a.rows, a.columns, a.data, a.ld, c.data, c.ld);
  TransposeBlock<T, kVectorBytes, kIsComplex<T>>(a.columns, a.rows, a.data, a.ld, c.data, c.ld);
}

// In C^H = B^H A^H the left factor is the right one.

template <class T>
View<const T> PackLeftFactor(const Operand<T>& a, const View<T>& c, T* room) {
  // For an adjoint target ProductOf takes A^H as its right factor, so that is what gets packed.
  // The outer Adjoint() is undone by the one in ProductOf.
  return c.isAdjoint ? Pack(kPackedB, a.Adjoint(), room).Adjoint() : Pack(kPackedA, a, room);
}

template <class T>
View<const T> PackRightFactor(const Operand<T>& b, const View<T>& c, T* room) {
  return c.isAdjoint ? Pack(kPackedA, b.Adjoint(), room).Adjoint() : Pack(kPackedB, b, room);
}

template <class T>
void Solve(Triangle triangle, const Operand<T>& a, const View<T>& b, Diagonal diagonal) {
  // The triangle is given as A is seen, but TileTrsm wants it as stored. For example, a lower A^H
  // solved into an adjoint B becomes a solve with the stored upper A on the right side, without a
  // transpose: X A = B.
  const Triangle stored = a.isAdjoint ? Opposite(triangle) : triangle;
  if (b.isAdjoint) {  // B^H := B^H A^-H
    TileTrsm(Side::Right, stored, a.isAdjoint ? Op::None : kAdjoint<T>, diagonal, b.columns, b.rows,
             a.data, a.ld, b.data, b.ld);
  } else {
    TileTrsm(Side::Left, stored, a.isAdjoint ? kAdjoint<T> : Op::None, diagonal, b.rows, b.columns,
             a.data, a.ld, b.data, b.ld);
  }
}

#define QLAPACK_DEFINE(letter, T)                                                              \
  template void Multiply(T, const View<const T>&, const View<const T>&, T, const View<T>&);    \
  template void MultiplyOnAllThreads(T, const View<const T>&, const View<const T>&, T,         \
                                     const View<T>&);                                          \
  template void MultiplyToTriangle(Triangle, T, const View<const T>&, const View<const T>&, T, \
                                   const View<T>&);                                            \
  template void Copy(const View<const T>&, const View<T>&);                                    \
  template View<const T> PackLeftFactor(const View<const T>&, const View<T>&, T*);             \
  template View<const T> PackRightFactor(const View<const T>&, const View<T>&, T*);            \
  template void Solve(Triangle, const View<const T>&, const View<T>&, Diagonal);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
