/*
 * Runs each measurement in a fresh process, so that the library can be chosen by preloading it.
 * Measure forks, and the child starts this same program with the case as arguments;
 * RunAsMeasuringProcess recognizes them, Run times a Batch, and three numbers return through a
 * pipe. Accompanying processes repeat the same work until Measure kills them. Run reports the
 * fastest call when nothing competes with it, and an average when there are several callers or
 * processes or a product follows.
 */
#include "measure.h"

#include <fcntl.h>
#include <omp.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <barrier>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <thread>

#include "experiment.h"
#include "support/blas.h"
#include "timing.h"

namespace qlapack::bench {
namespace {

constexpr const char* kMeasure = "--measure";
constexpr const char* kAccompany = "--accompany";  // the same again and again

/// A call and a product of the BLAS behind it, which finds the threads as the call leaves them.
class WithProduct : public Experiment {
 public:
  WithProduct(std::unique_ptr<Experiment> call, int order)
      : call_(std::move(call)), n_(order), a_(RandomNumbers<double>(std::int64_t{n_} * n_)) {}

  void Prepare() override { call_->Prepare(); }
  void Call() override {
    call_->Call();
    // Both factors are the constant a_, and beta = 0 ignores the old product, so Prepare has
    // nothing to restore here.
    blas::Gemm(Op::None, Op::None, n_, n_, n_, 1.0, a_.data(), n_, a_.data(), n_, 0.0,
               product_.data(), n_);
  }
  double Residual() const override { return call_->Residual(); }
  double GigaFlops() const override {
    return call_->GigaFlops() + GigaFlopsOf<double>(1.0 * n_ * n_ * n_);
  }

 private:
  const std::unique_ptr<Experiment> call_;
  const int n_;
  const std::vector<double> a_;
  std::vector<double> product_ = a_;
};

/// Equal problems to be solved one after the other: together they last long enough for the clock.
class Batch {
 public:
  using Make = std::function<std::unique_ptr<Experiment>(const Shape& size)>;

  // Times one problem and then adds equal ones until a round of calls should last kEnoughSeconds.
  // A call of 3 microseconds gives 6.67, cut to 6 problems; one of a millisecond is raised to 1,
  // and one of 0.1 microseconds is held at 100. Each problem has its own data, as a call
  // overwrites it.
  Batch(const Make& make, const Shape& size) {
    constexpr double kEnoughSeconds = 2e-5;
    constexpr double kMost = 100;
    problems_.push_back(make(size));
    const double one = FastestOf(0, [&] { return SecondsOfCall(); });
    const int count = static_cast<int>(std::clamp(kEnoughSeconds / one, 1.0, kMost));
    while (static_cast<int>(problems_.size()) < count) problems_.push_back(make(size));
  }

  double SecondsOfCall() {
    // All problems are prepared before the clock starts, so the timed loop holds nothing but
    // calls.
    for (const auto& problem : problems_) problem->Prepare();
    const double seconds = SecondsOf([&] {
      for (const auto& problem : problems_) problem->Call();
    });
    return seconds / problems_.size();
  }
  // The constructor adds a problem before anything else, so there is a first one.
  const Experiment& First() const { return *problems_[0]; }

