// ?STEQR: eigenvalues and eigenvectors of a symmetric tridiagonal matrix T by the QL iteration.
//
//     until T is diagonal:
//       T := G^T T G,  with the rotations G of one sweep
//       Z := Z G
//     sort the eigenvalues, and the columns of Z with them
//
// T needs a moment for each sweep, Z all the time. So one thread goes on with T and records the
// rotations, while the others apply them to Z, to a few rows at a time and many sweeps at once.

#include "lapack/eigen/steqr.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/lapack.h"
#include "frame/options.h"
#include "lapack/eigen/eigenpairs.h"
#include "lapack/eigen/steqr_graph.h"
#include "lapack/eigen/steqr_iteration.h"
#include "lapack/eigen/steqr_rotations.h"
#include "lapack/reduction/entries.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// One thread iterates, and each stripe of Z may have one as well.
int ThreadsFor(int n, int stripes) {
  constexpr int kLeastOrder = 100;  // a smaller problem is solved before other threads have begun
  if (n < kLeastOrder && OrvGetThreadUsingPolicy() != ThreadPolicyAll) return 1;
  const ThreadBudget budget = AskThreadBudget();
  return TunedThreadRule(budget, n < kLeastOrder ? 1 : std::min(budget.threads, stripes + 1));
}

/// Applies a batch to the rows of one stripe of Z.
template <class R>
void RotateStripe(const RotationBatch<R>& batch, int stripe, const RealColumns<R>& z, R* copy) {
  const std::int64_t row = std::int64_t{stripe} * StripeCopy<R>::kRows;
  StripeCopy<R>(copy).Rotate(batch, z(row, 0), z.ld,
                             std::min<std::int64_t>(StripeCopy<R>::kRows, z.rows - row));
}

constexpr const char* kNoRotationArrays =
    "STEQR_ORV_THREAD: memory allocation failed for rotations accumulation work arrays, steqr "
    "netlib will be used";
constexpr const char* kNoWorkArrays =
    "STEQR_ORV_THREAD: memory allocation failed for work arrays, steqr netlib will be used";

/// Makes d the eigenvalues, and multiplies the eigenvectors into Z. Returns null, or the message
/// that memory is short: then nothing is done.
template <class R>
const char* IterateAlone(int n, R* d, R* e, const RealColumns<R>& z, int stripes) {
  constexpr int kFewRotations = 2048;
  const std::int64_t size = std::max<std::int64_t>(kFewRotations, RotationRing<R>::BatchSize(n));
  return WithRoom<Rotation<R>>(size + kLanes<R>, [&](Rotation<R>* room) {
    return WithRoom<R>(StripeCopy<R>::Room(n), [&](R* copy) -> const char* {
      if (room == nullptr) return kNoRotationArrays;
      if (copy == nullptr) return kNoWorkArrays;
      QlIteration<R> iteration(n, d, e);
      RotationBatch<R> batch;
      for (bool isLeft = true; isLeft;) {
        batch.Clear(room, size);
        isLeft = iteration.Record(batch);
        for (int stripe = 0; stripe < stripes; ++stripe) RotateStripe(batch, stripe, z, copy);
      }
      return nullptr;
    });
  });
}

/// The same by several threads.
template <class R>
const char* IterateTogether(int n, R* d, R* e, const RealColumns<R>& z, int stripes, int threads) {
  SteqrTaskDag graph(stripes, RotationRing<R>::kWindow);
  RotationRing<R> ring(n);
  const Buffer<R> copies = AllocateBuffer<R>(threads * StripeCopy<R>::Room(n));
  if (!ring.IsAllocated()) return kNoRotationArrays;
  if (!graph.IsAllocated() || !copies) return kNoWorkArrays;
  QlIteration<R> iteration(n, d, e);
  OnWorkers(threads, [&](int member, int) {
    R* const copy = copies.get() + member * StripeCopy<R>::Room(n);
    WorkOn(graph, [&](const SteqrTask& task) {
      if (task.stripe != SteqrTask::kIteration) {
        RotateStripe(ring[task.batch], task.stripe, z, copy);
      } else if (!iteration.Record(ring.Begin(task.batch))) {
        graph.EndWith(task);
      }
    });
  });
  return nullptr;
}

/// INFO: the off-diagonal elements that didn't become zero.
template <class R>
int NonZeros(int n, const R* e) {
  return n - 1 - std::count(e, e + n - 1, R(0));
}

/// `order` has room for 3 n numbers, or is null when memory is short.
template <class T>
int SteqrWithVectors(const char* compz, int n, Real<T>* d, Real<T>* e, T* z, int ldz, Real<T>* work,
                     int* order) {
  using R = Real<T>;
  constexpr int kParts = kIsComplex<T> ? 2 : 1;
  const RealColumns<R> columns = {reinterpret_cast<R*>(z), std::int64_t{n} * kParts,
                                  std::int64_t{ldz} * kParts};
  const int stripes = (columns.rows + StripeCopy<R>::kRows - 1) / StripeCopy<R>::kRows;
  const int threads = ThreadsFor(n, stripes);

  if (IsOneOf(compz, "I")) {
    LasetWithThreads("F", n, n, z, ldz, ThreadsToMove(n, threads), ThreadPolicyTuned, T(0), T(1));
  }
  const char* const fault = order == nullptr ? kNoWorkArrays
                            : threads > 1    ? IterateTogether(n, d, e, columns, stripes, threads)
                                             : IterateAlone(n, d, e, columns, stripes);
  int info = 0;
  if (fault != nullptr) {
    OrvInform(fault);
    fortran::steqr<T>(compz, &n, d, e, z, &ldz, work, &info, 1);
    return info;
  }
  info = NonZeros(n, e);
  if (info == 0) SortEigenpairs(n, d, columns, order, threads);
  return info;
}

template <Beside beside, class R>
int FindValuesOnly(int n, R* d, R* e) {
  QlIteration<R, beside>(n, d, e).Run();
  const int info = NonZeros(n, e);
  if (info == 0) SortValues(n, d);
  return info;
}

}  // namespace

template <class R>
int Sterf(int n, R* d, R* e) {
  // Two values are those that come with vectors, to the last bit.
  return n == 2 ? FindValuesOnly<Beside::Elements>(n, d, e)
                : FindValuesOnly<Beside::Squares>(n, d, e);
}

template <class T>
void Steqr(const char* compz, const int* n, Real<T>* d, Real<T>* e, T* z, const int* ldz,
           Real<T>* work, int* info) {
  const bool isValid = CheckArguments<T>("STEQR", info, {compz, n, d, e, z, ldz, work}, [&] {
    const int smallestLdz = IsOneOf(compz, "N") ? 1 : std::max(1, *n);
    return !IsOneOf(compz, "NVI") ? 1 : *n < 0 ? 2 : *ldz < smallestLdz ? 6 : 0;
  });
  if (!isValid || *n == 0) return;
  if (IsOneOf(compz, "N")) {
    *info = FindValuesOnly<Beside::Elements>(*n, d, e);
  } else {
    *info = WithRoom<int>(3 * std::int64_t{*n}, [&](int* order) {
      return SteqrWithVectors(compz, *n, d, e, z, *ldz, work, order);
    });
  }
}

#define QLAPACK_DEFINE(letter, T) \
  template void Steqr(const char*, const int*, Real<T>*, Real<T>*, T*, const int*, Real<T>*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
template int Sterf(int, float*, float*);
template int Sterf(int, double*, double*);

}  // namespace qlapack
