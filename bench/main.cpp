// The benchmark and the demonstration: this library beside others, on the same BLAS, in one run.

#include <omp.h>

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "experiment.h"
#include "measure.h"

namespace qlapack::bench {
namespace {

// ---- arguments -------------------------------------------------------------------------------

void PrintUsage(FILE* to) {
  std::fputs(
      "usage: qlapack-bench [--threads T,...] [--sizes N,...] [--precisions sdcz] [ROUTINE ...]\n"
      "       qlapack-bench --demo\n"
      "routines:",
      to);
  for (const auto& [name, routine] : Routines()) std::fprintf(to, " %s", name.c_str());
  std::fputs("\n", to);
}

[[noreturn]] void Refuse(const std::string& argument) {
  std::fprintf(stderr, "qlapack-bench: can't make sense of '%s'\n", argument.c_str());
  PrintUsage(stderr);
  std::exit(1);
}

struct Selection {
  std::vector<std::string> routines;
  std::vector<int> sizes;  ///< empty: each routine's own
  std::vector<int> threads = {omp_get_max_threads()};
  std::string precisions = "sdcz";
};

std::vector<int> Numbers(const std::string& list) {
  std::vector<int> numbers;
  std::stringstream stream(list);
  for (std::string number; std::getline(stream, number, ',');) {
    numbers.push_back(std::atoi(number.c_str()));
    if (numbers.back() < 1) Refuse(list);
  }
  return numbers;
}

void SetOption(const std::string& option, const std::string& value, Selection& selection) {
  if (option == "--threads") {
    selection.threads = Numbers(value);
  } else if (option == "--sizes") {
    selection.sizes = Numbers(value);
  } else if (option == "--precisions") {
    if (value.find_first_not_of("sdcz") != std::string::npos) Refuse(value);
    selection.precisions = value;
  } else {
    Refuse(option);
  }
}

Selection Select(const std::vector<std::string>& arguments) {
  Selection selection;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    if (Routines().count(argument) != 0) {
      selection.routines.push_back(argument);
    } else if (i + 1 < arguments.size()) {
      SetOption(argument, arguments[++i], selection);
    } else {
      Refuse(argument);
    }
  }
  if (selection.routines.empty()) {
    for (const auto& [name, routine] : Routines()) selection.routines.push_back(name);
  }
  return selection;
}

// ---- benchmark -------------------------------------------------------------------------------

/// The speed with each library, and how many times as fast this library is.
void PrintRow(const Case& what) {
  std::printf("%-9s %8d %3d", what.routine.c_str(), what.size, what.threads);
  double own = 0;
  double residual = 0;
  for (const Library& library : Libraries()) {
    const auto result = Measure(what, library);
    if (!result) {
      std::printf(" %15s", "-");
    } else if (own == 0) {
      own = result->Speed();
      residual = result->residual;
      std::printf(" %8.2f", own);
    } else {
      std::printf(" %8.2f %5.2fx", result->Speed(), own / result->Speed());
    }
    std::fflush(stdout);
  }
  std::printf(" %9.2g\n", residual);
}

void Benchmark(const Selection& selection) {
  std::printf("Gflop/s, and how many times as fast this library is\n\n");
  std::printf("%-9s %8s %3s %8s %15s %15s %9s\n", "routine", "size", "t", "this", "reference",
              "OpenBLAS", "residual");
  for (const std::string& name : selection.routines) {
    const Routine& routine = Routines().at(name);
    for (const char precision : selection.precisions) {
      for (const int size : selection.sizes.empty() ? routine.sizes : selection.sizes) {
        for (const int threads : selection.threads) PrintRow({precision + name, size, threads});
      }
    }
  }
}

// ---- demonstration ---------------------------------------------------------------------------

struct Shown {
  const char* what;
  const char* routine;
  int size;
};

constexpr Shown kDemonstration[] = {
    {"the solution of 4000 dense equations", "dgesv", 4000},
    {"the inverse of a matrix of order 2000", "dgetri", 2000},
    {"the Cholesky factor of a matrix of order 4000", "dpotrf", 4000},
    {"the solution of a million tridiagonal equations", "dgtsv", 1000000},
    {"eigenvalues and eigenvectors, order 2000", "dsyevd", 2000},
};

void Demonstrate() {
  const int threads = omp_get_max_threads();
  std::printf("\n%d threads, the same BLAS for both\n\n", threads);
  std::printf("%-56s %9s %10s %7s %19s\n", "computed", "this", "reference", "faster", "residuals");
  for (const Shown& shown : kDemonstration) {
    const Case what = {shown.routine, shown.size, threads};
    const auto own = Measure(what, Libraries()[0]);
    const auto reference = Measure(what, Libraries()[1]);
    if (!own || !reference) continue;
    const std::string title = std::string(shown.what) + ", " + shown.routine;
    std::printf("%-56s %8.3fs %9.3fs %6.2fx %9.2g %9.2g\n", title.c_str(), own->seconds,
                reference->seconds, reference->seconds / own->seconds, own->residual,
                reference->residual);
  }
  std::printf("\nresiduals in units of rounding: up to some tens is as good as it gets\n");
}

}  // namespace
}  // namespace qlapack::bench

int main(int count, char** values) {
  using namespace qlapack::bench;
  const std::vector<std::string> arguments(values + 1, values + count);
  if (RunAsMeasuringProcess(arguments)) return 0;
  const std::string first = arguments.empty() ? "" : arguments[0];
  if (first == "--help") {
    PrintUsage(stdout);
  } else if (first == "--demo") {
    Demonstrate();
  } else {
    Benchmark(Select(arguments));
  }
}
