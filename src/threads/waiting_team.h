#pragma once

#include "threads/team.h"

namespace qlapack {

/// Runs work(team) on every member of a team of up to `threads` threads, who wait for each other
/// with team.Wait(). On a busy machine two of them may share a core: in an OpenMP barrier the one
/// that waits would keep it for milliseconds, here it soon gives it to the other.
template <class Work>
void OnWaitingTeam(int threads, Work work) {
  TeamBarrierArea barrier;
  BarrierInit(&barrier, threads);
  OnTeam(threads, [&](int member, int members) {
    if (members != threads) {
#pragma omp single
      BarrierReinit(&barrier, members);
    }
    work(Team{&barrier, members, member});
  });
}

}  // namespace qlapack
