// Columns that push each other out of the caches.
#pragma once

#include <cstdint>

#include "frame/units.h"

namespace qlapack {

/// Whether columns that are so many elements apart share a few sets of the caches: where the
/// distance is a multiple of a page. What reads such columns again and again needs a copy.
template <class T>
constexpr bool DoColumnsCollide(std::int64_t ld) {
  return ld * sizeof(T) % 4096 == 0;
}

/// The distance of columns in a copy, which don't collide: an odd number of cache lines.
template <class T>
constexpr std::int64_t SpacedColumns(std::int64_t rows) {
  return RoundUpToOdd(rows, 64 / sizeof(T));
}

}  // namespace qlapack
