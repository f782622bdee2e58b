// The order of work of the blocked LU factorization.
#pragma once

#include <algorithm>

#include "threads/steps.h"
#include "threads/task_graph.h"

namespace qlapack {

/// The steps k, ..., last on block column j. Panel k is block column k from its diagonal block
/// down.
///
///     k = j   factor panel k
///     k < j   update with panel k: interchange rows, solve for a block of U, subtract the product
///     k > j   interchange the rows of L as panel k did
struct LuTask {
  int k;
  int j;
  int last = k;  ///< what one step leaves in the cache serves the next one
  Steps next;    ///< several threads may factor a panel together
};

/// The state that the workers of one factorization share.
class LuTaskDag {
 public:
  /// So many panels are in use at once: panel k + kWindow waits for the last update by panel k.
  static constexpr int kWindow = 4;

  /// The first `panels` of the block columns have a diagonal block. Check IsAllocated() before use.
  LuTaskDag(int panels, int blockColumns);
  bool IsAllocated() const { return words_ != nullptr; }

 private:
  friend class LuWorker;

  std::optional<LuTask> ClaimStep();
  std::optional<LuTask> Claim(int k, int j);
  Found<LuTask> ClaimInterchanges();
  void Finish(const LuTask& task);

  int StepsOf(int j) const { return j < panels_ ? j + 1 : panels_; }
  bool HasPanel(int k) const { return step::Value(Column(k)) > k; }

  int& Column(int j) const { return words_[j]; }
  int& Left(int j) const { return words_[blockColumns_ + j]; }

  const int panels_;
  const int blockColumns_;
  const StepWords words_;  // the steps of the block columns, then the interchanges left of panels

  /// Every block column is finished, or has so many steps done or running. Panels + 1: all are
  /// finished.
  SharedCounter reached_;
};

/// How many threads factor a panel together. Updates are for one.
struct LuTeamSizes {
  int threads;  ///< of the factorization
  int panelTeam = 1;
  int firstTeam = 1;  ///< for panel 0, while nobody has anything else to do

  int Largest() const { return std::max(panelTeam, firstTeam); }
  int ForPanel(int k) const { return k == 0 ? firstTeam : panelTeam; }
};

/// The place where threads meet for a panel, of which one is factored at a time. Who has claimed it
/// opens the place. Others come before they look for tasks of their own. They leave when the panel
/// is done, and nobody waits for them.
class LuMeetingPlace {
 public:
  explicit LuMeetingPlace(const LuTeamSizes& sizes);
  bool IsAllocated() const { return counters_ != nullptr; }

  const LuTeamSizes& Sizes() const { return sizes_; }
  SharedCounter* Counters() const { return counters_.get(); }

 private:
  const LuTeamSizes sizes_;
  const Buffer<SharedCounter> counters_;
};

/// One thread's way through the factorization, to be used with WorkOn.
class LuWorker {
 public:
  LuWorker(LuTaskDag& dag, const LuMeetingPlace& place)
      : dag_(dag), sizes_(place.Sizes()), place_(place.Counters()) {}

  /// A task for this thread; waits for one to become ready. None when the work is over.
  std::optional<LuTask> Next();
  void Done(const LuTask& task);

 private:
  Found<LuTask> Look();
  LuTask Open(const LuTask& task);
  std::optional<LuTask> Join();
  LuTask TaskOf(int panel, int member, int step);

  LuTaskDag& dag_;
  const LuTeamSizes& sizes_;
  SharedCounter* const place_;

  // The panel that it factors with others:
  int opened_ = 0;
  std::optional<SharedSteps::Member> next_;
};

}  // namespace qlapack
