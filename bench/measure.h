// Measures one experiment with one LAPACK library, in a process of its own: so each library keeps
// its symbols to itself, and those that need a BLAS call the same one.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shape.h"

namespace qlapack::bench {

struct Library {
  std::string name;
  std::string path;  ///< loaded ahead of the system's LAPACK
};

/// This library, the reference LAPACK, and the LAPACK that comes with the installed OpenBLAS.
const std::vector<Library>& Libraries();

struct Case {
  std::string routine;  ///< with its precision letter
  Shape size = 1;
  int threads = 1;
  int callers = 1;    ///< threads of the program that call at once, each with problems of its own
  int processes = 1;  ///< that do all of this at once
  int product = 0;    ///< the order of a product of the BLAS that follows each call; 0: none does
  std::string behind = {};  ///< the path of the LAPACK behind the library; empty: the system's
};

struct Measurement {
  double seconds;    ///< of the fastest call; of the average one, where it has company
  double gigaFlops;  ///< of one call
  double residual;

  double Speed() const { return gigaFlops / seconds; }
};

/// Runs the case in a new process; none when that fails.
std::optional<Measurement> Measure(const Case& what, const Library& library);

/// The work of that process, when `arguments` are those that Measure started it with; else false.
bool RunAsMeasuringProcess(const std::vector<std::string>& arguments);

}  // namespace qlapack::bench
