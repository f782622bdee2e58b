// P L U by one half of the columns after the other, on one thread or a team.
#pragma once

#include "frame/reference.h"
#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a matrix of any shape by all members of a team. Returns INFO. One thread needs no
/// candidates. Members that go on to read the matrix wait for each other first.
template <class T>
int FactorOnTeam(const LuPanel<T>& matrix, const Team& team, PivotCandidate<T>* candidates);

/// The same in a parallel region, by a team of so many threads. Returns INFO.
template <class T>
int FactorByTeam(const LuPanel<T>& matrix, int members);

/// The same with the arguments of ?GETRF, unchecked, and all that a call may use.
template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info);

/// The same by the reference routine, for those who get no memory.
template <class T>
int GetrfByReference(const LuPanel<T>& matrix) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  fortran::getrf_netlib<T>(&m, &n, a, &lda, ipiv, &info);
  return info;
}

}  // namespace qlapack
