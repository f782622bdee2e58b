#pragma once

#include <omp.h>
#include <sched.h>

#include <atomic>
#include <cstdint>

namespace qlapack {

/// The cores that the members of a team run on. Linux may leave two of them on one core for tenths
/// of a second, though another one is idle: then the one that has finished keeps the core while it
/// waits, and each region ends 4 to 8 ms late. So after a late end, members that share a core part.
///
///     TeamCores cores;    // for one region, by the thread that opens it
///     #pragma omp parallel
///     {
///       cores.Enter();
///       ...               // the work
///       cores.Leave();
///     }
class TeamCores {
 public:
  TeamCores() = default;
  ~TeamCores() { WasLate() = omp_get_wtime() - end_ > kLate; }
  TeamCores(const TeamCores&) = delete;

  void Enter() {
    if (isCrowded_) TakeOne();
  }
  void Leave() {
    if (omp_get_thread_num() == 0) end_ = omp_get_wtime();
  }

  /// Moves the calling thread to a core without other members, if it shares its own. It may go on
  /// to others, as before. Returns the core, or -1 if there is none.
  int TakeOne() {
    const int current = sched_getcpu();
    if (current < 0 || current >= CPU_SETSIZE) return -1;
    if (Take(current)) return current;
    cpu_set_t allowed;
    if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return -1;
    for (int i = 1; i < CPU_SETSIZE; ++i) {
      const int core = (current + i) % CPU_SETSIZE;
      if (!CPU_ISSET(core, &allowed) || !Take(core)) continue;
      cpu_set_t only;
      CPU_ZERO(&only);
      CPU_SET(core, &only);
      sched_setaffinity(0, sizeof only, &only);
      sched_setaffinity(0, sizeof allowed, &allowed);
      return core;
    }
    return -1;
  }

 private:
  static constexpr double kLate = 0.5e-3;  ///< seconds
  static constexpr int kBits = 64;

  /// Whether the calling thread's last region ended so late.
  static bool& WasLate() {
    static thread_local bool wasLate = false;
    return wasLate;
  }

  /// Returns false if another member has.
  bool Take(int core) {
    const std::uint64_t bit = std::uint64_t{1} << core % kBits;
    return (taken_[core / kBits].fetch_or(bit, std::memory_order_relaxed) & bit) == 0;
  }

  const bool isCrowded_ = WasLate();
  std::atomic<std::uint64_t> taken_[CPU_SETSIZE / kBits] = {};
  double end_ = 0;  ///< when the thread that opened the region had done its part
};

}  // namespace qlapack
