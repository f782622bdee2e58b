#pragma once

#include "threads/shared_steps.h"

namespace qlapack {

/// One member's way through work in steps, of which each needs all of the one before. Who does them
/// is chosen at run time: one thread, or several that share each step.
class Steps {
 public:
  Steps() = default;
  Steps(SharedSteps::Member& next, int shares) : shares_(shares), next_(&next) {}

  int Shares() const { return shares_; }

  /// Returns when the next step is over. Whoever does a share has to find all that it needs in
  /// shared memory.
  template <class Work>
  void operator()(const Work& work) const {
    if (shares_ == 1) {
      work(0);
    } else {
      (*next_)([&](int share) { work(share); });
    }
  }

 private:
  int shares_ = 1;
  SharedSteps::Member* next_ = nullptr;
};

}  // namespace qlapack
