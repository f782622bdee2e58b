// How a product is cut so that packed blocks stay in the caches.
#pragma once

#include <algorithm>
#include <cstdint>

#include "gemm/operand.h"

namespace qlapack {

constexpr std::int64_t DivideUp(std::int64_t value, std::int64_t unit) {
  return (value + unit - 1) / unit;
}
constexpr std::int64_t RoundUp(std::int64_t value, std::int64_t unit) {
  return DivideUp(value, unit) * unit;
}

/// The rows of a packed block of A: with one panel of B it takes at most 448 KiB. They are as many
/// in every block as the tile allows, so that no block is left with a few rows. m and k are
/// positive.
template <class T>
std::int64_t RowsOfBlock(std::int64_t m, std::int64_t k) {
  using Traits = GemmTraits<T>;
  constexpr std::int64_t kBytes = 448 * 1024;
  const std::int64_t stepBytes = sizeof(T) * std::min(k, Traits::kKc);
  const std::int64_t most =
      (kBytes - Traits::kNr * stepBytes) / (Traits::kMr * stepBytes) * Traits::kMr;
  return RoundUp(DivideUp(m, DivideUp(m, most)), Traits::kMr);
}

}  // namespace qlapack
