// How many threads a call uses, and how they share what there is to do.
#pragma once

#include <omp.h>

#include <algorithm>
#include <cfenv>
#include <cstdint>

#include "service/alone.h"
#include "service/service.h"
#include "threads/timeline.h"

namespace qlapack {

/// How many threads a call may use: at least the one that calls. A service library of the program's
/// own may tell anything.
inline int AskThreads() { return std::max(OrvGetMaxThreads(), 1); }

/// What a call may use, read once when it begins.
struct ThreadBudget {
  int threads;
  int policy;  ///< a ThreadPolicy
};

inline ThreadBudget AskThreadBudget() { return {AskThreads(), OrvGetThreadUsingPolicy()}; }

/// So many threads pay wherever several do, as measured on as many cores. What is for more was
/// found by simulation.
inline constexpr int kMeasuredThreads = 8;

/// The rule of routines that have a measured thread count for the problem's size: it counts under
/// the tuned policy; under the automatic one only a single thread does; else all threads work.
inline int TunedThreadRule(ThreadBudget budget, int tuned) {
  if (budget.policy == ThreadPolicyTuned) return tuned;
  if (budget.policy == ThreadPolicyAuto && tuned == 1) return 1;
  return budget.threads;
}

/// A range of consecutive indices: begin, ..., end - 1.
struct Range {
  std::int64_t begin;
  std::int64_t end;

  std::int64_t Count() const { return end - begin; }
};

/// The part of 0, ..., count - 1 that one of `members` takes: they take consecutive ranges in
/// order, and the first (count mod members) of them one more than the others.
inline Range Share(std::int64_t count, std::int64_t members, std::int64_t member) {
  const std::int64_t each = count / members;
  const std::int64_t extra = count % members;
  const std::int64_t begin = member * each + std::min(member, extra);
  return {begin, begin + each + (member < extra)};
}

/// The same in whole units, of which the last may be smaller than the others.
inline Range ShareInUnits(std::int64_t count, std::int64_t unit, std::int64_t members,
                          std::int64_t member) {
  if (members == 1) return {0, count};  // without divisions
  const Range units = Share((count + unit - 1) / unit, members, member);
  return {std::min(units.begin * unit, count), std::min(units.end * unit, count)};
}

/// How a thread computes: the direction of rounding, what becomes of subnormal numbers, and which
/// exceptions trap.
inline femode_t CurrentMode() {
  femode_t mode;
  fegetmode(&mode);
  return mode;
}

/// Computes in that mode to the end of a scope.
class WithMode {
 public:
  explicit WithMode(const femode_t& mode) { fesetmode(&mode); }
  ~WithMode() { fesetmode(&before_); }
  WithMode(const WithMode&) = delete;

 private:
  const femode_t before_ = CurrentMode();
};

/// The region of a call that joins all of its regions to one, see one_region.h.
class RegionOfCall {
 public:
  using Work = void (*)(const void* data, int member, int members);

  virtual void Run(int threads, Work work, const void* data) = 0;

  /// That of the calling thread, if it may hand out work.
  static RegionOfCall*& Current() {
    static thread_local RegionOfCall* current = nullptr;
    return current;
  }

 protected:
  ~RegionOfCall() = default;
};

/// Runs work(member, members) on up to `threads` threads of a region. It may get fewer than it asks
/// for, so the work is split by `members`. Inside InOneRegion one thread may do the work of several
/// members, one after the other: there no member may wait for one that may not have begun.
///
/// This is the only place where calls open a region, and no member opens another, not even where
/// the program allows regions within regions: the threads are all at work. All members compute in
/// the caller's mode. Else the result would depend on who does what.
template <class Work>
void OnWorkers(int threads, const Work& work) {
  if (threads <= 1) return work(0, 1);
  const femode_t mode = CurrentMode();
  const auto part = [&](int member, int count) {
    const Activity activity(activity::kOther);
    const WithMode scope(mode);
    work(member, count);
  };
  if (RegionOfCall* const region = RegionOfCall::Current()) {
    const auto run = [](const void* data, int member, int count) {
      (*static_cast<decltype(&part)>(data))(member, count);
    };
    return region->Run(threads, run, &part);
  }

  // All threads of the call are in the region, though some may have nothing to do: GNU's OpenMP
  // runtime ends those that a region leaves out. To start them again for the next one, which may be
  // the BLAS's, takes milliseconds.
#pragma omp parallel num_threads(std::max(threads, AskThreads()))
  {
    WorkAlone();
    const int count = std::min(threads, omp_get_num_threads());
    if (omp_get_thread_num() < count) part(omp_get_thread_num(), count);
  }
}

}  // namespace qlapack
