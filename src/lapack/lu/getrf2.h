// P L U without a task graph, by one thread or a team.
#pragma once

#include "frame/reference.h"
#include "lapack/lu/lu_panel.h"
#include "threads/threads.h"

namespace qlapack {

/// Factors a matrix of any shape by all members of a team. Returns INFO. Members that go on to read
/// the matrix wait for each other first.
template <class T>
int FactorOnTeam(const LuPanel<T>& matrix, const Team& team, PivotCandidate<T>* candidates);

/// The same on the calling thread, with room of its own. When all threads are to be used whatever
/// the size, they are: the region that the caller expects is there, though only its first thread
/// has work.
template <class T>
int Getrf2Alone(const LuPanel<T>& matrix, ThreadBudget budget);

/// The same by the reference routine, for those who get no memory.
template <class T>
int GetrfByReference(const LuPanel<T>& matrix) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  fortran::getrf_netlib<T>(&m, &n, a, &lda, ipiv, &info);
  return info;
}

/// The same in a parallel region, with a team that suits the matrix. Returns INFO.
template <class T>
int Getrf2TeamThread(const LuPanel<T>& matrix, ThreadBudget budget);

/// The same with the arguments of ?GETRF, unchecked, and all that a call may use.
template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info);

}  // namespace qlapack
