// The order of work when an orthogonal matrix, a product of reflectors, is formed or applied.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Makes a panel of reflectors ready to be applied, or applies some to a block of columns: `panel`
/// and those before it.
struct OrgTask {
  static constexpr int kNone = -1;

  int panel;
  int block = kNone;  ///< none: the panel is made ready
  int steps = 1;      ///< the panels that are applied

  bool MakesReady() const { return block == kNone; }
};

/// Hands out the tasks that apply the panels panels - 1, ..., 0 to blocks of columns.
///
/// The first `holders` of the blocks hold the panel of the same number themselves, until that is
/// ready, and need no later ones. This is so where Q is formed from the identity in the place of
/// its reflectors.
///
/// What is made ready lies in slots, panel p in slot p mod `slots`: the task to make panel
/// p - slots ready is handed out when every block that needs panel p has had it. A task applies
/// half as many panels at most: while the last ones are applied, the next ones are made.
class OrgTaskDag {
 public:
  OrgTaskDag(int panels, int blocks, int holders, int slots);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<OrgTask> Next();
  void Done(const OrgTask& task);

 private:
  Found<OrgTask> Look();
  int ReadySteps(int block, int panel) const;
  int FirstPanel(int block) const { return block < holders_ ? block : panels_ - 1; }
  int FirstWithSlot() const { return std::max(0, panels_ - servedPanels_.Load() - slots_); }
  bool IsReady(int panel) const { return step::Value(Panel(panel)) > 0; }

  /// The panels applied to a block.
  int& Block(int j) const { return words_[j]; }
  /// 1 when the panel is ready.
  int& Panel(int p) const { return words_[blocks_ + p]; }
  /// The blocks that have had the panel.
  int& Served(int p) const { return words_[blocks_ + panels_ + p]; }

  const int panels_;
  const int blocks_;
  const int holders_;
  const int slots_;
  const StepWords words_;

  SharedCounter servedPanels_;  ///< from the last one on, every block has had them
  SharedCounter lastServed_;    ///< the block that got the last task
};

}  // namespace qlapack
