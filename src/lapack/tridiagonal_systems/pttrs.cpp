// ?PTTRS, ?PTTS2 and ?PTSV: solve a positive definite tridiagonal system with A = L D L^H.
//
//   y(1) = b(1),       y(i) = b(i) - e(i-1) y(i-1)            forwards
//   x(n) = y(n)/d(n),  x(i) = y(i)/d(i) - conj(e(i)) x(i+1)   backwards

#include <algorithm>

#include "frame/arguments.h"
#include "frame/options.h"
#include "lapack/short_call.h"
#include "lapack/tridiagonal_systems/column_substitution.h"
#include "qlapack.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

/// Solves with A = L D L^H and e the subdiagonal of L; conjugated: with A = U^H D U and e the
/// superdiagonal of U.
template <bool conjugated, class T>
[[gnu::flatten]] void SolvePositive(int n, int nrhs, const Real<T>* d, const T* e, T* b, int ldb) {
  // With A = L D L^H the forward sweep takes e as it is; with A = U^H D U the unit lower factor is
  // U^H, so it takes conj(e). D plays no part until the backward sweep.
  const PositiveForwardSweep<T, conjugated> forwards(n, e);
  if (nrhs == 1) {
    SolveColumn(forwards, b);
    // Has to come second: it reads the y that the forward sweep left in b and overwrites it with
    // x. With d = (4, 2), e = (0.5) and b = (8, 6), y is (8, 2), then x(2) = 2/2 = 1 and x(1) =
    // 8/4 - 0.5 * 1 = 1.5.
    SolveColumn(PositiveBackwardSweep<T, conjugated, Divisor<Real<T>>>(n, d, e), b);
  } else {
    SolveColumns(forwards, nrhs, b, ldb);
    SolveColumns(PositiveBackwardSweep<T, conjugated, SharedDivisor<Real<T>>>(n, d, e), nrhs, b,
                 ldb);
  }
}

template <bool conjugated, class T>
void Ptts2(const int* n, const int* nrhs, const Real<T>* d, const T* e, T* b, const int* ldb) {
  // There is no info to report through, so a negative count is treated like an empty system and b
  // stays as it was.
  if (*n <= 0 || *nrhs <= 0) return;
  const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 0, *nrhs));
  InOneRegion(MostThreads(*n, *nrhs), [=] { SolvePositive<conjugated>(*n, *nrhs, d, e, b, *ldb); });
}

template <class T>
void Ptts2(const int* iuplo, const int* n, const int* nrhs, const Real<T>* d, const T* e, T* b,
           const int* ldb) {
  // Every value other than 1 counts as the lower form; none is rejected.
  if (*iuplo == 1) {
    Ptts2<true>(n, nrhs, d, e, b, ldb);
  } else {
    Ptts2<false>(n, nrhs, d, e, b, ldb);
  }
}

// Serves the real PTTRS and PTSV, whose arguments come in the same order. The numbers are
// positions in that list, and the first wrong argument wins. ldb must be at least 1 even for an
// empty matrix: n = 0 with ldb = 0 gives 6.
template <class T>
bool CheckSolver(const char* name, const int* n, const int* nrhs, const Real<T>* d, const T* e,
                 const T* b, const int* ldb, int* info) {
  return CheckArguments<T>(name, info, {n, nrhs, d, e, b, ldb}, [&] {
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *ldb < std::max(1, *n) ? 6 : 0;
  });
}

/// Real: without UPLO.
template <class T>
void Pttrs(const int* n, const int* nrhs, const T* d, const T* e, T* b, const int* ldb, int* info) {
  if (!CheckSolver("PTTRS", n, nrhs, d, e, b, ldb, info) || *n == 0 || *nrhs == 0) return;
  // The null entries are never picked, because this overload is instantiated for float and double
  // only.
  PerPrecision<T>(sptts2_, dptts2_, nullptr, nullptr)(n, nrhs, d, e, b, ldb);
}

