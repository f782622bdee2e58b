// The order of work when an orthogonal matrix is formed from its reflectors.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// Makes a panel of reflectors ready to be applied, or applies it to a block of columns.
struct OrgTask {
  static constexpr int kNone = -1;

  int panel;
  int block = kNone;  ///< none: the panel is made ready

  bool MakesReady() const { return block == kNone; }
};

/// Hands out the tasks that form Q = H(0) H(1) ... H(panels - 1), the block reflectors of the
/// panels, from the identity: the last panel is applied first.
///
/// Block j of the first `panels` blocks of columns holds panel j itself, until that is ready. Later
/// panels don't touch it, so it gets the panels j, ..., 0, and the blocks behind get all.
///
/// What is made ready lies in slots, panel p in slot p mod `slots`: the tasks to make panel
/// p - slots ready are handed out when every block that needs panel p has had it.
class OrgTaskDag {
 public:
  OrgTaskDag(int panels, int blocks, int slots);
  bool IsAllocated() const { return words_ != nullptr; }

  /// A task for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<OrgTask> Next();
  void Done(const OrgTask& task);

 private:
  Found<OrgTask> Look();
  int FirstPanel(int block) const { return std::min(block, panels_ - 1); }
  bool IsReady(int panel) const { return step::Value(Panel(panel)) > 0; }

  /// The panels applied to a block.
  int& Block(int j) const { return words_[j]; }
  /// 1 when the panel is ready.
  int& Panel(int p) const { return words_[blocks_ + p]; }
  /// The blocks that have had the panel.
  int& Served(int p) const { return words_[blocks_ + panels_ + p]; }

  const int panels_;
  const int blocks_;
  const int slots_;
  const StepWords words_;

  SharedCounter servedPanels_;  // from the last one on, every block has had them
};

}  // namespace qlapack
