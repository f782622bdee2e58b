// ?SYEVD and ?HEEVD: the eigenvalues of a symmetric or Hermitian matrix, and its eigenvectors by
// divide and conquer.

#include "lapack/eigen/syevd.h"

#include <algorithm>
#include <limits>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/workspace.h"
#include "lapack/eigen/eigenpairs.h"
#include "lapack/eigen/stedc.h"
#include "lapack/eigen/syev.h"
#include "lapack/eigen/syev_values.h"
#include "lapack/reduction/entries.h"
#include "lapack/reduction/reduced_q.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// The lengths of the work arrays. Real matrices have no RWORK.
struct Workspace {
  // A length of 1 is the answer for arrays that aren't needed, and for all of them if n is 0 or 1.
  std::int64_t work = 1;
  std::int64_t rwork = 1;
  std::int64_t iwork = 1;
};

template <class T>
Workspace LeastWorkspace(bool wantsVectors, std::int64_t n) {
  if (n <= 1) return {};
  // The lengths are 64-bit numbers because 2 n^2 alone reaches 2^31 at n = 32768.
  const std::int64_t reals = 1 + 5 * n + 2 * n * n;
  if constexpr (kIsComplex<T>) {
    // WORK holds tau, the n^2 vectors and n more elements. RWORK holds e, the real vectors of T
    // and the workspace of Stedc. For n = 100 that makes 10200 and 20501.
    return wantsVectors ? Workspace{n * n + 2 * n, reals, 3 + 5 * n} : Workspace{n + 1, n, 1};
  } else {
    // Everything is in WORK here: e, tau, the vectors and the workspace of Stedc, 20601 elements
    // for n = 100.
    return wantsVectors ? Workspace{reals + n, 1, 3 + 5 * n} : Workspace{2 * n + 1, 1, 1};
  }
}

/// What makes the reduction and the solution fastest, also when no vectors are wanted.
template <class T>
Workspace BestWorkspace(const Workspace& least, const Reduction& plan, std::int64_t n) {
  const StedcSizes forStedc = SizesForStedc("I", n);
  // The reduction is finished before the vectors of T are written, so its workspace and their n^2
  // elements share one place, and the larger of the two counts.
  const std::int64_t besides =
      TridiagonalVectors<T>::kVectorsInWork * n + plan.reflectors + std::max(n * n, plan.work);
  // Up to kLargestLeaf the QL iteration works on A itself, so RWORK needs no block of n^2 for real
  // vectors.
  Workspace best = {besides + 1, forStedc.work + (n > kLargestLeaf ? n * n : 0), forStedc.iwork};
  // Without RWORK, Stedc gets its workspace behind the vectors in WORK.
  if constexpr (!kIsComplex<T>) best.work = besides + forStedc.work;
  return {std::max(least.work, best.work), std::max(least.rwork, best.rwork),
          std::max(least.iwork, best.iwork)};
}

template <class T>
void Answer(const SyevdArguments<T>& x, const Workspace& lengths) {
  *x.work = WorkspaceAnswer<T>(lengths.work);
  // The pointer is null for real matrices and must not be written through.
  if constexpr (kIsComplex<T>) *x.rwork = WorkspaceAnswer<Real<T>>(lengths.rwork);
  *x.iwork = static_cast<int>(lengths.iwork);
}

// The lengths are compared last, since the least workspace can be computed only from a valid n and
// jobz.
template <class T>
bool CheckSyevd(const SyevdArguments<T>& x) {
  const auto badValue = [&](bool isQuery) {
    if (!IsOneOf(x.jobz, "VN")) return 1;
    if (!IsOneOf(x.uplo, "UL")) return 2;
    if (*x.n < 0) return 3;
    if (*x.lda < std::max(1, *x.n)) return 5;
    if (isQuery) return 0;
    const Workspace least = LeastWorkspace<T>(IsOneOf(x.jobz, "V"), *x.n);
    if (*x.lwork < least.work) return 8;
    // LRWORK is null for real matrices: the test for complex ones has to stand before it is read.
    if (kIsComplex<T> && *x.lrwork < least.rwork) return 10;
    // LIWORK is argument 12, or 10 where RWORK and LRWORK are missing from the list.
    return *x.liwork < least.iwork ? kIsComplex<T> ? 12 : 10 : 0;
  };
  using Arguments = std::initializer_list<NumberedArgument>;
  const Arguments data = {{4, x.a}, {6, x.w}};
  if constexpr (kIsComplex<T>) {
    const Arguments others = {{1, x.jobz},   {2, x.uplo},   {3, x.n},     {5, x.lda},
                              {7, x.work},   {8, x.lwork},  {9, x.rwork}, {10, x.lrwork},
                              {11, x.iwork}, {12, x.liwork}};
    return CheckWithWorkspace<T>("HEEVD", x.IsQuery(), others, data, x.info, badValue);
  } else {
    const Arguments others = {{1, x.jobz}, {2, x.uplo},  {3, x.n},     {5, x.lda},
                              {7, x.work}, {8, x.lwork}, {9, x.iwork}, {10, x.liwork}};
    return CheckWithWorkspace<T>("SYEVD", x.IsQuery(), others, data, x.info, badValue);
  }
}

