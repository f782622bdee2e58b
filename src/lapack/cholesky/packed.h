// Conversion between packed and full storage of a triangle, for callers inside the library, on
// several threads where that pays. Arguments and INFO are those of the LAPACK routines of the same
// names.
#pragma once

namespace qlapack {

/// Packed AP to the triangle of A; the other triangle stays as it is.
template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info);

/// The triangle of A to packed AP.
template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info);

/// The threads that take part.
int ThreadsToCopy(int n);

}  // namespace qlapack
