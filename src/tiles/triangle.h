// Products and inverses of triangular matrices of any order: in their place, on the calling thread.
// A triangle is that of the block as it is seen. The other one is neither read nor written.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// C := A in one triangle. Both are seen the same way.
template <class T>
void CopyTriangle(Triangle triangle, const View<T>& a, const View<T>& c);

/// B := alpha A B, where A is that triangle.
template <class T>
void MultiplyByTriangle(Triangle triangle, std::type_identity_t<T> alpha, const View<T>& a,
                        const View<T>& b);

/// Puts the upper triangle of U U^H in the place of U.
template <class T>
void MultiplyByAdjoint(const View<T>& u);

/// Puts the solution of X A = I in the place of the triangle A.
template <class T>
void InvertTriangle(Triangle triangle, const View<T>& a);

/// Whether the reciprocal of an element on the diagonal overflows.
template <class T>
bool HasInfiniteReciprocal(const View<T>& a);

}  // namespace qlapack
