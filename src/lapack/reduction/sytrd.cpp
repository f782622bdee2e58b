// ?SYTRD, ?HETRD: the reduction Q^H A Q = T of a Hermitian matrix to real tridiagonal form.
//
// What fits into the caches of one processor is reduced by the calling thread, see sytrd_alone.cpp.
// A larger matrix is reduced by a team, see sytrd_team.cpp, which leaves the last part to that
// thread.

#include "lapack/reduction/sytrd.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/reduction/sytrd_alone.h"
#include "lapack/reduction/sytrd_team.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "lapack/reduction/sytrd_workspace.h"
#include "lapack/short_call.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// Reduces the whole matrix on the calling thread. Returns false when memory is short.
template <class T>
bool ReduceByCaller(const TridiagonalForm<T>& result) {
  const int n = result.stored.n;
  const std::int64_t roomForMatrix = PackedTriangle<T>::RoomFor(n);
  return WithRoom<T>(roomForMatrix + RoomToReduceAlone<T>(n), [&](T* room) {
    if (room == nullptr) return false;
    const PackedTriangle<T> a(n, kAlone, room);
    const Real<T> unit = UnitFor(a.Pack(result.stored));
    if (unit != 1) a.Scale(n, 1 / unit);
    ReduceAlone(a, n, unit, result, room + roomForMatrix);
    return true;
  });
}

template <class T>
bool CheckSytrd(const char* uplo, const int* n, const T* a, const int* lda, const Real<T>* d,
                const Real<T>* e, const T* tau, const T* work, const int* lwork, int* info) {
  return CheckWithWorkspace<T>(
      kIsComplex<T> ? "HETRD" : "SYTRD", lwork,
      {{9, lwork}, {8, work}, {1, uplo}, {2, n}, {4, lda}}, {{3, a}, {5, d}, {6, e}, {7, tau}},
      info, [&](bool isQuery) {
        if (!IsOneOf(uplo, "UL")) return 1;
        return *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : *lwork < 1 && !isQuery ? 9 : 0;
      });
}

template <class T>
void Sytrd(const char* uplo, const int* n, T* a, const int* lda, Real<T>* d, Real<T>* e, T* tau,
           T* work, const int* lwork, int* info) {
  if (!CheckSytrd(uplo, n, a, lda, d, e, tau, work, lwork, info)) return;
  constexpr int kTiny = 20;  // nothing depends on the threads there, and asking takes time
  const ThreadBudget budget = *n <= kTiny ? ThreadBudget{1, ThreadPolicyTuned} : AskThreadBudget();
  const AloneIfShort scope(WorkOnSquare<T>(*n, 2.0 / 3));
  if (*lwork == -1 || ReduceToTridiagonal(TriangleOf(uplo), *n, a, *lda, d, e, tau,
                                          PlanSytrd<T>(*n, scope.Limit(budget)))) {
    *work = WorkspaceAnswer<T>(SytrdWorkspace<T>(*n, budget.threads));
  } else {
    fortran::sytrd_netlib<T>(uplo, n, a, lda, d, e, tau, work, lwork, info, 1);
  }
}

}  // namespace

template <class T>
bool ReduceToTridiagonal(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                         const SytrdPlan& plan) {
  const TridiagonalForm<T> result = {{triangle, n, a, lda}, d, e, tau};
  return n <= plan.orderAlone ? ReduceByCaller(result) : ReduceByTeam(result, plan);
}

}  // namespace qlapack

#define QLAPACK_DEFINE(name, T)                                                                  \
  template bool qlapack::ReduceToTridiagonal(qlapack::Triangle, int, T*, int, qlapack::Real<T>*, \
                                             qlapack::Real<T>*, T*, const qlapack::SytrdPlan&);  \
  void name(const char* uplo, const int* n, T* a, const int* lda, qlapack::Real<T>* d,           \
            qlapack::Real<T>* e, T* tau, T* work, const int* lwork, int* info) {                 \
    qlapack::Sytrd(uplo, n, a, lda, d, e, tau, work, lwork, info);                               \
  }
QLAPACK_DEFINE(ssytrd_, float)
QLAPACK_DEFINE(dsytrd_, double)
QLAPACK_DEFINE(chetrd_, std::complex<float>)
QLAPACK_DEFINE(zhetrd_, std::complex<double>)
#undef QLAPACK_DEFINE
