#pragma once

#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <fstream>

namespace qlapack::bench {

/// Linux shares the processors between sessions, whatever their processes' priorities are: one of
/// its own, put first where that is allowed, keeps a busy machine out of the figures.
inline void GetOutOfTheCrowd() {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // an interrupt no longer reaches this process
  setsid();
  std::ofstream("/proc/self/autogroup") << -20;
}

template <class Call>
double SecondsOf(Call call) {
  const auto start = std::chrono::steady_clock::now();
  call();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// The fastest of several tries, each of which returns its seconds: the first ones also start
/// threads and touch memory. A few are made, and more until they have taken `enoughSeconds`.
template <class Try>
double FastestOf(double enoughSeconds, Try tryOnce) {
  constexpr int kFewest = 3, kMost = 500;
  double fastest = tryOnce();
  double total = fastest;
  for (int tries = 1; tries < kFewest || (total < enoughSeconds && tries < kMost); ++tries) {
    const double seconds = tryOnce();
    fastest = std::min(fastest, seconds);
    total += seconds;
  }
  return fastest;
}

}  // namespace qlapack::bench
