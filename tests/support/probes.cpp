/*
 * Keeps a record of what the code under test does through its service functions, and lets a test
 * steer them. Error reports and messages go into lists under one mutex, which the Take functions
 * empty; allocations and parallel regions are counted in atomics. The OpenMP entry points do their
 * bookkeeping and then hand over to the next definition that dlsym finds. All of this state
 * belongs to the whole process, so tests that use it can't run side by side within it.
 */
#include "support/probes.h"

#include <dlfcn.h>

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <utility>

namespace {

std::mutex mutex;
std::vector<probes::Report> reports;
std::vector<std::string> messages;

std::atomic<int> allocations{0};
std::atomic<int> firstToFail{0};  // 0: none fails
std::atomic<int> lastToFail{0};
std::atomic<int> liveBlocks{0};
std::atomic<int> regions{0};
std::atomic<unsigned> largestRegion{0};
std::atomic<int> kindOfBlas{probes::Blas::kSerial};
std::atomic<int> threadsOfBlas{1};

void Record(const char* name, int code, std::size_t length) {
  const std::lock_guard lock(mutex);
  reports.push_back({std::string(name, length), code});
}

// Counts the call even while nothing is to fail. After FailAllocation(2), numbers 1 and 3 pass and
// number 2 fails.
bool AllocationFails() {
  const int number = ++allocations;
  return firstToFail > 0 && number >= firstToFail && number <= lastToFail;
}

void FailBetween(int first, int last) {
  // firstToFail is set last because it switches the failing on: by then the count starts anew and
  // the end of the range is known.
  allocations = 0;
  lastToFail = last;
  firstToFail = first;
}

/// The function of this name in the library that has it.
template <class Function>
Function* Next(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// The thread sanitizer can't look into GNU's OpenMP runtime. These tell it that whatever was done
// before Release is seen after Acquire.
#ifdef __SANITIZE_THREAD__
void Release(void* at) { __tsan_release(at); }
void Acquire(void* at) { __tsan_acquire(at); }
#else
void Release(void*) {}
void Acquire(void*) {}
#endif

struct Region {
  void (*work)(void*);
  void* data;
};

// Runs in each member in place of the region's body. The two addresses are mere labels: one for
// what the opening thread did before, the other for what the members did, which GOMP_parallel
// acquires afterwards.
void WorkInRegion(void* data) {
  Region& region = *static_cast<Region*>(data);
  Acquire(&region.work);
  region.work(region.data);
  Release(&region.data);
}

}  // namespace

namespace probes {

std::vector<Report> TakeReports() {
  const std::lock_guard lock(mutex);
  return std::exchange(reports, {});
}

std::vector<std::string> TakeMessages() {
  const std::lock_guard lock(mutex);
  return std::exchange(messages, {});
}

void FailAllocation(int n) { FailBetween(n, n); }
void FailAllocationsFrom(int n) { FailBetween(n, 1 << 30); }

int StopFailing() {
  firstToFail = 0;
  return allocations;
}

int LiveBlocks() { return liveBlocks; }

int TakeRegions() { return regions.exchange(0); }

int TakeLargestRegion() { return largestRegion.exchange(0); }

Blas::Blas(Kind kind, int threads) {
  kindOfBlas = kind;
  threadsOfBlas = threads;
}

Blas::~Blas() {
  kindOfBlas = kSerial;
  threadsOfBlas = 1;
}

}  // namespace probes

#pragma GCC visibility push(default)
extern "C" {

void xerbla_(const char* name, const int* position, std::size_t length) {
  Record(name, *position, length);
}

void Xerbla(const char* name, const int* code, int length) { Record(name, *code, length); }

#ifdef __SANITIZE_THREAD__
/// The thread sanitizer doesn't see how the BLAS shares its memory among threads.
const char* __tsan_default_suppressions() { return "race:libopenblas\n"; }
#endif

void OrvInform(const char* text) {
  const std::lock_guard lock(mutex);
  messages.emplace_back(text);
}

int openblas_get_parallel() { return kindOfBlas; }
int openblas_get_num_threads() { return threadsOfBlas; }

/// What the compiler makes of `#pragma omp parallel`.
void GOMP_parallel(void (*work)(void*), void* data, unsigned threads, unsigned flags) {
  static auto* const parallel = Next<decltype(GOMP_parallel)>("GOMP_parallel");
  // A region without a num_threads clause comes with 0 here. It is counted, but can't raise the
  // largest.
  if (threads != 1) ++regions;
  if (threads > largestRegion) largestRegion = threads;
  Region region = {work, data};
  Release(&region.work);
  parallel(WorkInRegion, &region, threads, flags);
  Acquire(&region.data);
}

/// And of `#pragma omp barrier`.
void GOMP_barrier() {
  static auto* const barrier = Next<decltype(GOMP_barrier)>("GOMP_barrier");
  Release(&regions);
  barrier();
  Acquire(&regions);
}

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  void* block = nullptr;
  // The extra byte keeps the size above zero: for an empty block posix_memalign may give null,
  // which would look like a failure. The fill below covers whole groups of 8 bytes, so of 20 bytes
  // the last 4 stay as they came.
  if (AllocationFails() || posix_memalign(&block, alignment, bytes + 1) != 0) return nullptr;
  std::fill_n(static_cast<std::uint64_t*>(block), bytes / 8, probes::kNoNumber);
  ++liveBlocks;
  return block;
}

void* OrvCalloc(std::size_t count, std::size_t size, std::size_t alignment) {
  void* block = OrvAllocate(count * size, alignment);
  if (block != nullptr) std::memset(block, 0, count * size);
  return block;
}

void OrvTypedFree(void* block) {
  if (block != nullptr) --liveBlocks;
  std::free(block);
}

}  // extern "C"
#pragma GCC visibility pop
