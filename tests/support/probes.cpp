#include "support/probes.h"

#include <dlfcn.h>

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

void Record(const char* name, int code, std::size_t length) {
  const std::lock_guard lock(mutex);
  reports.push_back({std::string(name, length), code});
}

bool AllocationFails() {
  const int number = ++allocations;
  return firstToFail > 0 && number >= firstToFail && number <= lastToFail;
}

void FailBetween(int first, int last) {
  allocations = 0;
  lastToFail = last;
  firstToFail = first;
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

}  // namespace probes

#pragma GCC visibility push(default)
extern "C" {

void xerbla_(const char* name, const int* position, std::size_t length) {
  Record(name, *position, length);
}

void Xerbla(const char* name, const int* code, int length) { Record(name, *code, length); }

void OrvInform(const char* text) {
  const std::lock_guard lock(mutex);
  messages.emplace_back(text);
}

/// What the compiler makes of `#pragma omp parallel`.
void GOMP_parallel(void (*work)(void*), void* data, unsigned threads, unsigned flags) {
  using Parallel = decltype(GOMP_parallel);
  static Parallel* const parallel = reinterpret_cast<Parallel*>(dlsym(RTLD_NEXT, "GOMP_parallel"));
  if (threads != 1) ++regions;
  parallel(work, data, threads, flags);
}

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  void* block = nullptr;
  if (AllocationFails() || posix_memalign(&block, alignment, bytes + 1) != 0) return nullptr;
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
