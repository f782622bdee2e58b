// The allocator that programs get: the test programs' own, which finds misuse, takes its place.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <fstream>
#include <thread>
#include <vector>

#include "service/service.h"
#include "support/threads.h"

namespace {

const auto kAllocate = reinterpret_cast<decltype(&OrvAllocate)>(dlsym(RTLD_NEXT, "OrvAllocate"));
const auto kFree = reinterpret_cast<decltype(&OrvTypedFree)>(dlsym(RTLD_NEXT, "OrvTypedFree"));

constexpr std::size_t kMegabyte = 1 << 20;

/// A block, all of it written.
std::uint64_t* Allocate(std::size_t bytes, std::uint64_t value) {
  auto* const block = static_cast<std::uint64_t*>(kAllocate(bytes, 128));
  if (block != nullptr) std::fill_n(block, bytes / 8, value);
  return block;
}

/// Allocates and releases blocks of many sizes, two at a time, and tells whether all of them were
/// the thread's own as long as it had them.
bool WorksInBlocksOfItsOwn(std::uint64_t thread, int rounds) {
  bool isRight = true;
  for (int i = 0; i < rounds; ++i) {
    const std::int64_t words = 12'000 + (i * 7 + thread) % 16 * 4'000;
    std::uint64_t* const blocks[] = {Allocate(8 * words, thread), Allocate(16 * words, ~thread)};
    isRight &= std::count(blocks[0], blocks[0] + words, thread) == words;
    isRight &= std::count(blocks[1], blocks[1] + 2 * words, ~thread) == 2 * words;
    for (void* const block : blocks) kFree(block);
  }
  return isRight;
}

TEST(KeptBlocks, BelongToOneThreadAtATime) {
  std::atomic<int> right = 0;
  qlapack::OnThreads(6, [&](int thread) { right += WorksInBlocksOfItsOwn(thread, 300); });
  EXPECT_EQ(right, 6);
}

#ifndef __SANITIZE_ADDRESS__  // Its own allocator may stay locked in the child.
/// Whatever the parent's threads are doing at that moment.
TEST(KeptBlocks, ServeAForkedProcess) {
  std::atomic<bool> isOver = false;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&, i] {
      while (!isOver) WorksInBlocksOfItsOwn(i, 1);
    });
  }
  for (int i = 0; i < 20; ++i) {
    EXPECT_EXIT((alarm(100), _exit(WorksInBlocksOfItsOwn(9, 100) ? 0 : 1)),
                testing::ExitedWithCode(0), "");
  }
  isOver = true;
}
#endif

// The address sanitizer keeps none, and the thread sanitizer takes memory of its own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(KeptBlocks, StayInMemoryForTheNextCallOfAboutTheirSize) {
  for (const std::size_t bytes : {kMegabyte / 4, 5 * kMegabyte}) {
    kFree(Allocate(bytes, 42));
    void* const larger = kAllocate(2 * bytes, 128);
    void* const muchSmaller = kAllocate(bytes / 2, 128);
    auto* const same = static_cast<std::uint64_t*>(kAllocate(bytes - 1000, 128));
    EXPECT_EQ(same[bytes / 16], 42u) << bytes;
    for (void* const block : {larger, muchSmaller, static_cast<void*>(same)}) kFree(block);
  }
}

/// The memory that the process has from the system.
std::size_t ResidentBytes() {
  std::size_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * sysconf(_SC_PAGESIZE);
}

TEST(KeptBlocks, AreFew) {
  const std::size_t before = ResidentBytes();
  for (const std::size_t bytes : {kMegabyte, 6 * kMegabyte, 100 * kMegabyte}) {
    std::vector<void*> blocks;
    for (int i = 0; i < 100 && i * bytes < 300 * kMegabyte; ++i) {
      blocks.push_back(Allocate(bytes, 1));
    }
    for (void* const block : blocks) kFree(block);
    EXPECT_LT(ResidentBytes(), before + 40 * kMegabyte) << bytes;
  }
}

/// Whether there is memory for a block that only fits in once the kept one is gone.
bool FindsTheirMemory() {
  kFree(Allocate(30 * kMegabyte, 1));
  std::size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  const rlimit limit = {pages * sysconf(_SC_PAGESIZE) + 20 * kMegabyte, RLIM_INFINITY};
  setrlimit(RLIMIT_AS, &limit);
  return kAllocate(40 * kMegabyte, 128) != nullptr;
}

TEST(KeptBlocks, GoBackWhenMallocFindsNoMemory) {
  EXPECT_EXIT(_exit(FindsTheirMemory() ? 0 : 1), testing::ExitedWithCode(0), "");
}

#endif

}  // namespace
