#include "measure.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "experiment.h"
#include "timing.h"

namespace qlapack::bench {
namespace {

constexpr const char* kMeasure = "--measure";

Measurement Run(Experiment& experiment) {
  // On a busy machine it takes some tenths of a second until each thread has a processor of its
  // own.
  constexpr double kEnoughSeconds = 0.5;
  const double fastest = FastestOf(kEnoughSeconds, [&] {
    experiment.Prepare();
    return SecondsOf([&] { experiment.Call(); });
  });
  return {fastest, experiment.GigaFlops(), experiment.Residual()};
}

std::string OwnPath() {
  char path[4096];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  return std::string(path, std::max<ssize_t>(length, 0));
}

/// Linux shares the processors between sessions, whatever their processes' priorities are: one of
/// its own, put first where that is allowed, keeps a busy machine out of the figures.
void GetOutOfTheCrowd() {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // an interrupt no longer reaches this process
  setsid();
  std::ofstream("/proc/self/autogroup") << -20;
}

[[noreturn]] void BecomeMeasuringProcess(const Case& what, const Library& library) {
  GetOutOfTheCrowd();
  const std::string program = OwnPath();
  const std::string size = std::to_string(what.size);
  setenv("LD_PRELOAD", library.path.c_str(), 1);
  setenv("OMP_NUM_THREADS", std::to_string(what.threads).c_str(), 1);
  execl(program.c_str(), program.c_str(), kMeasure, what.routine.c_str(), size.c_str(), nullptr);
  _exit(1);
}

}  // namespace

std::map<std::string, Routine>& Routines() {
  static std::map<std::string, Routine> routines;
  return routines;
}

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
  if (arguments.size() != 3 || arguments[0] != kMeasure) return false;
  const char precision = arguments[1][0];
  const Routine& routine = Routines().at(arguments[1].substr(1));
  const auto experiment = routine.byPrecision.at(precision)(std::stoi(arguments[2]));
  const Measurement result = Run(*experiment);
  std::printf("%.9g %.9g %.9g\n", result.seconds, result.gigaFlops, result.residual);
  return true;
}

}  // namespace qlapack::bench
