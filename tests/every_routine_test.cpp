// What holds for all routines alike.
#include "support/every_routine.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cfenv>
#include <cstdint>
#include <functional>
#include <iostream>
#include <string>
#include <vector>

#include "support/probes.h"

namespace qlapack {
namespace {

template <class T>
class EveryRoutineOf : public testing::Test {};
TYPED_TEST_SUITE(EveryRoutineOf, Precisions);

/// To wake threads takes longer than to solve a small problem.
TYPED_TEST(EveryRoutineOf, SolvesSmallProblemsOnTheCallingThread) {
  using T = TypeParam;
  const probes::Threads scope(8);
  for (const auto& [name, call] : EveryRoutine<T>()) {
    for (const int n : {1, 3, 10, 20}) {
      Operands<T> x(n);
      probes::TakeRegions();
      call(x);
      EXPECT_EQ(x.info, 0) << name << ", n = " << n;
      EXPECT_EQ(probes::TakeRegions(), 0) << name << ", n = " << n;
    }
  }
}

/// Beside a program that keeps a core busy, the end of each region takes some milliseconds.
TYPED_TEST(EveryRoutineOf, OpensOneRegion) {
  using T = TypeParam;
  const probes::Threads scope(4);
  for (const auto& [name, call] : EveryRoutine<T>()) {
    for (const int n : {231, 700}) {
      Operands<T> x(n);
      probes::TakeRegions();
      probes::TakeLargestRegion();
      call(x);
      EXPECT_LE(probes::TakeRegions(), 1) << name << ", n = " << n;
      EXPECT_LE(probes::TakeLargestRegion(), 4) << name << ", n = " << n;
    }
  }
}

/// The workspace that it tells stays that for all threads.
TYPED_TEST(EveryRoutineOf, StaysOnTheCallingThreadBesideABlasWithThreadsOfItsOwn) {
  using T = TypeParam;
  const probes::Threads scope(8);
  for (const auto& [name, call] : EveryRoutine<T>()) {
    // Of order 500, only the fastest precision is short on every processor, and no eigenproblem.
    const bool isFast = std::is_same_v<T, float> && !std::string(name).starts_with("syev") &&
                        !std::string(name).ends_with("V");
    for (const int n : {30, 50, 75, isFast ? 500 : 140}) {
      Operands<T> x(n), usual(n);
      call(usual);
      const probes::Blas blas(probes::Blas::kOwnThreads, 8);
      probes::TakeRegions();
      call(x);
      EXPECT_EQ(x.info, 0) << name << ", n = " << n;
      EXPECT_EQ(probes::TakeRegions(), 0) << name << ", n = " << n;
      EXPECT_EQ(x.work[0], usual.work[0]) << name << ", n = " << n;
      EXPECT_EQ(OrvGetMaxThreads(), 8);
    }
  }
}

TYPED_TEST(EveryRoutineOf, GoesOnWithoutMemory) {
  using T = TypeParam;
  for (const auto& [threads, n] : {std::pair{1, 100}, {1, 160}, {4, 231}}) {
    const probes::Threads scope(threads, ThreadPolicyAll);
    for (const auto& [name, call] : EveryRoutine<T>()) {
      SCOPED_TRACE(testing::Message() << name << ", n = " << n << ", " << threads << " threads");
      Operands<T> x(n);
      std::fill(x.tau.begin(), x.tau.end(), T(1) / Real<T>(n));
      Operands<T> usual = x;
      call(usual);
      // The reference routines call the installed BLAS, which reads on after a strided vector.
      for (auto* const array : {&x.a, &x.b, &x.work}) array->reserve(array->size() + 2 * n);
      probes::FailAllocationsFrom(1);
      call(x);
      probes::StopFailing();
      EXPECT_EQ(x.info, 0);
      if (std::string(name).starts_with("syev")) {  // The vectors may have other signs.
        const std::vector<Real<T>> values(x.d.begin(), x.d.end());
        EXPECT_LE(Difference(values, {usual.d.begin(), usual.d.end()}), n);
      } else if (!std::string(name).starts_with(
                     "sytrd")) {  // Rounding may change all of that form.
        EXPECT_LE(Difference(x.Results(), usual.Results()), n);
      }
    }
  }
  probes::TakeMessages();
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TEST(EveryRoutine, SolvesEmptyProblemsWithoutALookAtTheArrays) {
  GuardedVector<double> memory(1);
  GuardedVector<int> pivots(1);
  double* const x = memory.data() + 1;  // Who reads or writes there ends the process.
  int* const p = pivots.data() + 1;
  const int zero = 0, two = 2;
  const std::function<void(int*)> calls[] = {
      [&](int* info) { dgetrf_(&zero, &two, x, &two, p, info); },
      [&](int* info) { dgetrf_(&two, &zero, x, &two, p, info); },
      [&](int* info) { dgesv_(&zero, &two, x, &two, p, x, &two, info); },
      [&](int* info) { dpotri_("U", &zero, x, &two, info); },
      [&](int* info) { dppsv_("U", &zero, &two, x, x, &two, info); },
      [&](int* info) { dtrtrs_("U", "N", "N", &zero, &two, x, &two, x, &two, info); },
      [&](int* info) { dgttrf_(&zero, x, x, x, x, p, info); },
      [&](int* info) { dgttrs_("N", &zero, &two, x, x, x, x, p, x, &two, info); },
      [&](int* info) { dgttrs_("N", &two, &zero, x, x, x, x, p, x, &two, info); },
      [&](int* info) { dgtsv_(&zero, &two, x, x, x, x, &two, info); },
      [&](int* info) { dpttrs_(&zero, &two, x, x, x, &two, info); },
      [&](int* info) { dpttrs_(&two, &zero, x, x, x, &two, info); }};
  for (const auto& call : calls) {
    int info = 99;
    call(&info);
    EXPECT_EQ(info, 0) << "call " << &call - calls;
  }
  dptts2_(&zero, &two, x, x, x, &two);
  dptts2_(&two, &zero, x, x, x, &two);
  dlasr_("L", "V", "F", &two, &zero, x, x, x, &two);
  dlasr_("R", "V", "F", &zero, &two, x, x, x, &two);
  EXPECT_TRUE(probes::TakeReports().empty());
}

/// What lies on the stack behind the caller's variables: signalling NaN in all precisions.
[[gnu::noinline]] void LeaveNoNumbersOnTheStack() {
  volatile std::uint64_t words[50000];
  for (volatile std::uint64_t& word : words) word = probes::kNoNumber;
}

/// The exceptions that so many threads have met since the last call.
int TakeExceptions(int threads) {
  std::atomic<int> met = 0;
#pragma omp parallel num_threads(threads)
  {
    met |= std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);
    std::feclearexcept(FE_ALL_EXCEPT);
  }
  return met;
}

/// Programs may forbid invalid operations, divisions by zero and overflows, as with gfortran's
/// -ffpe-trap: then one in the unused end of a vector ends them.
TYPED_TEST(EveryRoutineOf, CalculatesWithNumbersAlone) {
  using T = TypeParam;
  const auto check = [](int threads, std::initializer_list<int> orders) {
    const probes::Threads scope(threads);
    for (const auto& [name, call] : EveryRoutine<T>()) {
      for (const int n : orders) {
        Operands<T> x(n);
        LeaveNoNumbersOnTheStack();
        TakeExceptions(threads);
        call(x);
        EXPECT_EQ(TakeExceptions(threads), 0)
            << name << ", n = " << n << ", " << threads << " threads";
      }
    }
  };
  check(1, {1, 2, 3, 5, 9, 13, 17, 18, 31, 50, 61, 107});
  check(4, {231});
}

/// The bytes of the stack that a call takes, on a thread of its own, those of the thread included.
std::ptrdiff_t StackOf(const std::function<void()>& call) {
  constexpr std::size_t kSize = 8 << 20;
  const std::size_t page = sysconf(_SC_PAGESIZE);
  void* const stack =
      mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  madvise(stack, kSize, MADV_NOHUGEPAGE);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstack(&attributes, stack, kSize);
  pthread_t thread;
  const auto run = [](void* work) -> void* {
    (*static_cast<const std::function<void()>*>(work))();
    return nullptr;
  };
  pthread_create(&thread, &attributes, run, const_cast<std::function<void()>*>(&call));
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);

