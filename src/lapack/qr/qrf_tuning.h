// How the four factorizations are run. Measured on 8 x86-64 cores with AVX-512.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/element.h"

namespace qlapack {

/// How many threads serve a matrix best: up to this size, waking the others takes longer than they
/// save.
inline int QrfThreads(std::int64_t m, std::int64_t n, int threads) {
  constexpr int kLargestForOne = 250 * 250;
  return m * n <= kLargestForOne ? 1 : threads;
}

/// Whether one thread does best to factor a matrix as a whole, not by panels.
inline bool IsOnePanel(std::int64_t m, std::int64_t n) { return m * n <= 500 * 500; }

/// The most columns of a matrix much higher than wide that is factored in its place.
inline constexpr int kWidestTallMatrix = 128;

/// Wide panels suit the matrix product, narrow ones the single thread that factors each while the
/// others wait for it. In large matrices they don't wait.
template <class T>
int QrfPanelWidth(int order) {
  constexpr int kUnit = 16;
  constexpr int kPanels = PerPrecision<T>(32, 32, 32, 64);
  const int units = (order / kPanels + kUnit / 2) / kUnit;
  return std::min(order, std::clamp(units, 2, 4) * kUnit);
}

}  // namespace qlapack
