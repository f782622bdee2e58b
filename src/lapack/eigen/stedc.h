#pragma once

#include <cstdint>

namespace qlapack {

/// The largest block that is solved by QL iterations rather than cut in two.
inline constexpr int kLargestLeaf = 25;

/// The least lengths of WORK and IWORK, as in the reference routine.
struct StedcSizes {
  std::int64_t work = 1;
  std::int64_t iwork = 1;
};
StedcSizes SizesForStedc(const char* compz, std::int64_t n);

/// The eigenvalues and, on request, the eigenvectors of a symmetric tridiagonal matrix by divide
/// and conquer, with the arguments and results of LAPACK's ?STEDC. R is float or double.
template <class R>
void Stedc(const char* compz, const int* n, R* d, R* e, R* z, const int* ldz, R* work,
           const int* lwork, int* iwork, const int* liwork, int* info);

}  // namespace qlapack
