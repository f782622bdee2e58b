#pragma once

#include <cstdint>

namespace qlapack {

/// The elements that ?SYTRD asks for as its workspace. It needs none, but programs may have stored
/// the answers.
template <class T>
std::int64_t SytrdWorkspace(int n, int threads);

}  // namespace qlapack
