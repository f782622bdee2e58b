#pragma once

#include <cstdint>

#include "frame/element.h"

namespace qlapack {

/// Up to this order the workspace has no room for threads.
template <class T>
constexpr int kLargestWithoutThreads = PerPrecision<T>(200, 200, 200, 100);

/// The elements that ?SYTRD asks for as its workspace. It needs none, but programs may have stored
/// the answers.
template <class T>
std::int64_t SytrdWorkspace(int n, int threads);

}  // namespace qlapack
