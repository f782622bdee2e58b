#include "threads/region_end.h"

#include <dlfcn.h>
#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <utility>

namespace qlapack {
namespace {

constexpr double kLate = 1e-3;  ///< seconds
constexpr int kMostInARow = 5;  ///< Now and then some are late on any machine.
constexpr int kSecondsAfterLateEnds = 1;

/// Only OpenBLAS can tell. Its other kinds have none, or those of OpenMP.
bool HasBlasThreadsOfItsOwn() {
  static const bool hasThem = [] {
    const auto kind = reinterpret_cast<int (*)()>(dlsym(RTLD_DEFAULT, "openblas_get_parallel"));
    return kind != nullptr && kind() == 1;
  }();
  return hasThem;
}

bool HasUserSetWaiting() {
  static const bool hasSet = std::getenv("OMP_WAIT_POLICY") || std::getenv("GOMP_SPINCOUNT");
  return hasSet;
}

/// Whether the calling thread has lost its core to another one since it last asked. Who didn't may
/// just have had more to do than the others.
bool HasLostCore() {
  static thread_local long before = 0;
  rusage usage = {};
  getrusage(RUSAGE_THREAD, &usage);
  return usage.ru_nivcsw > std::exchange(before, usage.ru_nivcsw);
}

std::atomic<bool> areThereSleepers = false;

/// They end with the thread that has opened their region.
void* KeepSleepers(void* count) {
  const int members = reinterpret_cast<std::intptr_t>(count);
  std::atomic<int> begun = 0;
#pragma omp parallel num_threads(members)
  ++begun;  // The compiler leaves out a region without work.
  if (HasBlasThreadsOfItsOwn()) pause();
  sleep(kSecondsAfterLateEnds);
  areThereSleepers = false;
  return nullptr;
}

/// No signal of the program's ends up with them.
void StartSleepers(std::intptr_t count) {
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  pthread_t thread;
  if (pthread_create(&thread, nullptr, KeepSleepers, reinterpret_cast<void*>(count)) == 0) {
    pthread_detach(thread);
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

/// From now on idle threads sleep soon: those of teams of `smallest` members and more.
void LetSleep(int team, int smallest) {
  if (areThereSleepers || HasUserSetWaiting()) return;
  // A small team leaves cores to others. One that is too large for the processors sleeps as it is.
  const int processors = omp_get_num_procs();
  if (2 * team <= processors || team > processors || areThereSleepers.exchange(true)) return;
  StartSleepers(processors + 2 - smallest);
}

}  // namespace

bool DoIdleThreadsSleep() { return areThereSleepers; }
bool DoIdleThreadsAlwaysSleep() { return HasBlasThreadsOfItsOwn() && !HasUserSetWaiting(); }

void RegionEnd::Reach() {
  const int all = omp_get_num_threads();
  const int members = ++members_;
  if (members == all - 1) allButOne_ = omp_get_wtime();
  if (members < all) return;
  static std::atomic<int> lateInARow = 0;
  const bool isLate = omp_get_wtime() - allButOne_ > kLate && HasLostCore();
  if (HasBlasThreadsOfItsOwn()) {
    LetSleep(all, 2);
  } else if (!isLate) {
    lateInARow = 0;
  } else if (++lateInARow > kMostInARow) {
    LetSleep(all, all);
  }
}

}  // namespace qlapack
