// ?SYEV and ?HEEV: the eigenvalues of a symmetric or Hermitian matrix, and its eigenvectors by
// implicit QL iteration.

#include "lapack/eigen/syev.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "frame/arguments.h"
#include "frame/workspace.h"
#include "lapack/eigen/steqr.h"
#include "lapack/eigen/syev_values.h"
#include "lapack/reduction/reduced_q.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

// The lambda gives the position of the first wrong argument, or 0 if none is wrong. A workspace
// query is excused from the length of WORK alone.
template <class T>
bool CheckSyev(const char* jobz, const char* uplo, const int* n, const T* a, const int* lda,
               const Real<T>* w, const T* work, const int* lwork, const Real<T>* rwork, int* info) {
  const auto badValue = [&](bool isQuery) {
    // Real matrices need 3n - 1 elements of WORK, complex ones 2n - 1: for n = 100 that is 299 and
    // 199. The sum is made in 64 bits, as 3n can leave the range of int. A negative n makes it
    // negative too, but is reported as argument 3 before the sum is used.
    const std::int64_t least = std::int64_t{TridiagonalVectors<T>::kVectorsInWork + 1} * *n - 1;
    if (!IsOneOf(jobz, "VN")) return 1;
    if (!IsOneOf(uplo, "UL")) return 2;
    if (*n < 0) return 3;
    if (*lda < std::max(1, *n)) return 5;
    return !isQuery && *lwork < std::max(std::int64_t{1}, least) ? 8 : 0;
  };
  const std::initializer_list<NumberedArgument> others = {{1, jobz}, {2, uplo}, {3, n},
                                                          {5, lda},  {7, work}, {8, lwork}};
  if constexpr (kIsComplex<T>) {
    // RWORK is argument 9 of the complex routine; the real one ends its list of arrays at W.
    return CheckWithWorkspace<T>("HEEV", lwork, others, {{4, a}, {6, w}, {9, rwork}}, info,
                                 badValue);
  } else {
    return CheckWithWorkspace<T>("SYEV", lwork, others, {{4, a}, {6, w}}, info, badValue);
  }
}

/// Two rows are tridiagonal as they stand, but for the phase of a complex element: that is left to
/// Q, with the signs of ?SYTRD.
template <class T>
void ReduceTwoRows(Triangle triangle, bool wantsQ, T* a, int lda, const TridiagonalVectors<T>& t) {
  const bool isUpper = triangle == Triangle::Upper;
  T& first = a[0];
  // The index is summed in 64 bits, so that an lda near the largest int can't overflow.
  T& last = a[lda + std::int64_t{1}];
  // This is a copy, not a reference: the entry is set to zero below, before its phase is computed.
  const T beside = a[isUpper ? lda : 1];
  const Real<T> real = std::real(beside);
  // Beside the largest entry a subnormal part is nothing, and its phase would lack digits.
  const bool isReal = std::abs(std::imag(beside)) < std::numeric_limits<Real<T>>::min();
  t.d[0] = std::real(first);
  t.d[1] = std::real(last);
  // A complex entry is replaced by its absolute value with the sign opposite to its real part. For
  // 3 + 4i, e is -5. Real matrices take the other branch, as their imaginary part is zero.
  t.e[0] = isReal ? real : -std::copysign(std::abs(beside), real);
  if (!wantsQ) return;
  // A becomes Q from here on, so d and e must have been read already.
  first = last = 1;
  a[1] = a[lda] = 0;
  // With Q = diag(q, 1) for the upper triangle, the entry beside the diagonal is q e, so q = (3 +
  // 4i) / -5 = -0.6 - 0.8i in the example. In the lower triangle the phase belongs to the second
  // row instead. The divisor isn't zero, since the imaginary part is at least the smallest normal
  // number.
  if (!isReal) (isUpper ? first : last) = beside / t.e[0];
}

}  // namespace

