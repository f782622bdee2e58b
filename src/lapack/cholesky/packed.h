// Conversion between packed and full storage of a triangle, on several threads where that pays, for
// callers inside the library.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// Packed AP to the triangle of A; the other triangle stays as it is.
template <class T>
void Unpack(Triangle triangle, int n, const T* ap, T* a, int lda);

/// The triangle of A to packed AP.
template <class T>
void Pack(Triangle triangle, int n, const T* a, int lda, T* ap);

/// The same as LAPACK routines.
template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info);

template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info);

}  // namespace qlapack
