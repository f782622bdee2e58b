/*
 * Decides how an eigenproblem is reduced and how many threads it gets, and does the steps before
 * and after the solution that its callers share. PlanReduction comes first: it asks the reduction
 * routines for the workspace they want, and settles for one stage where two don't pay or don't
 * fit. ScaleIntoRange then prepares the matrix. A plan of two stages goes to ReduceByWayOfBand,
 * while callers do a single stage themselves. They must keep the scaling factor until ScaleBack
 * has applied its inverse to the eigenvalues.
 */
#include "lapack/eigen/syev_steps.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "lapack/eigen/syev_values.h"
#include "lapack/reduction/entries.h"
#include "lapack/reduction/sytrd_2stage.h"
#include "threads/threads.h"

namespace qlapack {

template <class T>
int SyevPathSelect(bool wantsVectors, int n, int threads) {
  constexpr int kWithVectors = PerPrecision<T>(8000, 7000, 7000, 8000);
  constexpr int kValuesOnly = PerPrecision<T>(8000, 6000, 6000, 4000);
  constexpr int kThreadsForVectors = 49;
  // With vectors, a large order isn't enough: 48 threads still get one stage, however large n is.
  // Without them, the order alone decides.
  if (wantsVectors) return n >= kWithVectors && threads >= kThreadsForVectors ? 2 : 1;
  return n >= kValuesOnly ? 2 : 1;
}

/// All members of the call's region meet after each piece of work: so each should have enough rows.
/// A small call doesn't ask how many threads there are.
int MostThreadsForEigenproblem(bool wantsVectors, int n, int smallestForSeveral) {
  constexpr int kRowsOfThread = 40;
  const bool isForOne = n < smallestForSeveral;
  const bool canBeCut = wantsVectors || n >= kSmallestToShareValues;
  // A small problem may go on only if it can be cut and the policy asks for all threads. The
  // policy is looked up last, so that the smallest calls return without it.
  if (isForOne && (!canBeCut || OrvGetThreadUsingPolicy() != ThreadPolicyAll)) return 1;
  // From the given order on, there is one thread for every 40 rows, but the limit doesn't fall
  // below kMeasuredThreads. An order of 8000 gives 8000 / 40 = 200.
  return TunedThreadRule(AskThreadBudget(),
                         isForOne ? 1 : std::max(kMeasuredThreads, n / kRowsOfThread));
}

template <class T>
std::optional<Reduction> PlanTwoStageReduction(const char* jobz, const char* uplo, int n) {
  T unused = 0, reflectors = 0, work = 0;
  Real<T> unusedReal = 0;
  const int lda = std::max(1, n), query = -1;
  int info = 0;
  // Both lengths are -1, which makes this a workspace query: the matrix and its vectors aren't
  // touched, so single variables can stand in their places.
  Sytrd2Stage(jobz, uplo, &n, &unused, &lda, &unusedReal, &unusedReal, &unused, &reflectors, &query,
              &work, &query, &info);
  // The sizes come back as floating-point numbers and are passed on as int later. The bound is
  // 2^31 itself, and excluded, because the largest int rounds up to it in single precision. A NaN
  // fails the comparison too.
  const auto isInt = [](T size) { return std::real(size) < 0x1p31; };
  if (info != 0 || !isInt(reflectors) || !isInt(work)) return std::nullopt;
  return Reduction{2, static_cast<std::int64_t>(std::real(reflectors)),
                   static_cast<std::int64_t>(std::real(work))};
}

template <class T>
Reduction PlanReduction(const char* jobz, const char* uplo, int n) {
  constexpr int kSmallestForTwoStages = 4000;  // below, a call needn't ask for the threads
  // The constant must not exceed the smallest threshold of SyevPathSelect, which is 4000 as well,
  // or two stages would be missed. If their sizes don't fit, control falls through to one stage.
  if (n >= kSmallestForTwoStages && SyevPathSelect<T>(IsOneOf(jobz, "V"), n, AskThreads()) == 2) {
    if (const auto plan = PlanTwoStageReduction<T>(jobz, uplo, n)) return *plan;
  }
  T unused = 0, work = 0;
  Real<T> unusedReal = 0;
  const int lda = std::max(1, n), query = -1;
  int info = 0;
  fortran::sytrd<T>(uplo, &n, &unused, &lda, &unusedReal, &unusedReal, &unused, &work, &query,
                    &info, 1);
  return {1, 0, static_cast<std::int64_t>(std::real(work))};
}

/// A graded matrix keeps its small eigenvalues if the reduction begins at its large end, and
/// callers choose the triangle for that. One stage begins an upper one at the last column, two
/// stages at the first: so they get its rows and columns in the opposite order.
template <class T>
void ReduceByWayOfBand(char vect, const char* uplo, int n, T* a, int lda,
                       const TridiagonalVectors<T>& t, int length, const Reduction& plan) {
  // If P reverses the order, P A P = Q T Q^H gives A = (P Q) T (P Q)^H. So T has the right
  // eigenvalues as it is, and only the rows of Q have to be put back.
  const bool isUpper = TriangleOf(uplo) == Triangle::Upper;
  if (isUpper) ReverseUpperTriangle(n, a, lda);
  // This fits an int, as PlanTwoStageReduction refuses larger sizes.
  const int reflectors = plan.reflectors;
  int info = 0;
  Sytrd2Stage(&vect, uplo, &n, a, &lda, t.d, t.e, t.tau, t.rest, &reflectors, t.rest + reflectors,
              &length, &info);
  const VectCode code = VectCodeOf(&vect);
  if (isUpper && code != VectCode::kNowhere) {
    // In A the columns are lda apart; in the workspace they lie close together, n apart.
    ReverseRows(code == VectCode::kInA ? View<T>{a, n, n, lda} : View<T>{t.rest, n, n, n});
  }
}

template <class T>
Real<T> ScaleIntoRange(Triangle triangle, int n, T* a, int lda) {
  using R = Real<T>;
  using Limits = std::numeric_limits<R>;
  // In double precision the bounds are 2^-485 and 2^485. A largest entry of 2^-500 is scaled by
  // 2^15, one of 2^500 by 2^-15.
  const R smallest = std::sqrt(Limits::min() / Limits::epsilon());
  const R largest = 1 / smallest;
  const R norm = LargestEntry(triangle, n, a, lda);
  // Zero can't be divided by, and infinity or NaN would give a useless factor. A result of 1 tells
  // ScaleBack that nothing was changed.
  if (norm == 0 || !std::isfinite(norm) || (norm >= smallest && norm <= largest)) return 1;

  const R factor = (norm < smallest ? smallest : largest) / norm;
  ScaleTriangle(triangle, n, a, lda, factor);
  return factor;
}

template <class R>
void ScaleBack(R factor, int n, int info, R* w) {
  if (factor == 1) return;
  // After a failure, the first info - 1 values count as found: with info = 3, w[0] and w[1] are
  // scaled back. The minimum keeps the loop within w where info is larger than n.
  const int found = info == 0 ? n : std::min(info - 1, n);
  for (int i = 0; i < found; ++i) w[i] *= 1 / factor;
}

// ScaleBack isn't in this list, since it depends on the real type alone: real and complex matrices
// would instantiate it twice for the same type.
#define QLAPACK_DEFINE(letter, T)                                                                \
  template int SyevPathSelect<T>(bool, int, int);                                                \
  template std::optional<Reduction> PlanTwoStageReduction<T>(const char*, const char*, int);     \
  template Reduction PlanReduction<T>(const char*, const char*, int);                            \
  template void ReduceByWayOfBand(char, const char*, int, T*, int, const TridiagonalVectors<T>&, \
                                  int, const Reduction&);                                        \
  template Real<T> ScaleIntoRange(Triangle, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
template void ScaleBack(float, int, int, float*);
template void ScaleBack(double, int, int, double*);

}  // namespace qlapack
