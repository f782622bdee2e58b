// A = Q R of a panel by a team, with the triangular factor of Q = H(1) H(2) ... = I - V T V^H.
#pragma once

#include "teams/team_kernel.h"

namespace qlapack {

/// Factors the m x n matrix A as ?GEQRF does, in a region of its own: each member has some of the
/// rows. With the flag "R" it also gives T, of order min(m, n) and with zeros below its diagonal;
/// with "L" it doesn't touch `t`.
///
/// The team takes n n budget.threads elements of `work`. If that is shorter, or memory is, the
/// calling thread does all. lwork = -1 only asks for the length, in work[0].
///
/// Returns 0; or -1, with n for an answer, if the length that is asked for is too large for an int.
template <class T>
int GeqrtTeam(const char* flag, int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* work,
              int lwork, ThreadBudget budget);

}  // namespace qlapack
