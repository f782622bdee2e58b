#pragma once

namespace qlapack {

/// What Getrf2Tune can tell. The numbers are those that all factorizations use for these questions.
enum Getrf2TuneKind {
  kGetrf2TeamSize = 0,  ///< how many threads factor a panel together, at most `threads`
  kGetrf2LeafWidth = 5  ///< up to which width the team does not split a panel
};

/// Measured settings for a panel; -1 for any other kind.
template <class T>
int Getrf2Tune(int rows, int columns, int threads, int kind);

}  // namespace qlapack
