#include <atomic>
#include <new>

#include "service/idle.h"
#include "service/service.h"

namespace {

struct Barrier {
  alignas(128) int members;
  alignas(128) std::atomic<int> arrived;
  alignas(128) std::atomic<unsigned> round;  // changes when all have arrived
};
static_assert(sizeof(Barrier) <= sizeof(TeamBarrierArea));

Barrier& In(TeamBarrierArea* area) {
  return *std::launder(reinterpret_cast<Barrier*>(area->bytes));
}

}  // namespace

void BarrierInit(TeamBarrierArea* area, int count) { new (area->bytes) Barrier{count, 0, 0}; }

void BarrierReinit(TeamBarrierArea* area, int count) { BarrierInit(area, count); }

void BarrierWait(TeamBarrierArea* area, int /*member*/) {
  Barrier& barrier = In(area);
  const unsigned round = barrier.round;  // before arriving: the last to arrive changes it
  if (++barrier.arrived == barrier.members) {
    barrier.arrived = 0;
    ++barrier.round;
    return;
  }
  for (Idle idle; barrier.round == round;) idle();
}
