#pragma once

namespace qlapack {

/// What PotrfTune can tell. The numbers are those that all factorizations use for these questions.
enum PotrfTuneKind {
  kPotrfThreads = 1,       ///< the thread count that suits the order, at most `threads`
  kPotrfTileOrder = 5,     ///< the order of a tile
  kPotrfMinimalOrder = 10  ///< from which order on several threads pay
};

/// Measured settings for a matrix of order n; 0 for any other kind.
template <class T>
int PotrfTune(int n, int threads, int kind);

}  // namespace qlapack
