// ?SYTRD_2STAGE, ?HETRD_2STAGE: the reduction of a Hermitian matrix to real tridiagonal form by way
// of a band matrix. Most of the work is in matrix products then, where a reduction in one stage
// waits for the memory. For all but large matrices that one is faster, and takes its place.

#include "lapack/reduction/sytrd_2stage.h"

#include <algorithm>
#include <limits>

#include "frame/arguments.h"
#include "frame/lapack.h"
#include "frame/workspace.h"
#include "lapack/reduction/entries.h"
#include "lapack/reduction/reduced_q.h"
#include "lapack/reduction/sb2st.h"
#include "lapack/reduction/sb2st_vectors.h"
#include "lapack/reduction/sy2sb.h"
#include "lapack/reduction/sytrd_2stage_tuning.h"
#include "lapack/reduction/tridiagonal_form.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// The orthogonal factor of the first stage, from its reflectors. The first `band` rows and columns
/// are those of the identity.
template <class T>
void FormFirstFactor(int n, int band, T* q, const T* tau, T* room, std::int64_t length,
                     int threads) {
  const auto set = [&](int rows, int columns, T* block, T diagonal) {
    LasetWithThreads("F", rows, columns, block, n, threads, ThreadPolicyAll, T(0), diagonal);
  };
  if (n <= band) return set(n, n, q, 1);
  set(n, band, q, 1);
  set(band, n - band, q + std::int64_t{n} * band, 0);
  lapack::Orgqr(n - band, n - band, n - band, q + band * (n + std::int64_t{1}), n, tau, room,
                static_cast<int>(std::min<std::int64_t>(length, std::numeric_limits<int>::max())));
}

/// The lengths of the work arrays that callers are asked for.
struct Lengths {
  std::int64_t hous2;
  std::int64_t work;
};

/// Callers may know the lengths from the reference routine. All work is done elsewhere, so less
/// than it asks for is enough.
Lengths LeastLengths(bool wantsVectors, std::int64_t n) {
  return {std::max({std::int64_t{1}, 4 * n, wantsVectors ? n * n : 0}),
          std::max<std::int64_t>(1, n)};
}

/// Room for the band and for each of the stages; for an upper triangle, at least for a
/// transposition.
template <class T>
Lengths BestLengths(bool wantsVectors, Triangle triangle, std::int64_t n, int threads) {
  const std::int64_t band = Sytrd2StageBand<T>(wantsVectors, n, threads);
  const std::int64_t smallest = (2 * band + 1) * n + threads * band + (n + band) * 2 * band;
  const std::int64_t firstStage =
      2 * band * band + n * band + std::max(band * band * threads, n * band);
  const std::int64_t secondStage = (2 * band + 1) * n + band * threads;
  return {LeastLengths(wantsVectors, n).hous2,
          std::max({std::int64_t{1}, smallest, (band + 1) * n + firstStage + secondStage,
                    triangle == Triangle::Upper ? n * threads : 0})};
}

/// The caller's arguments.
template <class T>
struct Arguments {
  const char* vect;
  const char* uplo;
  const int* n;
  T* a;
  const int* lda;
  Real<T>* d;
  Real<T>* e;
  T* tau;
  T* hous2;
  const int* lhous2;
  T* work;
  const int* lwork;
  int* info;

  bool IsQuery() const { return IsQueryLength(lhous2) || IsQueryLength(lwork); }
  bool WantsVectors() const { return !IsOneOf(vect, "N"); }
  bool WantsQInA() const { return IsOneOf(vect, "V"); }  ///< else in HOUS2

  void Answer(const Lengths& lengths) const {
    *hous2 = WorkspaceAnswer<T>(lengths.hous2);
    *work = WorkspaceAnswer<T>(lengths.work);
  }
};

