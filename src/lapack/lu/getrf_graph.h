// The order of work of the blocked LU factorization.
#pragma once

#include "threads/task_graph.h"
#include "threads/team.h"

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
  Team team;     ///< who runs it; while they do, each member waits for the others at least once
  int last = k;  ///< what one step leaves in the cache serves the next one
};

/// The state that the workers of one factorization share. They have nothing to do until its owner
/// has factored panel 0.
class LuTaskDag {
 public:
  /// So many panels are in use at once: panel k + kWindow waits for the last update by panel k.
  static constexpr int kWindow = 4;

  /// The first `panels` of the block columns have a diagonal block. Check IsAllocated() before use.
  LuTaskDag(int panels, int blockColumns);
  bool IsAllocated() const { return words_ != nullptr; }

  /// Panel 0 is factored.
  void BeginWithPanel() { step::Finish(Column(0), 0); }

 private:
  friend class LuWorker;

  std::optional<LuTask> ClaimStep(bool panels, bool updates);
  std::optional<LuTask> Claim(int k, int j);
  Found<LuTask> ClaimInterchanges();
  void Finish(const LuTask& task);

  int OpenColumns() const { return blockColumns_ - reached_.Load(); }
  int StepsOf(int j) const { return j < panels_ ? j + 1 : panels_; }
  int RunningStep(int j) const { return ~step::Value(Column(j)); }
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

/// What the members of a team share.
struct LuTeam {
  TeamBarrierArea barrier;
  SharedCounter announced;  ///< how many tasks the leader has announced
  SharedCounter column;     ///< the block column of the last one
  SharedCounter done;       ///< how many members are done with it
};

/// How the threads of a region form teams. The first ones factor the panels together. When no more
/// block columns are left than there are threads, the last ones update them in teams of equal size.
/// Whoever is in no team works alone.
struct TeamPartition {
  int threads;
  int panelTeam = 1;
  int updateTeam = 1;

  /// Team 0 factors the panels.
  int TeamCount() const { return 1 + (threads - panelTeam) / updateTeam; }
};

/// One thread's way through the factorization, to be used with WorkOn.
class LuWorker {
 public:
  /// `teams` are those of the partition, by number.
  LuWorker(LuTaskDag& dag, const TeamPartition& partition, LuTeam* teams, int thread);

  /// A task for this thread; waits for one to become ready. None when the work is over.
  std::optional<LuTask> Next();
  void Done(const LuTask& task);

 private:
  Found<LuTask> Look();
  std::optional<LuTask> Lead();
  std::optional<LuTask> Follow();
  void JoinUpdateTeam();
  void Join(LuTeam& shared, int members, int rank);

  LuTaskDag& dag_;
  const TeamPartition partition_;
  LuTeam* const teams_;
  const int thread_;

  bool takesPanels_;
  bool takesUpdates_ = true;
  Team team_ = kAlone;
  LuTeam* shared_ = nullptr;  ///< with the other members of the team
  int tasksOfTeam_ = 0;
};

}  // namespace qlapack