// Expects n > 1 and checked arguments. `work` and `lwork` may describe another array than the
// caller's WORK. With a plan of one stage, the other members of `plan` are not read.
template <class T>
int SolveByIteration(const char* jobz, const char* uplo, int n, T* a, int lda, Real<T>* w, T* work,
                     int lwork, Real<T>* rwork, const Reduction& plan) {
  const bool wantsVectors = IsOneOf(jobz, "V");

  // 1. Scale.
  const Real<T> factor = ScaleIntoRange(TriangleOf(uplo), n, a, lda);

  // 2. Reduce: A = Q T Q^H, with Q in the place of A if vectors are wanted.
  const TridiagonalVectors<T> t(n, w, work, rwork);
  // What is left of WORK behind e and tau, or behind tau alone for complex matrices. The least
  // workspace leaves n - 1 elements here.
  const int rest = work + lwork - t.rest;
  if (plan.stages == 2) {
    // The reflectors of the second stage lie at t.rest, so the length passed on counts what is
    // behind them.
    ReduceByWayOfBand(*jobz, uplo, n, a, lda, t, rest - plan.reflectors, plan);
  } else if (n == 2) {
    ReduceTwoRows(TriangleOf(uplo), wantsVectors, a, lda, t);
  } else {
    lapack::Sytrd(uplo, n, a, lda, t.d, t.e, t.tau, t.rest, rest);
    // Sytrd leaves Q as reflectors in A and tau. They have to be multiplied out before Steqr can
    // update the columns of A.
    if (wantsVectors) FormReducedQ(TriangleOf(uplo), n, a, lda, t.tau, t.rest, rest);
  }

  // 3. Solve: T = S W S^T, with Q S in the place of Q.
  int info = 0;
  if (wantsVectors) {
    // The workspace of Steqr begins at t.e + n. In a real problem that is where tau lies, which is
    // no longer needed once Q is formed.
    Steqr("V", &n, t.d, t.e, a, &lda, t.e + n, &info);
  } else {
    info = FindEigenvalues(n, t.d, t.e);
  }

  // 4. Scale back.
  ScaleBack(factor, n, info, w);
  return info;
}

namespace {

// For n = 0 nothing is computed and WORK is left alone, unless the call is a query.
template <class T>
void Syev(const char* jobz, const char* uplo, const int* order, T* a, const int* lda, Real<T>* w,
          T* work, const int* lwork, Real<T>* rwork, int* info) {
  if (!CheckSyev(jobz, uplo, order, a, lda, w, work, lwork, rwork, info)) return;
  constexpr std::int64_t kVectorsInWork = TridiagonalVectors<T>::kVectorsInWork;
  const std::int64_t n = *order;
  const bool wantsVectors = IsOneOf(jobz, "V");
  // The plan is made before the query is told apart, because the answer depends on it.
  const Reduction plan = PlanReduction<T>(jobz, uplo, n);
  // The reduction and the iteration use the same room one after the other, so the larger need
  // counts, not the sum.
  const std::int64_t optimum = std::max<std::int64_t>(
      1, kVectorsInWork * n + std::max(plan.reflectors + plan.work, 2 * n - 2));
  if (*lwork == -1) {
    *work = WorkspaceAnswer<T>(optimum);
  } else if (n == 1) {
    *w = std::real(*a);
    *work = kVectorsInWork;
    // W must be set first, since this overwrites the one entry of A.
    if (wantsVectors) *a = 1;
  } else if (n > 1) {
    const AloneIfShort scope(WorkOfEigenproblem<T>(n, wantsVectors ? 11.0 / 3 : 0));
    const int smallestForSeveral = wantsVectors ? 100 : kLargestAlone<T> + 1;
    // A workspace that passes the check may still be too short for two stages, whose reflectors
    // need room of their own. Below the optimum, one stage is used instead, and it makes do with
    // the least length.
    InOneRegion(MostThreadsForEigenproblem(wantsVectors, n, smallestForSeveral), [&] {
      *info = SolveByIteration(jobz, uplo, n, a, *lda, w, work, *lwork, rwork,
                               *lwork >= optimum ? plan : Reduction{.stages = 1});
    });
    *work = WorkspaceAnswer<T>(optimum);
  }
}

}  // namespace

// The divide and conquer driver calls this template for small matrices, so it is instantiated here
// for each precision.
#define QLAPACK_DEFINE(letter, T)                                                          \
  template int SolveByIteration(const char*, const char*, int, T*, int, Real<T>*, T*, int, \
                                Real<T>*, const Reduction&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack

// Real routines have no RWORK and pass a null pointer: TridiagonalVectors then puts e into WORK.
#define QLAPACK_DEFINE(name, T)                                                                    \
  void name(const char* jobz, const char* uplo, const int* n, T* a, const int* lda, T* w, T* work, \
            const int* lwork, int* info) {                                                         \
    qlapack::Syev<T>(jobz, uplo, n, a, lda, w, work, lwork, nullptr, info);                        \
  }
QLAPACK_DEFINE(ssyev_, float)
QLAPACK_DEFINE(dsyev_, double)
#undef QLAPACK_DEFINE

#define QLAPACK_DEFINE(name, R)                                                                   \
  void name(const char* jobz, const char* uplo, const int* n, std::complex<R>* a, const int* lda, \
            R* w, std::complex<R>* work, const int* lwork, R* rwork, int* info) {                 \
    qlapack::Syev(jobz, uplo, n, a, lda, w, work, lwork, rwork, info);                            \
  }
QLAPACK_DEFINE(cheev_, float)
QLAPACK_DEFINE(zheev_, double)
#undef QLAPACK_DEFINE
