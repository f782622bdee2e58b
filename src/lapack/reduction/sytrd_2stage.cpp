// ?SYTRD_2STAGE, ?HETRD_2STAGE: the reduction of a Hermitian matrix to real tridiagonal form by way
// of a band matrix. Most of the work is in matrix products then, where a reduction in one stage
// waits for the memory. For all but large matrices that one is faster all the same.
//
// Both triangles are reduced from the first column on, as the reference does it.

#include "lapack/reduction/sytrd_2stage.h"

#include <algorithm>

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
#include "teams/slices.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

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
  const std::int64_t firstStage = Sy2sbWorkspace(n, band, threads);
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

/// When memory is short: one stage, from the first column on. The reference documents n - band
/// elements for TAU: so the n - 1 scalars go to the workspace, and TAU gets only the first ones.
template <class T>
void Sytrd2stageFallback(const Arguments<T>& x, int band) {
  const int n = *x.n;
  const VectCode vect = VectCodeOf(x.vect);
  const bool isUpper = TriangleOf(x.uplo) == Triangle::Upper;
  const auto transpose = [&] { TransposeInPlaceThreaded(n, x.a, *x.lda, x.work, *x.lwork, 1); };
  if (isUpper) transpose();

  T* const tau = x.work;
  lapack::Sytrd("L", n, x.a, *x.lda, x.d, x.e, tau, x.work + n - 1, *x.lwork - n + 1);
  std::copy_n(tau, std::clamp(n - band, 0, n - 1), x.tau);
  if (vect == VectCode::kNowhere) {
    *x.work = x.work[n - 1];
  } else {
    const View<T> a = {x.a, n, n, *x.lda};
    const View<T> q = vect == VectCode::kInA ? a : View<T>{x.hous2, n, n, n};
    if (vect == VectCode::kApart) CopyMatrix<T>(a, q);
    FormReducedQ(Triangle::Lower, n, q.data, q.ld, tau, x.work, *x.lwork);
  }
  if (isUpper && vect != VectCode::kInA) transpose();
}

template <class T>
void Reduce(const Arguments<T>& x) {
  if (!CheckSytrd2Stage(x)) return;
  const ThreadBudget budget = AskThreadBudget();
  const int n = *x.n;
  const Triangle triangle = TriangleOf(x.uplo);
  const Lengths best = BestLengths<T>(x.WantsVectors(), triangle, n, budget.threads);
  if (x.IsQuery()) return x.Answer(best);
  if (n == 0) return x.Answer({1, triangle == Triangle::Upper ? best.work : 1});

  const AloneIfShort scope(WorkOnSquare<T>(n, x.WantsVectors() ? 7.0 / 3 : 2.0 / 3));
  const VectCode vect = VectCodeOf(x.vect);
  const int band = Sytrd2StageBand<T>(x.WantsVectors(), n, budget.threads);
  const TwoStagePlan plan = PlanTwoStages(x.WantsVectors(), band, n, scope.Limit(budget));
  const bool isDone =
      ReduceInTwoStages(vect, triangle, n, x.a, *x.lda, x.d, x.e, x.tau, x.hous2, plan);
  if (!isDone) InOneRegion(plan.threads, [&] { Sytrd2stageFallback(x, band); });
  if (vect != VectCode::kApart) *x.hous2 = WorkspaceAnswer<T>(n == 1 ? 1 : 4 * std::int64_t{n});
  if (isDone || triangle == Triangle::Upper) *x.work = WorkspaceAnswer<T>(best.work);
}

/// What both stages work with.
template <class T>
struct TwoStageMemory {
  TwoStageMemory(VectCode vect, int n, const TwoStagePlan& plan)
      : wantsQ(vect != VectCode::kNowhere),
        width(std::max(1, std::min(plan.band, n - 1))),
        group(std::min(plan.sweepsOfReflector, width)),
        toBand(plan.threads),
        graph(n, width, plan.stepsOfPart),
        toVectors(plan.threads),
        needsStore(vect == VectCode::kApart),
        store(needsStore ? AllocateBuffer<T>(std::int64_t{n} * n) : nullptr),
        taus(wantsQ ? AllocateBuffer<T>(std::int64_t{n} * StepsOfSweep(n - 1, width)) : nullptr),
        band(AllocateZeroed<T>(BandMatrix<T>::Room(n, width))),
        room(AllocateBuffer<T>(std::max(
            {RoomForBand<T>(n, plan.band, plan.threads), RoomToChase<T>(width, graph, plan.threads),
             wantsQ ? RoomForSweeps<T>(n, width, group, plan.threads) : 0}))) {}

  /// The message that says which memory is missing; NULL when the work can begin.
  const char* Fault() const {
    if (!toBand.IsAllocated() || !graph.IsAllocated() || !toVectors.IsAllocated()) {
      return "SYTRD_2STAGE_ORV_THREAD: memory allocation or initialization of SB2ST DAG failed. "
             "Fallback to SYTRD.";
    }
    if (needsStore && !store) {
      return "SYTRD_2STAGE_ORV_THREAD U: not enough memory, fallback SYTRD";
    }
    if ((wantsQ && !taus) || !band || !room) {
      return "SYTRD_2STAGE_ORV_THREAD: memory allocation of special arrays for 2nd stage failed. "
             "Fallback to SYTRD.";
    }
    return nullptr;
  }

