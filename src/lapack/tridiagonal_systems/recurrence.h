// Recurrences: loops in which every step waits for the state that the step before it leaves.
//
// Most of them soon forget where they began, to the last bit. So several threads can run one, each
// a chunk of it from a guess of the state there, and leave the very bits of one thread.
//
// The class of a recurrence says what a step does:
//   Steps()             how many there are
//   Start(k)            the state before step k, if it were the first
//   Read(k)             what step k reads of the memory that steps write
//   Solve(k, in, state) what it makes of them; turns the state into the next one
//   Write(k, result)    puts what Solve returned in its place
#pragma once

#include <algorithm>
#include <cstring>
#include <utility>

#include "frame/buffer.h"
#include "lapack/tridiagonal_systems/planning.h"
#include "threads/shared_steps.h"

namespace qlapack {

/// Whether two numbers are the same to the last bit; a NaN is the same as itself.
template <class T>
bool HasSameBits(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}

/// Runs some steps on the calling thread, with read(k) in place of Read(k). Returns the last state.
template <class Recurrence, class State, class Read>
[[gnu::flatten]] State RunSteps(const Recurrence& recurrence, Range steps, const State& start,
                                Read read) {
  State state = start;
  for (std::int64_t k = steps.begin; k < steps.end; ++k) {
    recurrence.Write(k, recurrence.Solve(k, read(k), state));
  }
  const State last = state;  // a copy, so that the loop has its own in registers
  return last;
}

/// Runs all steps on the calling thread. Returns the last state.
template <class Recurrence>
auto RunAlone(const Recurrence& recurrence) {
  return RunSteps(recurrence, {0, recurrence.Steps()}, recurrence.Start(0),
                  [&](std::int64_t k) { return recurrence.Read(k); });
}

// ---- on several threads ----------------------------------------------------------------------

/// The state before step k, if so many steps before it were the first ones.
template <class Recurrence>
[[gnu::flatten]] auto GuessState(const Recurrence& recurrence, std::int64_t k,
                                 std::int64_t memory) {
  auto state = recurrence.Start(k - memory);
  for (std::int64_t i = k - memory; i < k; ++i) recurrence.Solve(i, recurrence.Read(i), state);
  return state;
}

/// Whether it no longer matters so many steps after step k which step was the first.
template <class Recurrence>
bool ForgetsWithin(const Recurrence& recurrence, std::int64_t k, std::int64_t steps) {
  auto state = GuessState(recurrence, k, std::min<std::int64_t>(k, 10));
  auto other = recurrence.Start(k);
  for (std::int64_t i = k; i < k + steps; ++i) {
    if (state == other) return true;
    const auto in = recurrence.Read(i);
    recurrence.Solve(i, in, state);
    recurrence.Solve(i, in, other);
  }
  return false;
}

/// Some steps that one thread runs. They can be run again although they overwrite what they read:
/// that is saved.
template <class Recurrence>
struct alignas(128) SavedSteps {
  using State = decltype(std::declval<Recurrence>().Start(0));
  using Input = decltype(std::declval<Recurrence>().Read(0));

  /// Enough steps to be worth a wait for other threads, and few enough to stay in the cache.
  static constexpr std::int64_t kMost = (512 << 10) / sizeof(Input);

  /// Comes before all else. From then on others may run the steps that follow: they overwrite what
  /// the last one of these reads.
  void SaveLast(const Recurrence& recurrence) {
    saved[steps.Count() - 1] = recurrence.Read(steps.end - 1);
  }
  /// The others are saved on the way. That takes no time: every step waits for the one before.
  void Run(const Recurrence& recurrence) {
    const std::int64_t last = steps.end - 1;
    end = RunSteps(recurrence, {steps.begin, last}, start, [&](std::int64_t k) {
      const Input in = recurrence.Read(k);
      saved[k - steps.begin] = in;
      return in;  // not what was saved: to read it back at once takes longer
    });
    RunSaved(recurrence, {last, steps.end}, end);
  }
  [[gnu::noinline]] void RunSaved(const Recurrence& recurrence, Range some, State from) {
    end =
        RunSteps(recurrence, some, from, [this](std::int64_t k) { return saved[k - steps.begin]; });
  }

  Range steps;
  Input* saved;
  State start, end;
};

/// Runs a recurrence in rounds of a chunk for each thread, if it mostly forgets within the steps
/// before a chunk that are run for a guess. One thread runs those chunks again that started from a
/// wrong one: they are few, or each has to wait for the one before.
template <class Recurrence>
[[gnu::noinline]] auto RunMany(const Recurrence& recurrence) {
  using Chunk = SavedSteps<Recurrence>;
  const std::int64_t steps = recurrence.Steps();
  const int threads = ThreadsFor(steps, kThreadsOfRecurrence);
  const std::int64_t memory = std::min<std::int64_t>(steps / threads / 8, 1000);
  if (threads == 1 || !ForgetsWithin(recurrence, steps / 2, memory)) return RunAlone(recurrence);

  const std::int64_t rounds = (steps - 1) / (threads * Chunk::kMost) + 1;
  const std::int64_t most = (steps - 1) / (threads * rounds) + 1;
  const Buffer<Chunk> chunks = AllocateBuffer<Chunk>(threads);
  const auto saved = AllocateBuffer<typename Chunk::Input>(threads * most);
  SharedSteps shared(threads);
  if (!chunks || !saved || !shared.IsAllocated()) return RunAlone(recurrence);

  auto last = recurrence.Start(0);
  OnWorkers(threads, [&](int member, int members) {
    auto next = shared.For(member, members);
    for (std::int64_t round = 0; round < rounds; ++round) {
      next([&](int i) {
        chunks[i].steps = Share(steps, rounds * threads, round * threads + i);
        chunks[i].saved = saved.get() + i * most;
        chunks[i].SaveLast(recurrence);
        chunks[i].start = i == 0 ? last : GuessState(recurrence, chunks[i].steps.begin, memory);
      });
      next([&](int i) { chunks[i].Run(recurrence); });
      next([&](int share) {
        if (share != 0) return;
        for (int i = 1; i < threads; ++i) {
          const auto& start = chunks[i - 1].end;
          if (!(chunks[i].start == start)) chunks[i].RunSaved(recurrence, chunks[i].steps, start);
        }
        last = chunks[threads - 1].end;
      });
    }
  });
  return last;
}

/// Runs all steps, on several threads if that is sooner done. Returns the last state.
template <class Recurrence>
auto Run(const Recurrence& recurrence) {
  return recurrence.Steps() <= kFewSteps ? RunAlone(recurrence) : RunMany(recurrence);
}

}  // namespace qlapack
