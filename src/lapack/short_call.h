// Beside a BLAS with threads of its own, a short call stays on the calling thread.
//
// The idle threads of such a BLAS keep their cores for a while, and so do OpenMP's. In a program
// that calls both libraries in turn, each waits some milliseconds for cores that the other one
// keeps. Only a long call wins that back. What is short is told by its work, never by a clock or by
// the load: the same call gives the same bits in every run.
#pragma once

#include <optional>

#include "service/alone.h"
#include "threads/threads.h"
#include "vectors/simd.h"

// Only OpenBLAS can tell. With any other BLAS these are NULL.
extern "C" [[gnu::weak]] int openblas_get_parallel();
extern "C" [[gnu::weak]] int openblas_get_num_threads();

namespace qlapack {

inline bool HasBlasThreadsOfItsOwn() {
  constexpr int kItsOwn = 1;  // the other kinds have none, or those of OpenMP
  return openblas_get_parallel != nullptr && openblas_get_num_threads != nullptr &&
         openblas_get_parallel() == kItsOwn && openblas_get_num_threads() > 1;
}

/// What a call does with elements of type T, as the textbook counts it.
template <class T>
struct WorkOfCall {
  double multiplyAdds = 0;
  double elements = 0;  ///< that it fetches from memory
  double steps = 0;     ///< of recurrences: each waits for a division in the one before

  /// Roughly what one thread takes, as measured on an x86-64 server. Products go by the length of
  /// the processor's vectors.
  double Seconds() const {
    constexpr double kOfMultiplyAdd = (kIsComplex<T> ? 4 : 1) * 0.175e-9 / kLanes<Real<T>>;
    constexpr double kOfElement = sizeof(T) / 16e9;
    constexpr double kOfStep = 7e-9;
    return multiplyAdds * kOfMultiplyAdd + elements * kOfElement + steps * kOfStep;
  }
};

/// Applies the rule to the end of a scope. Workspace is told outside of it: for all threads.
class AloneIfShort {
 public:
  template <class T>
  explicit AloneIfShort(const WorkOfCall<T>& work) {
    const double seconds = work.Seconds();
    if (seconds > kTiny && seconds < kLong) StayBesideThreadsOfBlas();
  }

  /// What is left of a budget that was asked for before.
  ThreadBudget Limit(ThreadBudget budget) const {
    return {alone_ ? 1 : budget.threads, budget.policy};
  }

 private:
  static constexpr double kTiny = 2e-6;  ///< No plan has threads for that, and asking takes time.
  static constexpr double kLong = 10e-3;

  /// A part of a long call finds the threads there already.
  [[gnu::noinline]] void StayBesideThreadsOfBlas() {
    if (HasBlasThreadsOfItsOwn() && OrvGetThreadUsingPolicy() != ThreadPolicyAll &&
        RegionOfCall::Current() == nullptr) {
      alone_.emplace();
    }
  }

  std::optional<Alone> alone_;
};

// ---- the work that several routines have in common ----------------------------------------------

/// Step i of k updates (m - i) x (n - i) elements, `times` over: once to eliminate, twice to
/// reflect.
template <class T>
WorkOfCall<T> WorkOfSteps(double m, double n, double k, int times) {
  return {.multiplyAdds = times * k * (m * n - (m + n) * k / 2 + k * k / 3),
          .elements = times * m * n};
}

/// So many times n^3 multiply-adds on a matrix of order n, and a solve with `triangles` of it.
template <class T>
WorkOfCall<T> WorkOnSquare(double n, double cubes, int triangles = 0, double nrhs = 0) {
  return {.multiplyAdds = n * n * (cubes * n + triangles * nrhs / 2),
          .elements = n * (n / 2 + nrhs)};
}

/// The reduction to tridiagonal form, and then so many times n^3 multiply-adds for the vectors.
/// Eigenvalues alone take some n^2 steps.
template <class T>
WorkOfCall<T> WorkOfEigenproblem(double n, double cubesOfVectors) {
  WorkOfCall<T> work = WorkOnSquare<T>(n, 2.0 / 3 + cubesOfVectors);
  if (cubesOfVectors == 0) work.steps = n * n;
  return work;
}

/// Recurrences along a tridiagonal matrix, and two sweeps through each right-hand side.
template <class T>
WorkOfCall<T> WorkOnTridiagonal(double n, int recurrences, double nrhs = 0) {
  return {.elements = 2 * n * nrhs, .steps = recurrences * n};
}

}  // namespace qlapack
