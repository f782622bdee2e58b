// Threads that stay between calls, where others need the cores.
//
// OpenMP's idle threads keep their cores for some milliseconds: the next region begins at once, but
// whoever else needs a core waits. And a region ends when each of its threads has had one. So where
// others need the cores, calls share a single region that stays open:
//
//     for good          if the BLAS has threads of its own
//     for some time     if threads of regions have lost their cores
//
// Its members wait for the next call for a moment, and then sleep. Nobody waits for one that has to
// wake up or has no core: who has done his own part does those that haven't been begun. Who has
// lost his core at work isn't woken for a while.
//
// There are more OpenMP threads than processors then. So GNU's runtime lets those of other regions
// sleep soon, too. To wake them for each region of a BLAS on OpenMP can take longer than its work:
// beside one, the library opens regions, like everybody else. What the user sets by OMP_WAIT_POLICY
// or GOMP_SPINCOUNT holds.
#pragma once

#include "threads/lost_time.h"

namespace qlapack {

class StandingTeam {
 public:
  using Work = void (*)(const void* data, int member, int members);

  /// Runs work(data, member, members) for each member; the calling thread is the first one. One
  /// thread may do the work of several, one after the other. Returns false, with nothing done, if
  /// there is no such team or another call has it.
  static bool Run(int members, Work work, const void* data);

  /// Every member of a region tells how long it had no core. If they lose much, the team is started
  /// for as long as its threads do.
  static void Count(const LostTime& lost);

  /// Whether it serves calls: now, or in all of this process's life.
  static bool Serves();
  static bool IsForGood();
};

}  // namespace qlapack
