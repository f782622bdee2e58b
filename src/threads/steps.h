#pragma once

#include "threads/shared_steps.h"
#include "threads/team.h"

namespace qlapack {

/// One member's way through work in steps, of which each needs all of the one before. Who shares
/// them is chosen at run time: nobody; those who do the shares of the late ones; or a team within a
/// graph, whose members wait for each other.
class Steps {
 public:
  Steps() = default;
  Steps(SharedSteps::Member& next, int shares) : shares_(shares), next_(&next) {}
  explicit Steps(const Team& team) : shares_(team.members), team_(team) {}

  int Shares() const { return shares_; }

  /// Returns when the next step is over. Whoever does a share has to find all that it needs in
  /// shared memory.
  template <class Work>
  void operator()(const Work& work) const {
    if (shares_ == 1) {
      work(0);
    } else if (next_ != nullptr) {
      (*next_)([&](int share) { work(share); });
    } else {
      work(team_.rank);
      team_.Wait();
    }
  }

 private:
  int shares_ = 1;
  SharedSteps::Member* next_ = nullptr;
  Team team_ = kAlone;
};

}  // namespace qlapack
