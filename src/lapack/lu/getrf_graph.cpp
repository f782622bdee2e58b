#include "lapack/lu/getrf_graph.h"

#include <algorithm>

namespace qlapack {

LuTaskDag::LuTaskDag(int panels, int blockColumns)
    : panels_(panels),
      blockColumns_(blockColumns),
      words_(AllocateZeroed<int>(std::int64_t{blockColumns} + panels)) {}

/// The next panel comes first, then the block columns behind it: so panels are ready long before
/// the last updates by those before them. Then the block column comes that is furthest behind. It
/// gets the updates by all panels that are ready, and comes from memory once for them.
std::optional<LuTask> LuTaskDag::ClaimStep() {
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
    const bool isReady = k == j ? k < current - 1 + kWindow : HasPanel(k);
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
  return LuTask{k, j, last, {}};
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
      return LuTask{j + 1 + next, j, last, {}};
    }
  }
  return isOver ? Found<LuTask>::Over() : Found<LuTask>::Nothing();
}

void LuTaskDag::Finish(const LuTask& task) {
  const auto& [k, j, last, next] = task;
  if (k > j) {
    step::Finish(Left(j), last - j - 1);
  } else {
    step::Finish(Column(j), last);
  }
}

// ---- panels that several threads factor together

namespace {

/// What the counters of the place mean. The last ones are those of the steps.
enum { kOpened, kMembers, kPanel, kFirstStep, kSteps };

/// The place is open when this is odd, and other than before each time.
constexpr bool IsOpen(int opened) { return opened % 2 != 0; }

}  // namespace

LuMeetingPlace::LuMeetingPlace(const LuTeamSizes& sizes)
    : sizes_(sizes),
      counters_(AllocateZeroed<SharedCounter>(kSteps + SharedSteps::CountersFor(sizes.Largest()))) {
}

std::optional<LuTask> LuWorker::Next() {
  return WaitForTask<LuTask>([this] { return Look(); });
}

Found<LuTask> LuWorker::Look() {
  if (const auto task = Join()) return *task;
  if (const auto task = dag_.ClaimStep()) return Open(*task);
  return dag_.ClaimInterchanges();
}

LuTask LuWorker::Open(const LuTask& task) {
  if (task.k < task.j || sizes_.ForPanel(task.k) == 1) return task;
  const int step = SharedSteps::Over(place_ + kSteps).Load();
  place_[kMembers].Store(1);
  place_[kPanel].Store(task.k);
  place_[kFirstStep].Store(step);
  opened_ = place_[kOpened].Increment();
  return TaskOf(task.k, 0, step);
}

/// Who comes late, perhaps when others meet there already, finds the steps of his panel done.
std::optional<LuTask> LuWorker::Join() {
  const int opened = place_[kOpened].Load();
  if (!IsOpen(opened)) return std::nullopt;
  const int panel = place_[kPanel].Load();
  const int shares = sizes_.ForPanel(panel);
  if (place_[kMembers].Load() >= shares) return std::nullopt;
  const int member = place_[kMembers].Increment() - 1;
  const int step = place_[kFirstStep].Load();
  if (member >= shares || place_[kOpened].Load() != opened) return std::nullopt;
  opened_ = opened;
  return TaskOf(panel, member, step);
}

/// The member's part of a panel, from this step on.
LuTask LuWorker::TaskOf(int panel, int member, int step) {
  const int shares = sizes_.ForPanel(panel);
  next_.emplace(place_ + kSteps, shares, member, shares, step);
  return {panel, panel, panel, Steps(*next_, shares)};
}

/// A panel that several factor together is over for the others when the first of them is through.
void LuWorker::Done(const LuTask& task) {
  const bool isShared = task.next.Shares() > 1;
  if (!isShared || place_[kOpened].Exchange(opened_, opened_ + 1)) dag_.Finish(task);
}

}  // namespace qlapack
