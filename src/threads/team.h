#pragma once

namespace qlapack {

/// Some threads that share one piece of work, as one of its members sees it. Each calls the same
/// function with the same arguments, apart from its own rank.
struct Team {
  int members;
  int rank;  ///< 0, ..., members - 1

  bool IsLeader() const { return rank == 0; }
};

/// The team of a thread that works alone.
inline constexpr Team kAlone = {1, 0};

}  // namespace qlapack
