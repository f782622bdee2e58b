// Conversion between packed and full storage of a triangle, for callers inside the library, on
// several threads where that pays.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// The packed triangle AP to that of A; the other one stays as it is.
template <class T>
void Unpack(Triangle triangle, int n, const T* ap, T* a, int lda);
/// The triangle of A to packed AP.
template <class T>
void Pack(Triangle triangle, int n, const T* a, int lda, T* ap);

// The same with the arguments, checks and INFO of the LAPACK routines.

template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info);
template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info);

/// The threads that take part.
int ThreadsToCopy(int n);

}  // namespace qlapack
