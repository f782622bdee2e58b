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

/// Some steps that can be run again although they overwrite what they read: that is saved.
template <class Recurrence>
class RepeatableSteps {
 public:
  using Input = decltype(std::declval<Recurrence>().Read(0));

  /// Enough steps to be worth a wait for other threads, and few enough to stay in the cache.
  static constexpr std::int64_t kMost = (512 << 10) / sizeof(Input);

  /// `saved` has room for a record of each step.
  RepeatableSteps(const Recurrence& recurrence, Range steps, Input* saved)
      : recurrence_(recurrence), steps_(steps), saved_(saved) {}

  /// Comes before all else. From then on others may run the steps that follow: they overwrite what
  /// the last one of these reads.
  void SaveLast() const { Saved(steps_.end - 1) = recurrence_.Read(steps_.end - 1); }

  /// Saving takes no time here: every step waits for the one before.
  template <class State>
  State Run(const State& start) const {
    const std::int64_t last = steps_.end - 1;
    const State state = RunSteps(recurrence_, {steps_.begin, last}, start, [this](std::int64_t k) {
      const Input in = recurrence_.Read(k);
      Saved(k) = in;
      return in;  // not what was saved: to read it back at once takes longer
    });
    return RunSaved({last, steps_.end}, state);
  }

  template <class State>
  State RunAgain(const State& start) const {
    return RunSaved(steps_, start);
  }

 private:
  template <class State>
  [[gnu::noinline]] State RunSaved(Range steps, const State& start) const {
    return RunSteps(recurrence_, steps, start, [this](std::int64_t k) { return Saved(k); });
  }
  Input& Saved(std::int64_t k) const { return saved_[k - steps_.begin]; }

  const Recurrence recurrence_;
  const Range steps_;
  Input* const saved_;
};

/// The states before and after some steps that one thread has run.
template <class State>
struct alignas(128) StepsRun {
  State start, end;
};

/// The work memory of RunInChunks.
template <class Recurrence, class State>
struct ChunkRecords {
  using Steps = RepeatableSteps<Recurrence>;

  ChunkRecords(std::int64_t steps, int threads)
      : chunks(AllocateBuffer<StepsRun<State>>(threads)),
        saved(AllocateBuffer<typename Steps::Input>(std::min(steps, threads * Steps::kMost))),
        shared(threads) {}
  bool IsAllocated() const { return chunks && saved && shared.IsAllocated(); }

  const Buffer<StepsRun<State>> chunks;       ///< one for each thread
  const Buffer<typename Steps::Input> saved;  ///< for the steps of one round
  SharedSteps shared;
};

/// Runs a recurrence that mostly forgets within `memory` steps, in rounds of a chunk for each
/// thread. One thread runs those again that started from a wrong guess: they are few, or each has
/// to wait for the one before.
template <class Recurrence, class State>
State RunInChunks(const Recurrence& recurrence, ChunkRecords<Recurrence, State>& records,
                  int threads, std::int64_t memory) {
  const std::int64_t most = threads * RepeatableSteps<Recurrence>::kMost;
  const std::int64_t rounds = (recurrence.Steps() + most - 1) / most;
  State last = recurrence.Start(0);
  OnTeam(threads, [&](int member, int members) {
    auto* const chunks = records.chunks.get();
    auto next = records.shared.For(member, members);
    for (std::int64_t round = 0; round < rounds; ++round) {
      const auto rangeOf = [&](int i) {
        return Share(recurrence.Steps(), rounds * threads, round * threads + i);
      };
      const auto stepsOf = [&](int i) {
        const std::int64_t before = rangeOf(i).begin - rangeOf(0).begin;
        return RepeatableSteps(recurrence, rangeOf(i), records.saved.get() + before);
      };
      next([&](int i) {
        stepsOf(i).SaveLast();
        chunks[i].start = i == 0 ? last : GuessState(recurrence, rangeOf(i).begin, memory);
      });
      next([&](int i) { chunks[i].end = stepsOf(i).Run(chunks[i].start); });
      next([&](int share) {
        if (share != 0) return;
        for (int i = 1; i < threads; ++i) {
          const State& start = chunks[i - 1].end;
          if (!(chunks[i].start == start)) chunks[i].end = stepsOf(i).RunAgain(start);
        }
        last = chunks[threads - 1].end;
      });
    }
  });
  return last;
}

constexpr int kFewSteps = 5120;  ///< too few to be shared

template <class Recurrence>
[[gnu::noinline]] auto RunMany(const Recurrence& recurrence) {
  using State = decltype(recurrence.Start(0));
  const std::int64_t steps = recurrence.Steps();
  const int threads = ThreadsFor(steps, {kFewSteps, 10240, 51200, 1048576});
  if (threads == 1) return RunAlone(recurrence);

  const std::int64_t memory = std::min<std::int64_t>(steps / threads / 8, 1000);
  if (!ForgetsWithin(recurrence, steps / 2, memory)) return RunAlone(recurrence);
  ChunkRecords<Recurrence, State> records(steps, threads);
  if (!records.IsAllocated()) return RunAlone(recurrence);
  return RunInChunks(recurrence, records, threads, memory);
}

/// Runs all steps, on several threads if that is sooner done. Returns the last state.
template <class Recurrence>
auto Run(const Recurrence& recurrence) {
  return recurrence.Steps() <= kFewSteps ? RunAlone(recurrence) : RunMany(recurrence);
}

}  // namespace qlapack
