#include "threads/standing_team.h"

#include <dlfcn.h>
#include <omp.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <memory>

#include "service/alone.h"
#include "service/idle.h"

namespace qlapack {
namespace {

// ---- what one of its threads does ---------------------------------------------------------------

/// So many of them sleep, or are about to.
constinit std::atomic<int> sleepers = 0;

/// A thread of the team, and its part of the work.
class alignas(128) Member {
 public:
  /// Any thread may take the part.
  void Offer() { part_ = kOffered; }
  bool Take() {
    int part = kOffered;
    return part_ == part && part_.compare_exchange_strong(part, kTaken);
  }
  void Finish() { part_ = kNone; }
  bool HasPart() const { return part_ != kNone; }

  void Dismiss() {
    part_ = kOver;
    Wake();
  }
  bool IsDismissed() const { return part_ == kOver; }

  /// Returns when the thread has a part, or may do those of others.
  void AwaitPart(double awakeUntil) {
    while (!HasPart() && omp_get_wtime() < awakeUntil) sched_yield();
    if (HasPart()) return;
    ++sleepers;
    isAsleep_ = true;
    if (!HasPart()) isAsleep_.wait(true);  // who offers one looks after that whether it sleeps
    isAsleep_ = false;
    --sleepers;
  }
  /// Wakes the thread if it has something to do.
  bool WakeToWork(double now) {
    return isAsleep_ && part_ == kOffered && restsUntil_ < now && Wake();
  }

  void RestUntil(double time) { restsUntil_ = time; }
  bool RestsAt(double time) const { return restsUntil_ > time; }

 private:
  enum Part { kNone, kOffered, kTaken, kOver };

  bool Wake() {
    if (!isAsleep_.exchange(false)) return false;
    isAsleep_.notify_one();
    return true;
  }

