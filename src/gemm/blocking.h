// How a product is cut so that packed blocks stay in the caches.
#pragma once

#include <algorithm>
#include <cstdint>

#include "gemm/operand.h"

namespace qlapack {

constexpr std::int64_t RoundUp(std::int64_t value, std::int64_t unit) {
  return (value + unit - 1) / unit * unit;
}

/// The rows, columns and depth of the blocks of a product whose sizes are all positive. A block of
/// A and one panel of B take at most 448 KiB.
template <class T>
struct GemmBlocking {
  std::int64_t mc;
  std::int64_t nc;
  std::int64_t kc;

  GemmBlocking(std::int64_t m, std::int64_t n, std::int64_t k) {
    using Traits = GemmTraits<T>;
    constexpr std::int64_t kBytes = 448 * 1024;
    const std::int64_t stepBytes = sizeof(T) * std::min(k, Traits::kKc);
    const std::int64_t most =
        (kBytes - Traits::kNr * stepBytes) / (Traits::kMr * stepBytes) * Traits::kMr;
    mc = std::min(most, RoundUp(m, Traits::kMr));
    nc = std::min(kPackedColumns, RoundUp(n, Traits::kNr));
    kc = std::min(k, Traits::kKc);
  }
};

/// The columns of B to pack right before a kernel reads them: at most 64 KiB.
template <class T>
std::int64_t FreshColumns(std::int64_t kc) {
  constexpr std::int64_t kNr = GemmTraits<T>::kNr;
  const std::int64_t columns = 64 * 1024 / (static_cast<std::int64_t>(sizeof(T)) * kc);
  return std::max(columns / kNr, std::int64_t{1}) * kNr;
}

}  // namespace qlapack
