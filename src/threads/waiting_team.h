#pragma once

#include "threads/task_graph.h"
#include "threads/team.h"

namespace qlapack {

/// Runs work(team) on every member of a team of up to `threads` threads, who wait for each other
/// with team.Wait(). On a busy machine two of them may share a core: in an OpenMP barrier the one
/// that waits would keep it for milliseconds, here it soon gives it to the other.
template <class Work>
void OnWaitingTeam(int threads, Work work) {
  TeamBarrierArea barrier;
  BarrierInit(&barrier, threads);
  SharedCounter isReadyForFewer;
  OnTeam(threads, [&](int member, int members) {
    if (members != threads && member == 0) {
      BarrierReinit(&barrier, members);
      isReadyForFewer.Store(1);
    }
    for (Idle idle; members != threads && isReadyForFewer.Load() == 0;) idle();
    work(Team{&barrier, members, member});
  });
}

}  // namespace qlapack