/// Complex.
template <class T>
void Pttrs(const char* uplo, const int* n, const int* nrhs, const Real<T>* d, const T* e, T* b,
           const int* ldb, int* info) {
  // UPLO comes first here, so each position is one higher than in CheckSolver: ldb is 7, not 6.
  const bool isValid = CheckArguments<T>("PTTRS", info, {uplo, n, nrhs, d, e, b, ldb}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *nrhs < 0 ? 3 : *ldb < std::max(1, *n) ? 7 : 0;
  });
  if (!isValid || *n == 0 || *nrhs == 0) return;
  // Gives 1 for upper and 0 for lower, the coding that Ptts2 tests for.
  const int iuplo = TriangleOf(uplo) == Triangle::Upper;
  PerPrecision<T>(nullptr, nullptr, cptts2_, zptts2_)(&iuplo, n, nrhs, d, e, b, ldb);
}

// Overwrites d and e with the factors, then b with the solution.
template <class T>
void Ptsv(const int* n, const int* nrhs, Real<T>* d, T* e, T* b, const int* ldb, int* info) {
  // No early return for nrhs = 0: the matrix is still factored.
  if (!CheckSolver("PTSV", n, nrhs, d, e, b, ldb, info)) return;
  const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 1, *nrhs));
  InOneRegion(MostThreads(*n, *nrhs), [=] {
    PerPrecision<T>(spttrf_, dpttrf_, cpttrf_, zpttrf_)(n, d, e, info);
    // A positive info is the first row whose pivot is not positive: d = (1, 1), e = (2) gives the
    // second pivot 1 - 2 * 2 = -3 and info = 2. The factors are then incomplete, so b is left
    // alone. The test must precede the solver, which is handed the same info.
    if (*info != 0) return;
    const auto solve = PerPrecision<T>(spttrs_, dpttrs_, cpttrs_, zpttrs_);
    if constexpr (kIsComplex<T>) {
      // The factorization leaves the subdiagonal of L in e; "U" would conjugate the wrong sweep.
      solve("L", n, nrhs, d, e, b, ldb, info);
    } else {
      solve(n, nrhs, d, e, b, ldb, info);
    }
  });
}

}  // namespace
}  // namespace qlapack

// Real routines take no UPLO: conjugation changes nothing, so one form serves both triangles.
#define QLAPACK_DEFINE(letter, T)                                                                  \
  void letter##ptts2_(const int* n, const int* nrhs, const T* d, const T* e, T* b,                 \
                      const int* ldb) {                                                            \
    qlapack::Ptts2<false>(n, nrhs, d, e, b, ldb);                                                  \
  }                                                                                                \
  void letter##pttrs_(const int* n, const int* nrhs, const T* d, const T* e, T* b, const int* ldb, \
                      int* info) {                                                                 \
    qlapack::Pttrs(n, nrhs, d, e, b, ldb, info);                                                   \
  }
QLAPACK_DEFINE(s, float)
QLAPACK_DEFINE(d, double)
#undef QLAPACK_DEFINE

#define QLAPACK_DEFINE(letter, T)                                                                 \
  void letter##ptts2_(const int* iuplo, const int* n, const int* nrhs, const qlapack::Real<T>* d, \
                      const T* e, T* b, const int* ldb) {                                         \
    qlapack::Ptts2(iuplo, n, nrhs, d, e, b, ldb);                                                 \
  }                                                                                               \
  void letter##pttrs_(const char* uplo, const int* n, const int* nrhs, const qlapack::Real<T>* d, \
                      const T* e, T* b, const int* ldb, int* info) {                              \
    qlapack::Pttrs(uplo, n, nrhs, d, e, b, ldb, info);                                            \
  }
QLAPACK_DEFINE(c, std::complex<float>)
QLAPACK_DEFINE(z, std::complex<double>)
#undef QLAPACK_DEFINE

#define QLAPACK_DEFINE(letter, T)                                                    \
  void letter##ptsv_(const int* n, const int* nrhs, qlapack::Real<T>* d, T* e, T* b, \
                     const int* ldb, int* info) {                                    \
    qlapack::Ptsv(n, nrhs, d, e, b, ldb, info);                                      \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
