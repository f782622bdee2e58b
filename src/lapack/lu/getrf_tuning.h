#pragma once

namespace qlapack {

/// What GetrfTune can tell. The numbers are those that all factorizations use for these questions.
enum GetrfTuneKind {
  kGetrfThreads = 1,       ///< the thread count that suits the size, at most `threads`
  kGetrfPanelTeam = 3,     ///< how many threads factor a panel together
  kGetrfUpdateTeam = 4,    ///< how many threads update a block column together near the end
  kGetrfBlockSize = 5,     ///< the width of a block column
  kGetrfPackedPanels = 8,  ///< 1 when packing each panel once pays, else 0
  kGetrfMinimalSize = 10   ///< up to which width one thread is best
};

/// Measured settings for an m x n matrix; -1 for any other kind.
template <class T>
int GetrfTune(int m, int n, int threads, int kind);

}  // namespace qlapack
