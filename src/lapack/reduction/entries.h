// The entries of a Hermitian matrix, of which one triangle is stored.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// The largest part of an entry; NaN if there is one.
template <class T>
Real<T> LargestEntry(Triangle triangle, int n, T* a, int lda);

/// A := factor A.
template <class T>
void ScaleTriangle(Triangle triangle, int n, T* a, int lda, Real<T> factor);

}  // namespace qlapack
