// The workspace that callers of ?GETRI are told to bring. They may have stored the answers, so
// these don't follow the way the work is done now.
#pragma once

#include <cstdint>

#include "tiles/tile_tuning.h"

namespace qlapack {

/// What WORK(1) says.
template <class T>
std::int64_t GetriWorkspace(int n);

/// The tiles that the answers give room for. With many threads, the work has tiles of that order.
template <class T>
TileTuning GetriTilesTold(int n, int threads);

}  // namespace qlapack
