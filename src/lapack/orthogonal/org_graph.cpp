#include "lapack/orthogonal/org_graph.h"

namespace qlapack {

OrgTaskDag::OrgTaskDag(int panels, int blocks, int holders, int slots)
    : panels_(panels),
      blocks_(blocks),
      holders_(holders),
      slots_(slots),
      words_(AllocateZeroed<int>(std::int64_t{blocks} + 2 * panels)) {}

std::optional<OrgTask> OrgTaskDag::Next() {
  return WaitForTask<OrgTask>([this] { return Look(); });
}

/// The last blocks need the most panels, so they come first.
Found<OrgTask> OrgTaskDag::Look() {
  for (int p = panels_ - 1, end = FirstWithSlot(); p >= end; --p) {
    if (step::Value(Panel(p)) == 0 && step::Claim(Panel(p), 0)) return OrgTask{p};
  }
  bool isOver = true;
  for (int j = blocks_ - 1; j >= 0; --j) {
    const int k = step::Value(Block(j));
    isOver = isOver && step::Reached(k) > FirstPanel(j);
    const int panel = FirstPanel(j) - k;
    if (k < 0 || panel < 0 || !IsReady(panel)) continue;
    if (step::Claim(Block(j), k)) return OrgTask{panel, j};
  }
  return isOver ? Found<OrgTask>::Over() : Found<OrgTask>::Nothing();
}

/// A block gets a panel only after the one behind it, so the panels have served in that order too.
void OrgTaskDag::Done(const OrgTask& task) {
  const auto& [panel, block] = task;
  if (task.MakesReady()) return step::Finish(Panel(panel), 0);
  step::Finish(Block(block), FirstPanel(block) - panel);
  if (AtomicInc(&Served(panel)) == blocks_ - std::min(panel, holders_)) servedPanels_.Increment();
}

}  // namespace qlapack