// A longer array is described as one of 2^31 - 1 elements. That understates the room, so the
// routine called still stays within it.
int AsInt(std::int64_t length) {
  return static_cast<int>(std::min<std::int64_t>(length, std::numeric_limits<int>::max()));
}

/// The eigenvectors S of T, in z. Those of a complex matrix are found in RWORK first.
template <class T>
int SolveWithVectors(const SyevdArguments<T>& x, const TridiagonalVectors<T>& t, T* z,
                     std::int64_t restOfWork) {
  using R = Real<T>;
  // In 64 bits, n * n can't overflow; in int it would from n = 46341 on.
  const std::int64_t n = *x.n;
  int info = 0;
  // The n^2 vectors come first and the workspace of Stedc right behind them. `room` counts what is
  // behind them, not the whole.
  const auto solve = [&](R* vectors, std::int64_t room) {
    const int lwork = AsInt(room);
    Stedc("I", x.n, t.d, t.e, vectors, x.n, vectors + n * n, &lwork, x.iwork, x.liwork, &info);
  };
  if constexpr (kIsComplex<T>) {
    R* const vectors = t.e + n;
    // RWORK begins with the n elements of e. With the least length, n = 100 leaves 20501 - 100 -
    // 10000 = 10401 elements for Stedc.
    solve(vectors, *x.lrwork - n - n * n);
    // T is real even if A is complex, so its vectors are real and become complex by this copy. The
    // threads take separate ranges of the n^2 elements. Afterwards that part of RWORK is free
    // again, which the transformation back relies on.
    OnWorkers(ThreadsToMove(n, AskThreads()), [&](int member, int members) {
      const Range mine = Share(n * n, members, member);
      std::copy(vectors + mine.begin, vectors + mine.end, z + mine.begin);
    });
  } else {
    solve(z, restOfWork);
  }
  return info;
}

}  // namespace

// `work` and `lwork` are passed apart from x because they may belong to a buffer of our own. RWORK
// and IWORK are taken from x in either case.
template <class T>
void SolveByDivideAndConquer(const SyevdArguments<T>& x, const Reduction& plan, T* work,
                             std::int64_t lwork) {
  const std::int64_t n = *x.n;
  const bool wantsVectors = IsOneOf(x.jobz, "V");
  // SolveByIteration scales, reduces and scales back by itself, so this must return before the
  // matrix is scaled here.
  if (n <= kLargestLeaf) {  // there is nothing to divide
    *x.info =
        SolveByIteration(x.jobz, x.uplo, n, x.a, *x.lda, x.w, work, AsInt(lwork), x.rwork, plan);
    return;
  }

  // 1. Scale.
  const Real<T> factor = ScaleIntoRange(TriangleOf(x.uplo), n, x.a, *x.lda);

  // 2. Reduce: A = Q T Q^H.
  const TridiagonalVectors<T> t(n, x.w, work, x.rwork);
  // Behind e and tau, WORK is laid out as Q, then the vectors z of T, then the rest. One stage has
  // no reflectors in its plan, so z begins where Q would.
  T* const q = t.rest;  // of a reduction in two stages; one stage leaves reflectors in A
  T* const z = q + plan.reflectors;
  const std::int64_t rest = work + lwork - z;
  if (plan.stages == 2) {
    // 'U' puts Q into the workspace rather than into A, which can then receive the product Q S
    // directly.
    ReduceByWayOfBand(wantsVectors ? 'U' : 'N', x.uplo, n, x.a, *x.lda, t, AsInt(rest), plan);
  } else {
    // The room of z serves as workspace here. That works because z isn't filled before the next
    // step.
    lapack::Sytrd(x.uplo, n, x.a, *x.lda, t.d, t.e, t.tau, z, AsInt(rest));
  }

  // 3. Solve: T = S W S^T.
  *x.info = wantsVectors ? SolveWithVectors(x, t, z, rest - n * n) : FindEigenvalues(n, t.d, t.e);

  // 4. Transform back: the vectors of A are Q S.
  const int order = n;
  if (wantsVectors && plan.stages == 2) {
    MultiplyOnAllThreads<T>(1, {q, order, order, order}, {z, order, order, order}, 0,
                            {x.a, order, order, *x.lda});
  } else if (wantsVectors) {
    // The least WORK of a complex matrix has no room left, but RWORK has.
    T* const room = kIsComplex<T> ? reinterpret_cast<T*>(t.e + n) : z + n * n;
    // One complex element takes the room of two reals, hence the half. With the least RWORK and n
    // = 100 these are (20501 - 100) / 2 = 10200 elements. The real vectors that lay there have
    // been copied to z by now.
    const std::int64_t length = kIsComplex<T> ? (*x.lrwork - n) / 2 : rest - n * n;
    // Q is still a set of reflectors in A and is applied to z in place. Only then may A be
    // overwritten by the copy.
    MultiplyByReducedQ<T>(TriangleOf(x.uplo), n, x.a, *x.lda, t.tau, z, n, room, AsInt(length));
    CopyMatrix<T>({z, order, order, order}, {x.a, order, order, *x.lda});
  }

  // 5. Scale back.
  ScaleBack(factor, n, *x.info, x.w);
}

