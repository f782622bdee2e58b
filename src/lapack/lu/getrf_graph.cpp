#include "lapack/lu/getrf_graph.h"

#include <algorithm>

namespace qlapack {

LuTaskDag::LuTaskDag(int panels, int blockColumns)
    : panels_(panels),
      blockColumns_(blockColumns),
      words_(AllocateZeroed<int>(std::int64_t{blockColumns} + panels)) {
  if (IsAllocated()) step::Claim(Column(0), 0);
}

/// The next panel comes first, then the block columns behind it: so panels are ready long before
/// the last updates by those before them. Then the block column comes that is furthest behind. It
/// gets the updates by all panels that are ready, and comes from memory once for them.
std::optional<LuTask> LuTaskDag::ClaimStep(bool panels, bool updates) {
  constexpr int kNear = 3;
  const int current = reached_.Load();
  int reached = panels_ + 1;
  int furthest = 0;
  int least = panels_;
  for (int j = std::max(0, current - 1); j < blockColumns_; ++j) {
    const int k = step::Value(Column(j));
    if (k == StepsOf(j)) continue;
    reached = std::min(reached, step::Reached(k));
    if (k < 0) continue;
    const bool isReady = k == j ? panels && k < current - 1 + kWindow : updates && HasPanel(k);
    if (!isReady) continue;
    if (k == j || j < kNear || HasPanel(j - kNear)) {
      if (const auto task = Claim(k, j)) return task;
    } else if (k < least) {
      furthest = j;
      least = k;
    }
  }
  if (reached > current) reached_.Exchange(current, reached);
  return least < panels_ ? Claim(least, furthest) : std::nullopt;
}

/// Claims step k on block column j, and with an update those by later panels that are ready.
std::optional<LuTask> LuTaskDag::Claim(int k, int j) {
  if (!step::Claim(Column(j), k)) return std::nullopt;
  int last = k;
  while (last + 1 < std::min(j, panels_) && HasPanel(last + 1)) ++last;
  return LuTask{k, j, kAlone, last};
}

/// The rows of L move when no update reads them any more: those by panel j are over when every
/// block column has been given that by panel j + 1. They move for half of the panels that are left,
/// or more: one permutation takes less time than many interchanges.
Found<LuTask> LuTaskDag::ClaimInterchanges() {
  const int reached = reached_.Load();
  bool isOver = reached > panels_;
  for (int j = 0; j < panels_ - 1; ++j) {
    const int steps = panels_ - 1 - j;
    const int next = step::Value(Left(j));
    isOver = isOver && step::Reached(next) == steps;
    const bool isReady =
        next >= 0 && next < steps && reached >= j + 2 && HasPanel(panels_ - 1 - (steps - next) / 2);
    if (isReady && step::Claim(Left(j), next)) {
      int last = j + 1 + next;
      while (last + 1 < panels_ && HasPanel(last + 1)) ++last;
      return LuTask{j + 1 + next, j, kAlone, last};
    }
  }
  return isOver ? Found<LuTask>::Over() : Found<LuTask>::Nothing();
}

void LuTaskDag::Finish(const LuTask& task) {
  const auto& [k, j, team, last] = task;
  if (k > j) {
    step::Finish(Left(j), last - j - 1);
  } else {
    step::Finish(Column(j), last);
  }
}

LuWorker::LuWorker(LuTaskDag& dag, const TeamPartition& partition, LuTeam* teams, int thread)
    : dag_(dag),
      partition_(partition),
      teams_(teams),
      thread_(thread),
      takesPanels_(partition.panelTeam == 1) {
  if (takesPanels_ || thread >= partition.panelTeam) return;
  Join(teams[0], partition.panelTeam, thread);
  takesPanels_ = true;
  takesUpdates_ = partition.threads == partition.panelTeam;  // Nobody else is there to do it.
}

void LuWorker::JoinUpdateTeam() {
  const auto& [threads, panelTeam, updateTeam] = partition_;
  const int alone = (threads - panelTeam) % updateTeam;
  const int member = thread_ - panelTeam - alone;
  if (updateTeam == 1 || member < 0) return;
  Join(teams_[1 + member / updateTeam], updateTeam, member % updateTeam);
  takesPanels_ = false;
}

void LuWorker::Join(LuTeam& shared, int members, int rank) {
  shared_ = &shared;
  team_ = {&shared.barrier, members, rank};
}

std::optional<LuTask> LuWorker::Next() {
  return WaitForTask<LuTask>([this] { return Look(); });
}

Found<LuTask> LuWorker::Look() {
  if (shared_ == nullptr && dag_.OpenColumns() <= partition_.threads) JoinUpdateTeam();
  if (const auto task = team_.IsLeader() ? Lead() : Follow()) return *task;
  return dag_.ClaimInterchanges();
}

/// Claims a step for the whole team, which may be this thread alone.
std::optional<LuTask> LuWorker::Lead() {
  auto task = dag_.ClaimStep(takesPanels_, takesUpdates_);
  if (task && shared_ != nullptr) {
    // The others have read the last announcement: all have waited for each other since.
    shared_->column.Store(task->j);
    shared_->announced.Increment();
    task->team = team_;
    task->last = task->k;
  }
  return task;
}

/// Takes part in the step that the leader has claimed last.
std::optional<LuTask> LuWorker::Follow() {
  if (shared_->announced.Load() == tasksOfTeam_) return std::nullopt;
  ++tasksOfTeam_;
  const int j = shared_->column.Load();
  return LuTask{dag_.RunningStep(j), j, team_};
}

void LuWorker::Done(const LuTask& task) {
  if (task.team.members > 1) {
    if (shared_->done.Increment() < task.team.members) return;
    shared_->done.Store(0);
  }
  dag_.Finish(task);
}

}  // namespace qlapack
