// What a test can see and change from outside the library: reported errors, messages, allocations,
// thread count and policy. The test program's own definitions of the service functions, of
// xerbla_ and of OpenBLAS's queries take the place of the libraries' ones.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "service/service.h"

namespace probes {

/// An error report, from xerbla_ or Xerbla.
struct Report {
  std::string name;
  int code;
  bool operator==(const Report&) const = default;
};

/// The reports and messages since the last call; asking for them clears them.
std::vector<Report> TakeReports();
std::vector<std::string> TakeMessages();

/// What allocated blocks are full of: signalling NaN as a double and as every second float.
inline constexpr std::uint64_t kNoNumber = 0x7FF400007FA00001;

/// Makes allocation number n from now on (1 = the next) fail, or every one from n on.
void FailAllocation(int n);
void FailAllocationsFrom(int n);
/// Ends the failing, and returns how many allocations there were since it was asked for.
int StopFailing();

/// Blocks that were allocated and not yet released.
int LiveBlocks();

/// The parallel regions of several threads opened since the last call, by whatever library.
int TakeRegions();

/// The most threads that one of them asked for.
int TakeLargestRegion();

/// What OpenBLAS would say of its threads, for a scope. Outside it is one without threads,
/// whichever BLAS the system has: else that would decide which ways the tests take.
class Blas {
 public:
  enum Kind { kSerial, kOwnThreads, kOpenMp };
  Blas(Kind kind, int threads);
  ~Blas();
  Blas(const Blas&) = delete;
};

/// Thread count and policy for a scope.
class Threads {
 public:
  explicit Threads(int count, int policy = ThreadPolicyTuned) {
    OrvSetMaxThreads(count);
    OrvSetThreadUsingPolicy(policy);
  }
  ~Threads() {
    OrvSetMaxThreads(0);
    OrvSetThreadUsingPolicy(ThreadPolicyTuned);
  }
  Threads(const Threads&) = delete;
  Threads& operator=(const Threads&) = delete;
};

}  // namespace probes
