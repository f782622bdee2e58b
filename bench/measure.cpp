#include "measure.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <thread>

#include "experiment.h"
#include "timing.h"

namespace qlapack::bench {
namespace {

constexpr const char* kMeasure = "--measure";

/// Equal problems to be solved one after the other: together they last long enough for the clock.
class Batch {
 public:
  using Make = std::function<std::unique_ptr<Experiment>(const Shape& size)>;

  Batch(const Make& make, const Shape& size) {
    constexpr double kEnoughSeconds = 2e-5;
    constexpr double kMost = 100;
    problems_.push_back(make(size));
    const double one = FastestOf(0, [&] { return SecondsOfCall(); });
    const int count = static_cast<int>(std::clamp(kEnoughSeconds / one, 1.0, kMost));
    while (static_cast<int>(problems_.size()) < count) problems_.push_back(make(size));
  }

  double SecondsOfCall() {
    for (const auto& problem : problems_) problem->Prepare();
    const double seconds = SecondsOf([&] {
      for (const auto& problem : problems_) problem->Call();
    });
    return seconds / problems_.size();
  }
  const Experiment& First() const { return *problems_[0]; }

 private:
  std::vector<std::unique_ptr<Experiment>> problems_;
};

/// The seconds of an average call when several threads call at once.
double SecondsAmongCallers(const Batch::Make& make, const Shape& size, int callers) {
  constexpr double kEnoughSeconds = 0.3;
  std::barrier together(callers);
  std::atomic<double> sum = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; ++i) {
    threads.emplace_back([&] {
      Batch batch(make, size);
      together.arrive_and_wait();
      double seconds = 0, elapsed = 0;
      int rounds = 0;
      for (; elapsed < kEnoughSeconds; ++rounds) {
        elapsed += SecondsOf([&] { seconds += batch.SecondsOfCall(); });
      }
      sum += seconds / rounds;
    });
  }
  threads.clear();
  return sum / callers;
}

Measurement Run(const Batch::Make& make, const Shape& size, int callers) {
  // On a busy machine it takes some tenths of a second until each thread has a processor of its
  // own.
  constexpr double kEnoughSeconds = 0.5;
  Batch batch(make, size);
  const double seconds = callers > 1
                             ? SecondsAmongCallers(make, size, callers)
                             : FastestOf(kEnoughSeconds, [&] { return batch.SecondsOfCall(); });
  return {seconds, batch.First().GigaFlops(), batch.First().Residual()};
}

std::string OwnPath() {
  char path[4096];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  return std::string(path, std::max<ssize_t>(length, 0));
}

[[noreturn]] void BecomeMeasuringProcess(const Case& what, const Library& library) {
  GetOutOfTheCrowd();
  const std::string program = OwnPath();
  const std::string size = what.size.Text();
  const std::string callers = std::to_string(what.callers);
  setenv("LD_PRELOAD", (library.path + ":" + what.behind).c_str(), 1);
  setenv("OMP_NUM_THREADS", std::to_string(what.threads).c_str(), 1);
  execl(program.c_str(), program.c_str(), kMeasure, what.routine.c_str(), size.c_str(),
        callers.c_str(), nullptr);
  _exit(1);
}

}  // namespace

const std::vector<Library>& Libraries() {
  static const std::vector<Library> libraries = {{"this library", QLAPACK_LIBRARY},
                                                 {"reference", REFERENCE_LIBRARY},
                                                 {"OpenBLAS", OPENBLAS_LIBRARY}};
  return libraries;
}

std::optional<Measurement> Measure(const Case& what, const Library& library) {
  int ends[2];
  if (pipe(ends) != 0) return std::nullopt;
  const pid_t child = fork();
  if (child == 0) {
    dup2(ends[1], STDOUT_FILENO);
    close(ends[0]);
    close(ends[1]);
    BecomeMeasuringProcess(what, library);
  }
  close(ends[1]);
  FILE* output = fdopen(ends[0], "r");
  Measurement result;
  const int read =
      std::fscanf(output, "%lf %lf %lf", &result.seconds, &result.gigaFlops, &result.residual);
  std::fclose(output);
  waitpid(child, nullptr, 0);
  return read == 3 ? std::optional(result) : std::nullopt;
}

bool RunAsMeasuringProcess(const std::vector<std::string>& arguments) {
  if (arguments.size() != 4 || arguments[0] != kMeasure) return false;
  const char precision = arguments[1][0];
  const Routine& routine = Routines().at(arguments[1].substr(1));
  const Measurement result =
      Run(routine.byPrecision.at(precision), *ReadShape(arguments[2]), std::stoi(arguments[3]));
  std::printf("%.9g %.9g %.9g\n", result.seconds, result.gigaFlops, result.residual);
  return true;
}

}  // namespace qlapack::bench
