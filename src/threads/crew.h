#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// Who does the work of a call: threads that it starts itself, or a team that runs already and of
/// which every member makes the same call.
class Crew {
 public:
  /// Threads of the call's own.
  Crew() = default;
  /// One member's view of the running team.
  Crew(int members, int member) : members_(members), member_(member) {}

  bool IsRunning() const { return members_ > 0; }

  /// Calls work(range) for consecutive parts of 0, ..., count - 1 side by side. Work that isn't
  /// large is left to one thread.
  template <class Work>
  void ShareColumns(bool isLarge, std::int64_t count, Work work) const {
    Run(AskThreads(), isLarge, count, work);
  }

  /// The same for tiles, of which each is worth a thread: more threads than tiles are started only
  /// under the policy that asks for all.
  template <class Work>
  void ShareTiles(bool isLarge, std::int64_t count, Work work) const {
    const auto [threads, policy] = AskThreadBudget();
    Run(policy == ThreadPolicyAll ? threads : std::min<std::int64_t>(threads, count), isLarge,
        count, work);
  }

 private:
  template <class Work>
  void Run(int ownThreads, bool isLarge, std::int64_t count, Work work) const {
    if (!IsRunning()) {
      OnWorkers(isLarge ? ownThreads : 1,
                [&](int member, int members) { work(Share(count, members, member)); });
    } else if (isLarge) {
      work(Share(count, members_, member_));
    } else if (member_ == 0) {
      work(Range{0, count});
    }
  }

  int members_ = 0;
  int member_ = 0;
};

}  // namespace qlapack
