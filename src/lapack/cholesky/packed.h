// Conversion between packed and full storage of a triangle, for callers inside the library.
#pragma once

#include "frame/options.h"
#include "threads/threads.h"

namespace qlapack {

/// Some rows and columns of a matrix.
struct Rectangle {
  Range rows;
  Range columns;
};

/// The elements of a triangle that lie in a block, from packed AP to A or back, on the calling
/// thread.
template <class T>
void UnpackBlock(Triangle triangle, int n, const T* ap, T* a, int lda, const Rectangle& block);
template <class T>
void PackBlock(Triangle triangle, int n, const T* a, int lda, T* ap, const Rectangle& block);

/// The whole triangle, on several threads where that pays: as LAPACK routines.
template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info);
template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info);

}  // namespace qlapack
