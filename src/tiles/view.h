// Blocks of a matrix, and products and solves with them that read as on paper.
//
//     const View<T> a = {data, m, n, lda};
//     const View<T> u = a.Block(0, 0, k, k);
//     const View<T> b = a.Block(0, k, k, n - k);
//     const View<T> c = a.Block(k, k, m - k, n - k);
//     Solve(Triangle::Lower, u.Adjoint(), b);  // B := U^-H B
//     SubtractProduct(b.Adjoint(), b, c);      // C := C - B^H B
#pragma once

#include <cstdint>
#include <type_traits>

#include "frame/options.h"
#include "gemm/gemm.h"

namespace qlapack {

/// A block of a column-major matrix, or its adjoint: A^H is seen where A is stored. So an algorithm
/// for an upper triangle serves the lower one too, and one for columns serves rows.
template <class T>
struct View {
  T* data;
  int rows;  ///< as seen
  int columns;
  int ld;
  bool isAdjoint = false;
  OrvGemmPackParam packed = kPackedNone;  ///< which operand of a product `data` was packed as

  View Adjoint() const { return {data, columns, rows, ld, !isAdjoint, packed}; }

  /// The block whose first element is (i, j), which may lie just behind the last one.
  View Block(std::int64_t i, std::int64_t j, int blockRows, int blockColumns) const {
    T* const corner = data + (isAdjoint ? j + i * ld : i + j * ld);
    return {corner, blockRows, blockColumns, ld, isAdjoint};
  }

  /// The same, not to be changed.
  operator View<const T>() const { return {data, rows, columns, ld, isAdjoint, packed}; }
};

/// A block that is only read. Its type follows from the result's, so a View<T> serves as well.
template <class T>
using Operand = std::type_identity_t<View<const T>>;

/// C := alpha A B + beta C, on the calling thread. The factors may be packed.
template <class T>
void Multiply(std::type_identity_t<T> alpha, const Operand<T>& a, const Operand<T>& b,
              std::type_identity_t<T> beta, const View<T>& c);

/// The same by all threads of the call, for use outside of parallel regions.
template <class T>
void MultiplyOnAllThreads(std::type_identity_t<T> alpha, const Operand<T>& a, const Operand<T>& b,
                          std::type_identity_t<T> beta, const View<T>& c);

/// C := C - A B.
template <class T>
void SubtractProduct(const Operand<T>& a, const Operand<T>& b, const View<T>& c) {
  Multiply(T(-1), a, b, T(1), c);
}

/// The same for one triangle of a square C, as it is seen. The other one is neither read nor
/// written. For tiles, on the calling thread.
template <class T>
void MultiplyToTriangle(Triangle triangle, std::type_identity_t<T> alpha, const Operand<T>& a,
                        const Operand<T>& b, std::type_identity_t<T> beta, const View<T>& c);

/// C := A, on the calling thread.
template <class T>
void Copy(const Operand<T>& a, const View<T>& c);

/// The block A, packed in `room` as the left factor of products that go into blocks of C: packed
/// once, it serves them all. `room` takes as many elements as A has.
template <class T>
View<const T> PackLeftFactor(const Operand<T>& a, const View<T>& c, T* room);

/// The same for a right factor.
template <class T>
View<const T> PackRightFactor(const Operand<T>& b, const View<T>& c, T* room);

/// B := A^-1 B, where A is that triangle of the block as it is seen. On the calling thread. B := B
/// A^-1 is the same with the adjoints of both and the other triangle.
template <class T>
void Solve(Triangle triangle, const Operand<T>& a, const View<T>& b,
           Diagonal diagonal = Diagonal::NonUnit);

}  // namespace qlapack