 private:
  std::vector<std::unique_ptr<Experiment>> problems_;
};

/// The seconds of an average call: the fastest one doesn't show what company costs.
double AverageSeconds(Batch& batch) {
  constexpr double kEnoughSeconds = 0.3;
  double seconds = 0, elapsed = 0;
  int rounds = 0;
  for (; elapsed < kEnoughSeconds; ++rounds) {
    // `elapsed` includes the preparation and bounds the waiting, while `seconds` adds up the calls
    // alone. As elapsed starts at 0, there is at least one round to divide by.
    elapsed += SecondsOf([&] { seconds += batch.SecondsOfCall(); });
  }
  return seconds / rounds;
}

/// The same when several threads call at once.
double SecondsAmongCallers(const Batch::Make& make, const Shape& size, int callers) {
  std::barrier together(callers);
  std::atomic<double> sum = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < callers; ++i) {
    threads.emplace_back([&] {
      Batch batch(make, size);
      // Building a batch takes each thread a different time; waiting here lets the measurements
      // overlap.
      together.arrive_and_wait();
      sum += AverageSeconds(batch);
    });
  }
  // Destroying a jthread joins it, so the sum is complete before it is read.
  threads.clear();
  return sum / callers;
}

Measurement Run(const Case& what) {
  // On a busy machine it takes some tenths of a second until each thread has a processor of its
  // own.
  constexpr double kEnoughSeconds = 0.5;
  // "dpotrf" is looked up as "potrf" and then 'd'; at() throws if either is unknown.
  const auto& makeCall = Routines().at(what.routine.substr(1)).byPrecision.at(what.routine[0]);
  const Batch::Make make = [&](const Shape& size) -> std::unique_ptr<Experiment> {
    if (what.product == 0) return makeCall(size);
    return std::make_unique<WithProduct>(makeCall(size), what.product);
  };
  // Needed even with several callers, whose batches are gone when they finish: the operation count
  // and the residual come from this one.
  Batch batch(make, what.size);
  const double seconds = what.callers > 1 ? SecondsAmongCallers(make, what.size, what.callers)
                         : what.processes > 1 || what.product > 0
                             ? AverageSeconds(batch)
                             : FastestOf(kEnoughSeconds, [&] { return batch.SecondsOfCall(); });
  return {seconds, batch.First().GigaFlops(), batch.First().Residual()};
}

std::string OwnPath() {
  char path[4096];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  // readlink adds no terminating zero, so the length is passed along; a failure, -1, gives an
  // empty path.
  return std::string(path, std::max<ssize_t>(length, 0));
}

/// A process that does `work`, kMeasure or kAccompany, and writes to `output`.
pid_t StartProcess(const char* work, const Case& what, const Library& library, int output) {
  const pid_t child = fork();
  // The parent returns here. The child goes on below and never returns: it becomes the new program
  // or exits.
  if (child != 0) return child;
  GetOutOfTheCrowd();
  // The duplicate stays open across exec, whereas the pipe's own ends are closed by O_CLOEXEC.
  dup2(output, STDOUT_FILENO);
  const std::filesystem::path path = library.path;  // In the list it would end at a space.
  std::filesystem::current_path(path.parent_path());
  // Symbols are looked up in this order, so the measured library's routines win and those it lacks
  // come from `behind`. The variable has to be set before exec, since the dynamic linker reads it
  // at program start.
  setenv("LD_PRELOAD", ("./" + path.filename().string() + ":" + what.behind).c_str(), 1);
  setenv("OMP_NUM_THREADS", std::to_string(what.threads).c_str(), 1);
  const std::string program = OwnPath();
  // Order and number must match what RunAsMeasuringProcess reads; the threads travel in
  // OMP_NUM_THREADS instead.
  execl(program.c_str(), program.c_str(), work, what.routine.c_str(), what.size.Text().c_str(),
        std::to_string(what.callers).c_str(), std::to_string(what.processes).c_str(),
        std::to_string(what.product).c_str(), nullptr);
  // Reached if exec fails. Unlike exit, it doesn't flush output buffered by the parent before the
  // fork, which would then appear twice.
  _exit(1);
}

void EndProcess(pid_t process) {
  // The accompanying processes loop without end, so they must be killed; waiting then removes
  // their process entries.
  kill(process, SIGKILL);
  waitpid(process, nullptr, 0);
}

}  // namespace

// Callers in main.cpp use fixed indices, so the order matters.
const std::vector<Library>& Libraries() {
  static const std::vector<Library> libraries = {{"this library", QLAPACK_LIBRARY},
                                                 {"reference", REFERENCE_LIBRARY},
                                                 {"OpenBLAS", OPENBLAS_LIBRARY}};
  return libraries;
}

std::optional<Measurement> Measure(const Case& what, const Library& library) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return std::nullopt;
  std::vector<pid_t> company;
  // Starts at 1 because the measuring process counts too: processes = 3 gives two companions.
  for (int i = 1; i < what.processes; ++i) {
    company.push_back(StartProcess(kAccompany, what, library, STDOUT_FILENO));
  }
  const pid_t child = StartProcess(kMeasure, what, library, ends[1]);
  // With the parent's writing end open, reading would never meet the end of the file if the child
  // died without output.
  close(ends[1]);
  FILE* output = fdopen(ends[0], "r");
  Measurement result;
  const int read =
      std::fscanf(output, "%lf %lf %lf", &result.seconds, &result.gigaFlops, &result.residual);
  std::fclose(output);
  waitpid(child, nullptr, 0);
  for (const pid_t process : company) EndProcess(process);
  // Fewer than three numbers mean that the child failed, and the caller gets no result.
  return read == 3 ? std::optional(result) : std::nullopt;
}

bool RunAsMeasuringProcess(const std::vector<std::string>& arguments) {
  if (arguments.size() != 6 || (arguments[0] != kMeasure && arguments[0] != kAccompany)) {
    return false;
  }
  const Case what = {.routine = arguments[1],
                     .size = *ReadShape(arguments[2]),
                     .threads = omp_get_max_threads(),
                     .callers = std::stoi(arguments[3]),
                     .processes = std::stoi(arguments[4]),
                     .product = std::stoi(arguments[5])};
  while (arguments[0] == kAccompany) Run(what);
  const Measurement result = Run(what);
  // The order must be that of the fscanf in Measure.
  std::printf("%.9g %.9g %.9g\n", result.seconds, result.gigaFlops, result.residual);
  return true;
}

}  // namespace qlapack::bench
