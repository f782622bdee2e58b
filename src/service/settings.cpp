#include <dlfcn.h>
#include <omp.h>
#include <pthread.h>
#include <sys/single_threaded.h>

#include <algorithm>
#include <atomic>

#include "service/alone.h"
#include "service/service.h"

// What g++ makes of `#pragma omp critical`, and clang of `#pragma omp parallel`.
extern "C" void GOMP_critical_start();
extern "C" [[gnu::weak]] void __kmpc_fork_call();

namespace {

const void* FileOf(void (*function)()) {
  Dl_info file = {};
  return dladdr(reinterpret_cast<void*>(function), &file) ? file.dli_fbase : nullptr;
}

/// Whether the process's OpenMP functions are those of GNU's runtime. The file that has them tells
/// nothing by its name, for it may be the program. But only other runtimes also serve clang.
/// A function whose address a program takes may seem to be the program's own: so this asks for two
/// that only compilers name.
const bool isRuntimeGnu =
    __kmpc_fork_call == nullptr || FileOf(GOMP_critical_start) != FileOf(__kmpc_fork_call);

/// In a process that was forked from one with several threads only the calling one is left. GNU's
/// OpenMP runtime doesn't know that: in the next region, be it the BLAS's, it would wait for the
/// others without end. Other runtimes put themselves right, and may hang when called before that.
const int watchingForks = pthread_atfork(nullptr, nullptr, [] {
  if (isRuntimeGnu && !__libc_single_threaded) WorkAlone();
});

std::atomic<int> threadsAsSet{0};  // 0: none set
std::atomic<int> policy{ThreadPolicyTuned};
std::atomic<int> cfmaAcceleration{0};

bool CanOpenRegion() { return omp_get_active_level() < omp_get_max_active_levels(); }

}  // namespace

int OrvGetMaxThreads() {
  if (!CanOpenRegion()) return 1;
  const int asSet = threadsAsSet;
  return std::max(1, asSet > 0 ? asSet : omp_get_max_threads());
}

void OrvSetMaxThreads(int count) { threadsAsSet = std::max(count, 0); }

int OrvGetThreadUsingPolicy() { return policy; }

void OrvSetThreadUsingPolicy(int value) {
  policy = value >= ThreadPolicyAll && value <= ThreadPolicyTuned ? value : ThreadPolicyTuned;
}

int OrvGetCfmaAccelerationOption() { return cfmaAcceleration; }

void OrvSetCfmaAccelerationOption(int option) { cfmaAcceleration = option == 1; }

int Lsame(const char* option, const char* letter) {
  const auto capital = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
  return capital(*option) == capital(*letter);
}
