#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// Cuts 0, ..., extent - 1 into tiles of `edge`, a multiple of 4. The last tile ends at the extent:
/// up to three indices that don't fill a block of 4 make no tile of their own.
struct Tiling {
  std::int64_t extent;
  std::int64_t edge;

  std::int64_t Count() const {
    const std::int64_t inBlocks = extent / 4 * 4;
    return std::max<std::int64_t>((inBlocks + edge - 1) / edge, 1);
  }
  Range operator[](std::int64_t tile) const {
    return {tile * edge, tile + 1 < Count() ? (tile + 1) * edge : extent};
  }
};

}  // namespace qlapack
