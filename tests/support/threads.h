#pragma once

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

}  // namespace qlapack