  std::vector<unsigned char> isTouched(kSize / page);
  mincore(stack, kSize, isTouched.data());
  munmap(stack, kSize);
  const auto lowest = std::find_if(isTouched.begin(), isTouched.end(), [](int x) { return x & 1; });
  return (isTouched.end() - lowest) * page;
}

/// Threads of other languages' runtimes have small stacks.
TYPED_TEST(EveryRoutineOf, TakesLittleOfTheStackUpToOrder100) {
  using T = TypeParam;
  for (const int threads : {1, 4}) {
    const probes::Threads scope(threads);
    for (const auto& [name, call] : EveryRoutine<T>()) {
      for (const int n : {10, 100}) {
        Operands<T> x(n);
        const std::ptrdiff_t size = StackOf([&] { call(x); });
        EXPECT_LE(size, 256 * 1024) << name << ", n = " << n << ", threads = " << threads;
      }
    }
  }
}

/// The arguments end where memory does.
TYPED_TEST(EveryRoutineOf, ReadsNothingBehindItsArguments) {
  using T = TypeParam;
  for (const auto& [name, call] : EveryRoutine<T>()) {
    std::cerr << name << " " << std::flush;
    for (int n = 1; n <= 70; n += n < 20 ? 1 : 7) {
      Operands<T> x(n);
      call(x);
      EXPECT_EQ(x.info, 0) << name << ", n = " << n;
    }
  }
}

/// What the routines make of small and medium problems, and which one is at work.
template <class T>
std::vector<std::vector<T>> ResultsOfAll() {
  std::vector<std::vector<T>> results;
  for (const auto& [name, call] : EveryRoutine<T>()) {
    std::cerr << name << " " << std::flush;
    for (const int n : {20, 350}) {
      Operands<T> x(n);
      call(x);
      results.push_back(x.Results());
    }
  }
  return results;
}

/// Threads don't come along into a forked process, and who waits for them waits without end. So the
/// routines work alone there, as on a thread of the program's own region.
TYPED_TEST(EveryRoutineOf, WorksAloneInAForkedProcess) {
  using T = TypeParam;
  std::vector<std::vector<T>> expected;
#pragma omp parallel num_threads(2)
#pragma omp single
  expected = ResultsOfAll<T>();
  EXPECT_EXIT((alarm(100), _exit(ResultsOfAll<T>() == expected ? 0 : 1)),
              testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace qlapack
