#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "frame/element.h"

namespace qlapack {

/// What a workspace query puts in WORK(1): a number that is not smaller than `count`, though a
/// float may have to round it.
template <class T>
T WorkspaceAnswer(std::int64_t count) {
  using R = Real<T>;
  const R answer = static_cast<R>(count);
  const bool isShort = static_cast<std::int64_t>(answer) < count;
  return isShort ? std::nextafter(answer, std::numeric_limits<R>::infinity()) : answer;
}

}  // namespace qlapack
