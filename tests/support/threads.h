#pragma once

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace qlapack {

/// Runs work(0), ..., work(count - 1) at once on plain threads, whose order the thread sanitizer
/// can follow.
template <class Work>
void OnThreads(int count, const Work& work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back([&, i] { work(i); });
  for (std::thread& thread : threads) thread.join();
}

/// Calls run(hold) as often as it has tasks, each of which calls hold() once. That takes longer
/// than all other tasks together: in the first run for the first task, in the next one for the
/// second.
template <class Run>
void HoldEachTaskOnce(const Run& run) {
  int tasks = 1;
  for (int held = 0; held < tasks; ++held) {
    std::atomic<int> calls = 0;
    run([&] {
      if (calls++ == held) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    tasks = calls;
  }
}

}  // namespace qlapack
