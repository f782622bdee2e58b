#include "lapack/orthogonal/org_graph.h"

namespace qlapack {

OrgTaskDag::OrgTaskDag(int panels, int blocks, int holders, int slots)
    : panels_(panels),
      blocks_(blocks),
      holders_(holders),
      slots_(slots),
      words_(AllocateZeroed<int>(std::int64_t{blocks} + 2 * panels)),
      lastServed_{blocks - 1} {}

std::optional<OrgTask> OrgTaskDag::Next() {
  return WaitForTask<OrgTask>([this] { return Look(); });
}

/// The block comes first that is furthest behind, for its panels to be out of use soon. Of several,
/// the last one needs the most panels. Most blocks before the one served last are up to date: so
/// the search goes on from there, and is over when it finds one that waits for the oldest panel.
Found<OrgTask> OrgTaskDag::Look() {
  for (int p = panels_ - 1, end = FirstWithSlot(); p >= end; --p) {
    if (step::Value(Panel(p)) == 0 && step::Claim(Panel(p), 0)) return OrgTask{p};
  }
  bool isOver = true;
  OrgTask next = {OrgTask::kNone};
  const int oldest = panels_ - 1 - servedPanels_.Load(), start = lastServed_.Load();
  for (int turn = 0; turn < blocks_ && next.panel != oldest; ++turn) {
    const int j = start - turn + (turn > start ? blocks_ : 0);
    const int k = step::Value(Block(j));
    isOver = isOver && step::Reached(k) > FirstPanel(j);
    const int panel = FirstPanel(j) - k;
    if (k >= 0 && panel > next.panel && IsReady(panel)) next = {panel, j};
  }
  if (next.panel != OrgTask::kNone) {
    next.steps = ReadySteps(next.block, next.panel);
    if (step::Claim(Block(next.block), FirstPanel(next.block) - next.panel)) {
      lastServed_.Store(next.block);
      return next;
    }
  }
  return isOver ? Found<OrgTask>::Over() : Found<OrgTask>::Nothing();
}

/// How many panels a block can be given now, from this one on. Its own comes alone.
int OrgTaskDag::ReadySteps(int block, int panel) const {
  const bool isOwn = holders_ > 0 && panel == FirstPanel(block);
  const int most = isOwn ? 1 : std::min(std::max(1, slots_ / 2), panel + 1);
  int steps = 1;
  while (steps < most && IsReady(panel - steps)) ++steps;
  return steps;
}

/// A block gets a panel only after the one behind it, so the panels have served in that order too.
void OrgTaskDag::Done(const OrgTask& task) {
  const auto& [last, block, steps] = task;
  if (task.MakesReady()) return step::Finish(Panel(last), 0);
  step::Finish(Block(block), FirstPanel(block) - last + steps - 1);
  for (int panel = last; panel > last - steps; --panel) {
    if (AtomicInc(&Served(panel)) == blocks_ - std::min(panel, holders_)) servedPanels_.Increment();
  }
}

}  // namespace qlapack
