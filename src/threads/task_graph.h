// What all task graphs of the library share.
//
// A task graph hands out the work of one call to the threads of a parallel region, without locks.
// It knows blocks and steps, not matrices. Each unit of work (a tile, a block column) has a word
// that counts the steps applied to it:
//
//     k        k steps are applied, the next one may be claimed
//     ~k < 0   a thread has claimed step k and is working on it
//
// Only the thread that claimed a step may finish it. A family of routines adds a class of its own
// that says which steps are ready, in which order to look for them, and when the work is over.
#pragma once

#include <cstdint>
#include <optional>

#include "frame/buffer.h"
#include "service/idle.h"
#include "service/service.h"
#include "threads/threads.h"
#include "threads/timeline.h"

namespace qlapack {

/// The words of a graph, in one zeroed block. Empty when memory is short.
using StepWords = Buffer<int>;

namespace step {

/// What dependencies look at: at least k + 1 once step k is finished, negative while one runs.
inline int Value(const int& word) { return AtomicLoad(&word); }

/// The steps applied or running, for windows, cursors and end tests.
inline int Reached(int value) { return value < 0 ? -value : value; }

/// The steps applied, whether or not a further one is running.
inline int Applied(int value) { return value < 0 ? ~value : value; }

/// Takes step k for the calling thread, unless another one was faster.
inline bool Claim(int& word, int k) { return AtomicCmpxchg(&word, &k, ~k); }

/// Ends step k: whoever sees k + 1 also sees everything the step wrote.
inline void Finish(int& word, int k) { AtomicStore(&word, k + 1); }

}  // namespace step

/// A word that many threads change, on a cache line of its own.
struct alignas(128) SharedCounter {
  int word = 0;

  int Load() const { return AtomicLoad(&word); }
  void Store(int value) { AtomicStore(&word, value); }
  int Increment() { return AtomicInc(&word); }
  bool Exchange(int expected, int desired) { return AtomicCmpxchg(&word, &expected, desired); }
};

/// What one look at a graph gives: a task, nothing yet, or the end.
template <class Task>
class Found {
 public:
  static Found Nothing() { return Found(false); }
  static Found Over() { return Found(true); }
  Found(const Task& claimed) : task_(claimed) {}

  bool IsFinal() const { return over_ || task_.has_value(); }
  const std::optional<Task>& TaskIfAny() const { return task_; }

 private:
  explicit Found(bool over) : over_(over) {}

  bool over_ = false;
  std::optional<Task> task_;
};

/// Looks until the graph has a task for the calling thread; none when the work is over.
template <class Task, class Look>
std::optional<Task> WaitForTask(Look look) {
  const Activity waiting(activity::kWaiting);
  for (Idle idle;; idle()) {
    const Found<Task> found = look();
    if (found.IsFinal()) return found.TaskIfAny();
  }
}

/// The life of a worker: next task, run it, report it done. `run` gets the task, and the graph
/// decides in Done what that sets free.
template <class Graph, class Run>
void WorkOn(Graph& graph, Run run) {
  while (const auto task = graph.Next()) {
    const Activity working(*task);
    run(*task);
    graph.Done(*task);
  }
}

/// The same by up to `threads` threads, until the work is over.
template <class Graph, class Run>
void WorkOn(Graph& graph, int threads, Run run) {
  OnWorkers(threads, [&](int, int) { WorkOn(graph, run); });
}

}  // namespace qlapack