  const bool wantsQ;
  const int width;  ///< of the band: that of a small matrix is all of it
  const int group;  ///< wider ones would apply reflectors with rows in common in the wrong order
  SharedSteps toBand;
  Sb2stDag graph;
  SharedSteps toVectors;
  const bool needsStore;
  const Buffer<T> store;  ///< for the second stage's reflectors, where HOUS2 takes Q
  const Buffer<T> taus;
  const Buffer<T> band;
  const Buffer<T> room;
};

/// Scales a band of extreme numbers, see UnitFor. Returns what 1 stands for.
template <class T>
Real<T> ScaleBand(const BandMatrix<T>& b) {
  const auto forEachNumber = [&](auto work) {
    for (int j = 0; j < b.Order(); ++j) {
      auto* const parts = reinterpret_cast<Real<T>*>(b.At(j, j));
      std::for_each_n(parts, std::min(b.Band() + 1, b.Order() - j) * kParts<T>, work);
    }
  };
  Real<T> largest = 0;
  forEachNumber([&](Real<T> x) { largest = std::max(largest, std::abs(x)); });
  const Real<T> unit = UnitFor(largest);
  if (unit != 1) forEachNumber([&](Real<T>& x) { x /= unit; });
  return unit;
}

}  // namespace

template <class T>
bool ReduceInTwoStages(VectCode vect, Triangle triangle, int n, T* a, int lda, Real<T>* d,
                       Real<T>* e, T* tau, T* hous2, const TwoStagePlan& plan) {
  TwoStageMemory<T> memory(vect, n, plan);
  if (const char* const fault = memory.Fault()) {
    OrvInform(fault);
    return false;
  }
  const int threads = plan.threads;
  const bool wantsQ = memory.wantsQ;
  T* const room = memory.room.get();
  const View<T> stored = {a, n, n, lda};
  const View<T> lower = triangle == Triangle::Lower ? stored : stored.Adjoint();
  const View<T> q = vect == VectCode::kInA ? stored : View<T>{hous2, n, n, n};
  const BandMatrix<T> b(n, memory.width, memory.band.get());
  const SweepReflectors<T> reflectors = {wantsQ, n, memory.width,
                                         memory.needsStore ? memory.store.get() : hous2,
                                         wantsQ ? memory.taus.get() : hous2 + 2 * std::int64_t{n}};
  InOneRegion(threads, [&] {
    // 1. A = Q1 B Q1^H with a band matrix B.
    ReduceToBand(lower, plan.band, {b.At(0, 0), n, n, static_cast<int>(b.Stride())}, tau, threads,
                 memory.toBand, room);
    if (wantsQ) FormFirstFactor(lower, plan.band, tau, q, threads, room);

    // 2. B = Q2 T Q2^H.
    const Real<T> unit = ScaleBand(b);
    ChaseBulges(b, memory.graph, threads, reflectors, room);
    for (int i = 0; i < n; ++i) d[i] = std::real(*b.At(i, i)) * unit;
    for (int i = 0; i < n - 1; ++i) e[i] = std::real(*b.At(i + 1, i)) * unit;

    // 3. Q = Q1 Q2.
    if (wantsQ) {
      MultiplyBySweeps(q, reflectors, memory.width, memory.group, threads, memory.toVectors, room);
    }
  });
  return true;
}

template <class T>
void Sytrd2Stage(const char* vect, const char* uplo, const int* n, T* a, const int* lda, Real<T>* d,
                 Real<T>* e, T* tau, T* hous2, const int* lhous2, T* work, const int* lwork,
                 int* info) {
  Reduce<T>({vect, uplo, n, a, lda, d, e, tau, hous2, lhous2, work, lwork, info});
}

}  // namespace qlapack

#define QLAPACK_DEFINE(name, T)                                                                    \
  template bool qlapack::ReduceInTwoStages(VectCode, Triangle, int, T*, int, Real<T>*, Real<T>*,   \
                                           T*, T*, const TwoStagePlan&);                           \
  template void qlapack::Sytrd2Stage(const char*, const char*, const int*, T*, const int*,         \
                                     qlapack::Real<T>*, qlapack::Real<T>*, T*, T*, const int*, T*, \
                                     const int*, int*);                                            \
  void name(const char* vect, const char* uplo, const int* n, T* a, const int* lda,                \
            qlapack::Real<T>* d, qlapack::Real<T>* e, T* tau, T* hous2, const int* lhous2,         \
            T* work, const int* lwork, int* info) {                                                \
    qlapack::Sytrd2Stage(vect, uplo, n, a, lda, d, e, tau, hous2, lhous2, work, lwork, info);      \
  }
QLAPACK_DEFINE(ssytrd_2stage_, float)
QLAPACK_DEFINE(dsytrd_2stage_, double)
QLAPACK_DEFINE(chetrd_2stage_, std::complex<float>)
QLAPACK_DEFINE(zhetrd_2stage_, std::complex<double>)
#undef QLAPACK_DEFINE