template <class T>
bool CheckSytrd2Stage(const Arguments<T>& x) {
  const auto badValue = [&](bool isQuery) {
    if (!IsOneOf(x.vect, "NVU")) return 1;
    if (!IsOneOf(x.uplo, "UL")) return 2;
    if (*x.n < 0) return 3;
    if (*x.lda < std::max(1, *x.n)) return 5;
    if (isQuery) return 0;
    const Lengths least = LeastLengths(x.WantsVectors(), *x.n);
    return *x.lhous2 < least.hous2 ? 10 : *x.lwork < least.work ? 12 : 0;
  };
  const std::initializer_list<NumberedArgument> others = {
      {1, x.vect},  {2, x.uplo},    {3, x.n},     {5, x.lda},
      {9, x.hous2}, {10, x.lhous2}, {11, x.work}, {12, x.lwork}};
  return CheckWithWorkspace<T>(kIsComplex<T> ? "HETRD_2STAGE" : "SYTRD_2STAGE", x.IsQuery(), others,
                               {{4, x.a}, {6, x.d}, {7, x.e}, {8, x.tau}}, x.info, badValue);
}

/// The same result in one stage: faster for all but large matrices, and with less memory. TAU may
/// be too short for its reflectors, so they go to other room.
template <class T>
void ReduceInOneStage(const Arguments<T>& x) {
  const int n = *x.n;
  T* const tau = x.work;
  lapack::Sytrd(x.uplo, n, x.a, *x.lda, x.d, x.e, tau, x.work + n - 1, *x.lwork - n + 1);
  if (!x.WantsVectors()) return;
  const View<T> a = {x.a, n, n, *x.lda}, q = x.WantsQInA() ? a : View<T>{x.hous2, n, n, n};
  if (!x.WantsQInA()) CopyMatrix<T>(a, q);
  FormReducedQ(TriangleOf(x.uplo), n, q.data, q.ld, tau, x.work, *x.lwork);
}

/// Returns false, with nothing done, when memory is short.
template <class T>
bool ReduceLarge(const Arguments<T>& x, int threads) {
  const int n = *x.n;
  const int band = Sytrd2StageBand<T>(x.WantsVectors(), n, threads);
  T* const q = x.WantsVectors() ? x.hous2 : nullptr;
  if (!ReduceInTwoStages(TriangleOf(x.uplo), n, x.a, *x.lda, x.d, x.e, x.tau, q, x.WantsQInA(),
                         PlanTwoStages(band, n, threads))) {
    return false;
  }
  if (x.WantsQInA()) CopyMatrix<T>({q, n, n, n}, {x.a, n, n, *x.lda});
  return true;
}

template <class T>
void Sytrd2Stage(const Arguments<T>& x) {
  if (!CheckSytrd2Stage(x)) return;
  const int threads = OrvGetMaxThreads();
  const int n = *x.n;
  const Triangle triangle = TriangleOf(x.uplo);
  const Lengths best = BestLengths<T>(x.WantsVectors(), triangle, n, threads);
  if (x.IsQuery()) return x.Answer(best);
  if (n == 0) return x.Answer({1, triangle == Triangle::Upper ? best.work : 1});

  const AloneIfShort scope(WorkOnSquare<T>(n, x.WantsVectors() ? 7.0 / 3 : 2.0 / 3));
  constexpr int kLargestInOneRegion = 300;  // whatever is wanted
  const bool isLarge = n > LargestInOneStage<T>(x.WantsVectors(), threads);
  InOneRegion(isLarge || (x.WantsVectors() && n > kLargestInOneRegion), [&] {
    if (!isLarge || !ReduceLarge(x, scope.Limit(threads))) ReduceInOneStage(x);
  });
  if (x.WantsQInA() || !x.WantsVectors()) *x.hous2 = WorkspaceAnswer<T>(4 * std::int64_t{n});
  *x.work = WorkspaceAnswer<T>(best.work);
}

/// What both stages work with.
template <class T>
struct TwoStageMemory {
  TwoStageMemory(int n, const TwoStagePlan& plan, bool wantsQ, bool mayUseA)
      : toBand(plan.threads),
        graph(n, plan.band, plan.stepsOfPart),
        toVectors(plan.threads),
        needsStore(wantsQ && !mayUseA),
        store(needsStore ? AllocateBuffer<T>(std::int64_t{n} * n) : nullptr),
        band(AllocateZeroed<T>(BandMatrix<T>::Room(n, plan.band))),
        length(std::max(
            {RoomForBand<T>(n, plan.band, plan.threads),
             RoomToChase<T>(plan.band, graph, plan.threads),
             wantsQ ? RoomForSweeps<T>(n, plan.band, plan.sweepsOfReflector, plan.threads) : 0})),
        room(AllocateBuffer<T>(length)) {}