namespace {

template <class T>
void Syevd(const SyevdArguments<T>& x) {
  if (!CheckSyevd(x)) return;
  const std::int64_t n = *x.n;
  const bool wantsVectors = IsOneOf(x.jobz, "V");
  const Workspace least = LeastWorkspace<T>(wantsVectors, n);
  // These orders are answered before a reduction is planned. For n = 0 neither A nor W is touched,
  // but the lengths are still reported.
  if (n <= 1) {
    if (!x.IsQuery() && n == 1) {
      *x.w = std::real(*x.a);
      if (wantsVectors) *x.a = 1;
    }
    return Answer(x, least);
  }
  const Reduction plan = PlanReduction<T>(x.jobz, x.uplo, n);
  const Workspace best = BestWorkspace<T>(least, plan, n);
  // If the best length doesn't fit an int, the least one is reported instead.
  const auto ifInt = [](std::int64_t length, std::int64_t orElse) {  // callers can't say more
    return length <= std::numeric_limits<int>::max() ? length : orElse;
  };
  Workspace answer = {ifInt(best.work, least.work), ifInt(best.rwork, least.rwork), best.iwork};
  if (x.IsQuery()) return Answer(x, answer);

  // The least workspace makes small problems no slower.
  constexpr int kSmallestForOwnWorkspace = 300;
  // A buffer of our own replaces WORK alone, and only if the caller's is shorter than the best and
  // n is at least 300. If it can't be allocated, the pointer is null and the caller's array is
  // used after all.
  const bool needsOwn = *x.lwork < best.work && n >= kSmallestForOwnWorkspace;
  const Buffer<T> own = needsOwn ? AllocateBuffer<T>(best.work) : nullptr;
  const AloneIfShort scope(WorkOfEigenproblem<T>(n, wantsVectors ? 5.0 / 3 : 0));
  const int smallestForSeveral = wantsVectors ? 200 : kLargestAlone<T> + 1;
  InOneRegion(MostThreadsForEigenproblem(wantsVectors, n, smallestForSeveral), [&] {
    if (own) {
      SolveByDivideAndConquer(x, plan, own.get(), best.work);
    } else {
      // Two stages need room for Q besides the vectors, which the least workspace doesn't have. So
      // a shorter array gets one stage, whatever the plan says.
      const bool isEnough = *x.lwork >= best.work;
      SolveByDivideAndConquer(x, isEnough ? plan : Reduction{.stages = 1}, x.work, *x.lwork);
    }
  });
  // A query reports the best length of IWORK, a solution the least.
  answer.iwork = least.iwork;
  Answer(x, answer);
}

}  // namespace

#define QLAPACK_DEFINE(letter, T)                                                       \
  template void SolveByDivideAndConquer(const SyevdArguments<T>&, const Reduction&, T*, \
                                        std::int64_t);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack

// The braces fill SyevdArguments in the order of its members. The two null pointers stand for
// RWORK and LRWORK, which real routines don't have.
#define QLAPACK_DEFINE(name, T)                                                                    \
  void name(const char* jobz, const char* uplo, const int* n, T* a, const int* lda, T* w, T* work, \
            const int* lwork, int* iwork, const int* liwork, int* info) {                          \
    qlapack::Syevd<T>(                                                                             \
        {jobz, uplo, n, a, lda, w, work, lwork, nullptr, nullptr, iwork, liwork, info});           \
  }
QLAPACK_DEFINE(ssyevd_, float)
QLAPACK_DEFINE(dsyevd_, double)
#undef QLAPACK_DEFINE

#define QLAPACK_DEFINE(name, R)                                                                   \
  void name(const char* jobz, const char* uplo, const int* n, std::complex<R>* a, const int* lda, \
            R* w, std::complex<R>* work, const int* lwork, R* rwork, const int* lrwork,           \
            int* iwork, const int* liwork, int* info) {                                           \
    qlapack::Syevd<std::complex<R>>(                                                              \
        {jobz, uplo, n, a, lda, w, work, lwork, rwork, lrwork, iwork, liwork, info});             \
  }
QLAPACK_DEFINE(cheevd_, float)
QLAPACK_DEFINE(zheevd_, double)
#undef QLAPACK_DEFINE
