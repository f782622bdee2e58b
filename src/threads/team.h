// A team: some threads of an open parallel region that share one piece of work. Each member calls
// the same function with the same arguments, apart from its own rank.
#pragma once

#include "service/service.h"
#include "threads/threads.h"
#include "threads/timeline.h"

namespace qlapack {

/// The team as one of its members sees it.
struct Team {
  TeamBarrierArea* barrier;  ///< readied for all members; a team of one needs none
  int members;
  int rank;  ///< of the calling thread: 0, ..., members - 1

  bool IsLeader() const { return rank == 0; }

  /// Returns once every member has called it.
  void Wait() const {
    if (members == 1) return;
    OwnCore::Leave();
    const Activity waiting(activity::kWaiting);
    BarrierWait(barrier, rank);
  }
};

/// The team of a thread that works alone.
inline constexpr Team kAlone = {nullptr, 1, 0};

}  // namespace qlapack
