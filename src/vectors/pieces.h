// Columns that push each other out of the caches. A few rows at a time, their lines would leave the
// cache before the next rows are there: so they are read and written in long pieces, one column
// after the other, by way of a copy.
#pragma once

#include <algorithm>

#include "frame/collisions.h"
#include "vectors/elements.h"

namespace qlapack {

/// Whether the columns of a tile collide: if there are only a few, a set of the cache holds a line
/// of each.
template <class T, int Columns>
constexpr bool DoTilesCollide(std::int64_t ld) {
  return Columns >= 8 && DoColumnsCollide<T>(ld);
}

/// B := A.
template <class T>
void CopyPiece(std::int64_t rows, std::int64_t columns, const T* a, std::int64_t lda, T* b,
               std::int64_t ldb) {
  for (std::int64_t j = 0; j < columns; ++j) CopyElements(rows, a + j * lda, b + j * ldb);
}

/// Calls work(i, rows, copy, ld) for pieces of `count` rows, with room for a copy of up to
/// `Columns` columns of them. None is much shorter than the others.
template <int Columns, class T, class Work>
void ForEachPiece(std::int64_t count, Work work) {
  constexpr std::int64_t kMost = 32 * 1024 / Columns / sizeof(T);
  constexpr std::int64_t kLd = SpacedColumns<T>(kMost);
  alignas(64) Real<T> copy[Columns * kLd * kParts<T>];  // not initialised
  for (std::int64_t i = 0, rows; i < count; i += rows) {
    const std::int64_t left = count - i;
    rows = left <= kMost ? left : std::min(kMost, (left + 1) / 2);
    work(i, rows, reinterpret_cast<T*>(copy), kLd);
  }
}

}  // namespace qlapack