  std::atomic<int> part_ = kNone;
  std::atomic<int> isAsleep_ = false;
  std::atomic<double> restsUntil_ = 0;
};

constexpr int kMostMembers = 1024;
constinit Member team[kMostMembers];  ///< The first one stands for the thread that calls.

constinit std::atomic<bool> isThere = false;  ///< or on its way
constinit std::atomic<bool> isBusy = false;   ///< with a call:
struct {
  int members;
  StandingTeam::Work work;
  const void* data;
} call;

int Processors() {
  static const int processors = std::min(omp_get_num_procs(), kMostMembers);
  return processors;
}

/// Each thread wakes two others before it works, and they do the same: to wake all takes one thread
/// longer than many a call.
void WakeTwo() {
  if (sleepers == 0) return;
  const double now = omp_get_wtime();
  int woken = 0;
  for (int i = 1; i < call.members && woken < 2; ++i) woken += team[i].WakeToWork(now);
}

/// The own part first, then those that nobody has begun.
void DoParts(int own) {
  const int all = Processors();
  for (int i = 0; i < all; ++i) {
    const int member = (own + i) % all;
    if (!team[member].Take()) continue;
    WakeTwo();
    call.work(call.data, member, call.members);
    team[member].Finish();
  }
}

void Serve(int member) {
  // In seconds:
  constexpr double kAwake = 1e-3;  // after a call
  constexpr double kLong = 1e-3;   // Shorter work doesn't show whether the thread had a core.
  constexpr double kShortestRest = 1e-3;  // twice as long after each time that it had none
  constexpr double kLongestRest = 0.1;

  double awakeUntil = 0, rest = kShortestRest;
  for (;;) {
    team[member].AwaitPart(awakeUntil);
    if (team[member].IsDismissed()) return;
    const double begin = omp_get_wtime();
    const LostTime lost(begin);
    DoParts(member);
    const double end = omp_get_wtime();
    awakeUntil = end + kAwake;
    if (end - begin < kLong) continue;
    if (lost.Until(end) < (end - begin) / 2) {
      rest = std::max(rest / 2, kShortestRest);
    } else {
      awakeUntil = 0;
      team[member].RestUntil(end + rest);
      rest = std::min(2 * rest, kLongestRest);
    }
  }
}

// ---- its region ---------------------------------------------------------------------------------

/// Returns when no thread has lost its core for a second, with the team taken from all calls.
void AwaitQuietTimes() {
  const auto hasAnyRested = [](double since) {
    return std::any_of(team, team + Processors(),
                       [=](const Member& m) { return m.RestsAt(since); });
  };
  do {
    sleep(1);
  } while (hasAnyRested(omp_get_wtime() - 1));
  while (isBusy.exchange(true)) usleep(1000);
}

void* OpenRegion(void* isForGood) {
#pragma omp parallel num_threads(Processors())
  {
    WorkAlone();
    if (omp_get_thread_num() > 0) {
      Serve(omp_get_thread_num());
    } else {
      while (isForGood) pause();
      AwaitQuietTimes();
      for (int i = 1; i < Processors(); ++i) team[i].Dismiss();
    }
  }
  for (int i = 1; i < Processors(); ++i) team[i].Finish();
  isThere = false;
  isBusy = false;
  return nullptr;
}

void Start(bool isForGood) {
  if (isThere || isThere.exchange(true)) return;
  sigset_t all, before;  // No signal of the program's ends up with these threads.
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  pthread_t thread;
  if (pthread_create(&thread, nullptr, OpenRegion, isForGood ? &isThere : nullptr) == 0) {
    pthread_detach(thread);
  } else if (!isForGood) {
    isThere = false;
  }  // Else the thread that calls does all parts.
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

/// In a forked process only the thread that forked is left.
const int watchingForks = pthread_atfork(nullptr, nullptr, [] {
  isBusy = false;
  if (!isThere.exchange(false)) return;
  for (int i = 1; i < Processors(); ++i) std::construct_at(&team[i]);
  sleepers = 0;
});

/// Only OpenBLAS can tell. Its other kinds have none, or those of OpenMP.
bool HasBlasThreadsOfItsOwn() {
  const auto kind = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "openblas_get_parallel"));
  return kind != nullptr && kind() == 1;
}

bool HasUserSetWaiting() {
  static const bool hasSet = std::getenv("OMP_WAIT_POLICY") || std::getenv("GOMP_SPINCOUNT");
  return hasSet;
}

}  // namespace

bool StandingTeam::IsForGood() {
  static const bool isForGood = HasBlasThreadsOfItsOwn() && !HasUserSetWaiting();
  return isForGood;
}

bool StandingTeam::Serves() { return isThere || IsForGood(); }

void StandingTeam::Count(const LostTime& lost) {
  constexpr double kMuch = 1e-3;            // s
  constexpr double kMostInASecond = 30e-3;  // Now and then some are lost on any machine.
  const double now = omp_get_wtime();
  if (now - lost.Since() < kMuch) return;  // To ask for more takes time.
  const double time = lost.Until(now);
  if (time < kMuch) return;

  static std::atomic<double> secondBegan = 0, sum = 0;
  if (now - secondBegan > 1) {
    secondBegan = now;
    sum = 0;
  }
  if ((sum += time) < kMostInASecond) return;
  if (omp_get_num_threads() <= Processors() && !HasUserSetWaiting()) Start(false);
}

bool StandingTeam::Run(int members, Work work, const void* data) {
  if (!Serves() || members > Processors() || isBusy.exchange(true)) return false;
  if (IsForGood()) Start(true);
  if (!isThere) {
    isBusy = false;
    return false;
  }
  call = {members, work, data};
  for (int i = 1; i < members; ++i) team[i].Offer();
  WakeTwo();
  {
    const Alone scope;
    work(data, 0, members);
    DoParts(0);
  }
  for (int i = 1; i < members; ++i) {
    for (Idle idle; team[i].HasPart(); idle()) {
    }
  }
  isBusy = false;
  return true;
}

}  // namespace qlapack
