// Tiles of the inverses: copied, and inverted when they are triangular.
#pragma once

#include "frame/options.h"

namespace qlapack {

/// Copies a tile, or one triangle of it, on the calling thread.
template <class T>
void CopyTile(const char* part, int rows, int columns, const T* from, int ldFrom, T* to, int ldTo);

/// The inverse of a triangular tile, in its place.
template <class T>
void InvertTile(Triangle triangle, int n, T* a, int lda);

}  // namespace qlapack
