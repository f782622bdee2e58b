// P L U by one half of the columns after the other, on one thread or a team.
#pragma once

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a matrix of any shape in steps that a team shares. INFO is for the caller to find. A
/// single share needs no room.
template <class T>
void FactorInHalves(const LuPanel<T>& matrix, const Steps& next, LuShare<T>* shares);

/// The same on the calling thread, which needs no memory. Returns INFO.
template <class T>
int FactorInHalvesAlone(const LuPanel<T>& matrix);

/// The same in a parallel region, by a team of so many threads. Returns INFO.
template <class T>
int FactorByTeam(const LuPanel<T>& matrix, int members);

/// The same with the arguments of ?GETRF, unchecked, and all that a call may use.
template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info);

}  // namespace qlapack
