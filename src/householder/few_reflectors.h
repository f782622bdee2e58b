// Up to four reflectors on a few columns: most of the work is to read the reflectors, so all their
// products are taken in one pass over the rows.
#pragma once

#include "tiles/view.h"

namespace qlapack {

inline constexpr int kFewReflectors = 4;

/// The most columns that they are applied to.
inline constexpr int kFewColumns = 12;
/// The most rows at a time, if one of the views is an adjoint: columns of these are copied.
inline constexpr int kFewRows = 256;
/// Products of longer columns are added up from those of pieces: that keeps rounding errors small.
inline constexpr int kRowsOfSum = 2048;

/// S := S + V^H V above the diagonal, and W := W + V^H C. S and W lie in columns.
template <class T>
void AddProductsOfFew(const Operand<T>& v, const Operand<T>& c, const View<T>& s, const View<T>& w);

/// C := C - V Y, or -V Y where C is fresh. C may lie where V was copied from.
template <class T>
void SubtractFew(const Operand<T>& v, const Operand<T>& y, const View<T>& c, bool isFresh = false);

/// Copies a few columns that lie in rows, as those of an adjoint view do, to where they have room
/// for whole vectors.
template <class T>
void CopyFew(const Operand<T>& a, T* copy, int ld);

}  // namespace qlapack
