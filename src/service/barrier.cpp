#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <new>

#include "service/idle.h"
#include "service/service.h"

namespace {

struct Barrier {
  alignas(128) int members;
  alignas(128) std::atomic<int> arrived;
  alignas(128) std::atomic<unsigned> round;  // changes when all have arrived
  std::atomic<int> sleepers;                 // who have to be woken then

  /// Sleeps, unless this is no longer the round.
  void Sleep(unsigned current) {
    ++sleepers;
    syscall(SYS_futex, &round, FUTEX_WAIT_PRIVATE, current, nullptr, nullptr, 0);
    --sleepers;
  }
  void WakeSleepers() {
    if (sleepers > 0) syscall(SYS_futex, &round, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
  }
};
static_assert(sizeof(Barrier) <= sizeof(TeamBarrierArea));

Barrier& In(TeamBarrierArea* area) {
  return *std::launder(reinterpret_cast<Barrier*>(area->bytes));
}

}  // namespace

void BarrierInit(TeamBarrierArea* area, int count) { new (area->bytes) Barrier{count, 0, 0, 0}; }

// The round goes on, so members that are still leaving the last one see that it is over.
void BarrierReinit(TeamBarrierArea* area, int count) { In(area).members = count; }

void BarrierWait(TeamBarrierArea* area, int /*member*/) {
  Barrier& barrier = In(area);
  const int members = barrier.members;  // both are read before arriving: they may change after it
  const unsigned round = barrier.round;
  if (++barrier.arrived == members) {
    barrier.arrived = 0;
    ++barrier.round;
    barrier.WakeSleepers();
    return;
  }
  // Who waits long sleeps: on a busy machine another member may be waiting for this very core.
  for (Idle idle; barrier.round == round;) {
    if (idle.IsLong()) {
      barrier.Sleep(round);
    } else {
      idle();
    }
  }
}
