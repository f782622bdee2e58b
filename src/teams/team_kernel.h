// What all kernels for teams share.
//
// A ...Team kernel is called by every member of a team that runs already, with the same arguments
// apart from the member's rank. It checks none of them. One that takes a barrier needs it ready for
// that many members, each on a thread of its own. No kernel ends with a wait: members that go on to
// read what others have written wait first.
//
// A ...Threaded entry takes the arguments of the BLAS routine, and runs the kernel in a region of
// its own.
#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/team.h"
#include "threads/threads.h"

namespace qlapack {

/// A member's slice of 0, ..., length - 1. The whole units are shared, and the last slice takes
/// what is left over. Where there are more members than units, the last ones get nothing.
inline Range TeamSliceRule(std::int64_t length, std::int64_t unit, const Team& team) {
  const std::int64_t units = std::max<std::int64_t>(length / unit, team.members);
  const Range mine = Share(units, team.members, team.rank);
  return {std::min(mine.begin * unit, length),
          mine.end == units ? length : std::min(mine.end * unit, length)};
}

/// The unit of slices that don't follow the tile of the matrix product.
template <class T>
inline constexpr int kInnerUnit = 64 / sizeof(T);

/// OnWorkers for members that wait for each other. Inside InOneRegion, where they might take turns
/// on one thread, there is only one.
template <class Work>
void OnWorkersAtOnce(int threads, const Work& work) {
  OnWorkers(RegionOfCall::Current() == nullptr ? threads : 1, work);
}

/// Runs together(barrier, team) on exactly so many threads. If fewer come, the first one runs
/// alone() instead.
template <class Together, class Alone>
void OnFullTeam(int threads, const Together& together, const Alone& alone) {
  TeamBarrierArea barrier;
  BarrierInit(&barrier, threads);
  OnWorkersAtOnce(threads, [&](int member, int members) {
    if (members == threads) {
      together(&barrier, Team{members, member});
    } else if (member == 0) {
      alone();
    }
  });
}

}  // namespace qlapack
