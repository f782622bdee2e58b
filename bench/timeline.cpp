// Shows what each thread does during one call of a routine, as a picture and as a table.
// usage: qlapack-timeline ROUTINE SIZE, e.g. dgetrf 5000 or dgeqrf 20000x200. OMP_NUM_THREADS
// threads take part.

#include "threads/timeline.h"

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "experiment.h"
#include "timing.h"

namespace qlapack {
namespace {

using Clock = std::chrono::steady_clock;

/// From this moment on a thread does this.
struct Change {
  Clock::time_point time;
  char activity;
};

/// The changes of each thread that has taken part so far.
std::deque<std::vector<Change>> timelines;
std::mutex mutex;

std::vector<Change>& NewTimeline() {
  const std::lock_guard lock(mutex);
  return timelines.emplace_back();
}

}  // namespace

char Switch(char activity) {
  thread_local std::vector<Change>& own = NewTimeline();
  const char before = own.empty() ? activity::kNothing : own.back().activity;
  own.push_back({Clock::now(), activity});
  return before;
}

namespace bench {
namespace {

/// What a thread did, for how many milliseconds.
struct Interval {
  double begin, end;
  char activity;
};

using Picture = std::vector<std::vector<Interval>>;  // one row a thread

Picture Record(Experiment& experiment) {
  experiment.Prepare();
  for (auto& timeline : timelines) timeline.clear();
  const auto start = Clock::now();
  {
    const Activity alone(activity::kOther);
    experiment.Call();
  }
  const auto end = Clock::now();
  const auto since = [&](Clock::time_point time) {
    return std::chrono::duration<double, std::milli>(time - start).count();
  };
  Picture picture;
  for (const auto& timeline : timelines) {
    auto& row = picture.emplace_back();
    for (std::size_t i = 0; i < timeline.size(); ++i) {
      const auto next = i + 1 < timeline.size() ? timeline[i + 1].time : end;
      row.push_back({since(timeline[i].time), since(next), timeline[i].activity});
    }
  }
  return picture;
}

/// Milliseconds by activity between two moments.
std::map<char, double> SumsWithin(const std::vector<Interval>& row, double begin, double end) {
  std::map<char, double> sums;
  for (const Interval& x : row) {
    const double time = std::min(x.end, end) - std::max(x.begin, begin);
    if (time > 0) sums[x.activity] += time;
  }
  return sums;
}

/// Each letter stands for what took most of its time.
void Draw(const Picture& picture, double end) {
  constexpr int kWidth = 120;
  for (const auto& row : picture) {
    std::string line;
    for (int i = 0; i < kWidth; ++i) {
      const auto sums = SumsWithin(row, i * end / kWidth, (i + 1) * end / kWidth);
      const auto most = std::max_element(sums.begin(), sums.end(),
                                         [](auto& x, auto& y) { return x.second < y.second; });
      line += most == sums.end() ? activity::kNothing : most->first;
    }
    std::printf("%s|\n", line.c_str());
  }
}

/// The shares of one thread's time, in the order in which they are printed.
struct Shares {
  double atStart = 0, between = 0, atEnd = 0;  ///< without work
  std::map<char, double> work;
};

Shares SharesOf(const std::vector<Interval>& row, double end) {
  Shares shares;
  double begin = end, last = end, worked = 0;
  for (const Interval& x : row) {
    if (x.activity == activity::kNothing || x.activity == activity::kWaiting) continue;
    begin = std::min(begin, x.begin);
    last = x.end;
    worked += x.end - x.begin;
    shares.work[x.activity] += (x.end - x.begin) / end;
  }
  shares.atStart = begin / end;
  shares.between = (last - begin - worked) / end;
  shares.atEnd = (end - last) / end;
  return shares;
}

void Tabulate(const Picture& picture, double end) {
  std::vector<Shares> rows;
  Shares mean;
  for (const auto& row : picture) {
    const Shares shares = rows.emplace_back(SharesOf(row, end));
    mean.atStart += shares.atStart / picture.size();
    mean.between += shares.between / picture.size();
    mean.atEnd += shares.atEnd / picture.size();
    for (const auto& [letter, share] : shares.work) mean.work[letter] += share / picture.size();
  }
  rows.push_back(mean);

  std::printf("\n%% of the time:  waits at start  between   at end |");
  for (const auto& [letter, share] : mean.work) std::printf("       %c", letter);
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const std::string name = i < picture.size() ? "thread " + std::to_string(i) : "mean";
    std::printf("\n%-15s %15.1f %8.1f %8.1f |", name.c_str(), 100 * rows[i].atStart,
                100 * rows[i].between, 100 * rows[i].atEnd);
    for (const auto& [letter, share] : mean.work) std::printf(" %7.1f", 100 * rows[i].work[letter]);
  }
  std::printf("\n");
}

int Show(const std::string& name, const Shape& size) {
  if (Routines().count(name)) {
    std::fprintf(stderr, "'%s' lacks the letter of a precision: s, d, c or z\n", name.c_str());
    return 1;
  }
  const auto routine = Routines().find(name.substr(1));
  if (routine == Routines().end() || !routine->second.byPrecision.count(name[0])) {
    std::fprintf(stderr, "no routine '%s' here\n", name.c_str());
    return 1;
  }
  const auto experiment = routine->second.byPrecision.at(name[0])(size);
  constexpr int kCalls = 5;  // the fastest is shown: the first one also starts threads
  Picture picture;
  double fastest = std::numeric_limits<double>::infinity();
  for (int call = 0; call < kCalls; ++call) {
    Picture next = Record(*experiment);
    const double end = next[0].back().end;
    if (end > fastest) continue;
    picture = std::move(next);
    fastest = end;
  }
  std::printf("%s of size %s: %.2f ms, %.0f Gflop/s\n\n", name.c_str(), size.Text().c_str(),
              fastest, 1e3 * experiment->GigaFlops() / fastest);
  Draw(picture, fastest);
  std::printf(
      "\nP panel or diagonal, s solve, u update; a, b, c other kinds of tasks; + other work; . "
      "wait\n");
  Tabulate(picture, fastest);
  return 0;
}

/// Starts this program again, away from the crowd, and waits for it where an interrupt arrives.
int RunAgain(char** values) {
  const pid_t child = fork();
  if (child == 0) {
    GetOutOfTheCrowd();
    execv("/proc/self/exe", values);
    _exit(1);
  }
  int status = 1;
  waitpid(child, &status, 0);
  return status != 0;
}

}  // namespace
}  // namespace bench
}  // namespace qlapack

int main(int count, char** values) {
  using namespace qlapack::bench;
  if (const auto size = count == 3 ? ReadShape(values[2]) : std::nullopt) {
    const bool isOfTheCrowd = getsid(0) != getpid();
    return isOfTheCrowd ? RunAgain(values) : Show(values[1], *size);
  }
  std::fprintf(stderr, "usage: %s ROUTINE SIZE, e.g. dgetrf 5000 or dgeqrf 20000x200\n", values[0]);
  return 1;
}