  /// The message that says which memory is missing; NULL when the work can begin.
  const char* Fault() const {
    if (!toBand.IsAllocated() || !graph.IsAllocated() || !toVectors.IsAllocated()) {
      return "SYTRD_2STAGE_ORV_THREAD: memory allocation or initialization of SB2ST DAG failed. "
             "Fallback to SYTRD.";
    }
    if (needsStore && !store) {
      return "SYTRD_2STAGE_ORV_THREAD U: not enough memory, fallback SYTRD";
    }
    if (!band || !room) {
      return "SYTRD_2STAGE_ORV_THREAD: memory allocation of special arrays for 2nd stage failed. "
             "Fallback to SYTRD.";
    }
    return nullptr;
  }

  SharedSteps toBand;
  Sb2stDag graph;
  SharedSteps toVectors;
  const bool needsStore;
  const Buffer<T> store;  ///< for the second stage's reflectors, unless they may lie in A
  const Buffer<T> band;
  const std::int64_t length;
  const Buffer<T> room;
};

}  // namespace

template <class T>
bool ReduceInTwoStages(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                       T* q, bool mayUseA, const TwoStagePlan& wanted) {
  // Wider groups would apply reflectors with rows in common in the wrong order.
  TwoStagePlan plan = wanted;
  plan.sweepsOfReflector = std::min(plan.sweepsOfReflector, plan.band);
  const int threads = plan.threads, band = plan.band;
  TwoStageMemory<T> memory(n, plan, q != nullptr, mayUseA);
  if (const char* const fault = memory.Fault()) {
    OrvInform(fault);
    return false;
  }
  T* const room = memory.room.get();
  InOneRegion(threads > 1, [&] {
    const Real<T> unit = UnitFor(LargestEntry(triangle, n, a, lda));
    if (unit != 1) ScaleTriangle(triangle, n, a, lda, 1 / unit);

    // 1. A = Q1 B Q1^H with a band matrix B.
    const View<T> stored = {a, n, n, lda};
    const BandMatrix<T> b(n, band, memory.band.get());
    ReduceToBand(triangle == Triangle::Lower ? stored : stored.Adjoint(), b, tau, q, threads,
                 memory.toBand, room);
    if (q != nullptr) FormFirstFactor(n, band, q, tau, room, memory.length, threads);

    // 2. B = Q2 T Q2^H.
    const SweepReflectors<T> reflectors = q == nullptr ? SweepReflectors<T>{}
                                          : mayUseA    ? SweepReflectors<T>{a, lda}
                                                       : SweepReflectors<T>{memory.store.get(), n};
    ChaseBulges(b, memory.graph, threads, reflectors, room);
    for (int i = 0; i < n; ++i) d[i] = std::real(*b.At(i, i)) * unit;
    for (int i = 0; i < n - 1; ++i) e[i] = std::real(*b.At(i + 1, i)) * unit;

    // 3. Q = Q1 Q2.
    if (q != nullptr) {
      MultiplyBySweeps<T>({q, n, n, n}, reflectors, band, plan.sweepsOfReflector, threads,
                          memory.toVectors, room);
    }
  });
  return true;
}

}  // namespace qlapack

#define QLAPACK_DEFINE(name, T)                                                                    \
  template bool qlapack::ReduceInTwoStages(Triangle, int, T*, int, Real<T>*, Real<T>*, T*, T*,     \
                                           bool, const TwoStagePlan&);                             \
  void name(const char* vect, const char* uplo, const int* n, T* a, const int* lda,                \
            qlapack::Real<T>* d, qlapack::Real<T>* e, T* tau, T* hous2, const int* lhous2,         \
            T* work, const int* lwork, int* info) {                                                \
    qlapack::Sytrd2Stage<T>({vect, uplo, n, a, lda, d, e, tau, hous2, lhous2, work, lwork, info}); \
  }
QLAPACK_DEFINE(ssytrd_2stage_, float)
QLAPACK_DEFINE(dsytrd_2stage_, double)
QLAPACK_DEFINE(chetrd_2stage_, std::complex<float>)
QLAPACK_DEFINE(zhetrd_2stage_, std::complex<double>)
#undef QLAPACK_DEFINE
