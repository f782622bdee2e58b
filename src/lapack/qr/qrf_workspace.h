// The workspace that callers of the four factorizations are told to bring. They may have stored the
// answers, so these don't follow the way the work is done now, which needs memory of its own.
#pragma once

#include <algorithm>
#include <cstdint>

#include "householder/block_reflector.h"
#include "threads/threads.h"

namespace qlapack {

/// What a call can't do without.
inline std::int64_t LeastQrfWorkspace(int m, int n, Direction direction) {
  return std::max(1, direction.isRow ? m : n);
}

/// What WORK(1) says.
template <class T>
std::int64_t QrfWorkspace(int m, int n, Direction direction, ThreadBudget budget);

}  // namespace qlapack
