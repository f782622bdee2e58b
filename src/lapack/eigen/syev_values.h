#pragma once

namespace qlapack {

/// From this order on, several threads share what follows.
inline constexpr int kSmallestToShareValues = 100;

/// The eigenvalues of a symmetric tridiagonal matrix, without vectors, in ascending order in the
/// place of d. The squares of its largest entries have to be normal numbers, as they are after
/// ScaleIntoRange. Returns INFO, as ?STERF gives it.
template <class R>
int FindEigenvalues(int n, R* d, R* e);

}  // namespace qlapack
