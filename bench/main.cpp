// The benchmark and the demonstration: this library beside others, which share one BLAS, in one
// run.

#include <omp.h>

#include <cstdio>
#include <cstdlib>

#include "experiment.h"
#include "measure.h"
#include "selection.h"

namespace qlapack::bench {
namespace {

// ---- benchmark -------------------------------------------------------------------------------

/// The speed with each library, and how many times as fast this library is.
void PrintRow(const Case& what) {
  std::printf("%-9s %11s %3d", what.routine.c_str(), what.size.Text().c_str(), what.threads);
  // Zero means that no library has given a result yet; the first that does becomes the base of the
  // ratios and supplies the residual. Libraries() lists this library first.
  double own = 0;
  double residual = 0;
  for (const Library& library : Libraries()) {
    const auto result = Measure(what, library);
    if (!result) {
      // The dash is 15 wide, like a speed and its ratio together: 8, a space, 5 and the x.
      std::printf(" %15s", "-");
    } else if (own == 0) {
      own = result->Speed();
      residual = result->residual;
      std::printf(" %8.3g", own);
    } else {
      // Own speed over the other's: 300 against 100 prints 3.00x.
      std::printf(" %8.3g %5.2fx", result->Speed(), own / result->Speed());
    }
    // A measurement takes a while, so each figure is shown as soon as it is known.
    std::fflush(stdout);
  }
  std::printf(" %9.2g\n", residual);
}

void Benchmark(const std::vector<std::string>& arguments) {
  Case what;  // all but the routine, the size and the threads
  // The indices rely on the order in Libraries(): the reference second, OpenBLAS third.
  const std::map<std::string, std::string> lapacks = {{"reference", Libraries()[1].path},
                                                      {"openblas", Libraries()[2].path}};
  const auto count = [](int& number) {
    // Makes a parser that stores the number straight into a field of `what` and accepts it if
    // positive. Text such as "abc" becomes 0 and is refused.
    return [&number](const std::string& value) { return (number = std::atoi(value.c_str())) > 0; };
  };
  const Selection selection =
      Select("qlapack-bench --demo\n   or: qlapack-bench", arguments, NamesIn(Routines()),
             {{"--callers", "N", "so many threads call at once", count(what.callers)},
              {"--processes", "N", "so many processes call at once", count(what.processes)},
              {"--product", "N", "a BLAS product of this order follows each call, and counts, too",
               count(what.product)},
              {"--behind", "reference|openblas", "the LAPACK behind this library",
               [&](const std::string& value) {
                 const auto lapack = lapacks.find(value);
                 if (lapack != lapacks.end()) what.behind = lapack->second;
                 return lapack != lapacks.end();
               }}});
  std::printf("Gflop/s, and how many times as fast this library is\n\n");
  std::printf("%-9s %11s %3s %8s %15s %15s %9s\n", "routine", "size", "t", "this", "reference",
              "OpenBLAS", "residual");
  for (const std::string& name : selection.routines) {
    const Routine& routine = Routines().at(name);
    for (const char precision : selection.precisions) {
      for (const Shape& size : selection.sizes.empty() ? routine.sizes : selection.sizes) {
        // Such routines are built from size.rows alone, so 5000 by 200 would be measured as a
        // square of order 5000.
        if (routine.isForSquaresOnly && !size.IsSquare()) continue;
        for (const int threads : selection.threads) {
          // Puts the precision letter in front, 'd' and "potrf" giving "dpotrf"; Run takes the
          // name apart again in the measuring process.
          what.routine = precision + name;
          what.size = size;
          what.threads = threads;
          PrintRow(what);
        }
      }
    }
  }
}

// ---- demonstration ---------------------------------------------------------------------------

struct Shown {
  const char* what;
  // With its precision letter, unlike the names in Routines().
  const char* routine;
  int size;
};

// Each routine must be registered under its name without the first letter. Otherwise the lookup in
// Run throws, the measuring process ends without numbers, and Demonstrate leaves the row out.
constexpr Shown kDemonstration[] = {
    {"the solution of 4000 dense equations", "dgesv", 4000},
    {"the inverse of a matrix of order 2000", "dgetri", 2000},
    {"the Cholesky factor of a matrix of order 4000", "dpotrf", 4000},
    {"the solution of a million tridiagonal equations", "dgtsv", 1000000},
    {"the Q R factorization of a matrix of order 4000", "dgeqrf", 4000},
    {"eigenvalues and eigenvectors, order 2000", "dsyevd", 2000},
};

void Demonstrate() {
  // On the reference BLAS, which a system may have chosen, this would take many minutes.
  const std::string& behind = Libraries()[2].path;
  const int threads = omp_get_max_threads();
  std::printf("\n%d threads, the reference LAPACK on the BLAS of OpenBLAS\n\n", threads);
  std::printf("%-56s %9s %10s %7s %19s\n", "computed", "this", "reference", "faster", "residuals");
  for (const Shown& shown : kDemonstration) {
    const Case what = {
        .routine = shown.routine, .size = shown.size, .threads = threads, .behind = behind};
    // Both measurements use the same `behind`, size and threads, so they differ just in the
    // library that is preloaded first.
    const auto own = Measure(what, Libraries()[0]);
    const auto reference = Measure(what, Libraries()[1]);
    // The row compares two times, so it needs both.
    if (!own || !reference) continue;
    const std::string title = std::string(shown.what) + ", " + shown.routine;
    // Here the ratio is of seconds, the reference's over this library's: 2 s against 0.5 s prints
    // 4.00x. In PrintRow it is of speeds, so there this library's is on top.
    std::printf("%-56s %8.3fs %9.3fs %6.2fx %9.2g %9.2g\n", title.c_str(), own->seconds,
                reference->seconds, reference->seconds / own->seconds, own->residual,
                reference->residual);
    std::fflush(stdout);
  }
  std::printf("\nresiduals in units of rounding: up to some tens is as good as it gets\n");
}

}  // namespace
}  // namespace qlapack::bench

int main(int count, char** values) {
  using namespace qlapack::bench;
  const std::vector<std::string> arguments(values + 1, values + count);
  // Measure starts this same program again for each measurement. That has to be recognized before
  // anything else is parsed or printed, because the parent reads the child's output as three
  // numbers.
  if (RunAsMeasuringProcess(arguments)) return 0;
  if (arguments == std::vector<std::string>{"--demo"}) {
    Demonstrate();
  } else {
    Benchmark(arguments);
  }
}
