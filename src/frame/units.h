// Lengths in whole units: vectors, cache lines, tiles.
#pragma once

#include <cstdint>

namespace qlapack {

/// The smallest multiple of `unit` that isn't below `count`.
constexpr std::int64_t RoundUp(std::int64_t count, std::int64_t unit) {
  return (count + unit - 1) / unit * unit;
}

/// The smallest odd multiple: columns that far apart don't fall on each other in the cache.
constexpr std::int64_t RoundUpToOdd(std::int64_t count, std::int64_t unit) {
  return ((count + unit - 1) / unit | 1) * unit;
}

}  // namespace qlapack
