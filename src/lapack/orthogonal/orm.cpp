// ?ORMQR, ?ORMQL, ?ORMLQ, ?ORMRQ (complex: ?UNMxx): C := op(Q) C or C op(Q), with the Q that a
// factorization left as reflectors.
//
// All of them come down to C := H C or H^H C with H = H(0) H(1) ..., the panels' reflectors: from
// the right, C is seen as its adjoint; and a row factorization has Q = H^H. H is applied from its
// last panel on, H^H from the first one. Blocks of columns of C go their ways alone.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/orthogonal/org_graph.h"
#include "lapack/orthogonal/org_tuning.h"
#include "lapack/orthogonal/orm_tuning.h"
#include "lapack/orthogonal/panels.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// C := op(H) C for the reflectors stored as columns. Returns false, with nothing done, when memory
/// is short.
template <class T>
bool ApplyThreaded(Op op, const Operand<T>& stored, bool isBackward, const T* tau, const View<T>& c,
                   int width, int threads) {
  constexpr int kMostColumns = 512;
  constexpr int kUnit = 8;
  const int blocks = std::min((c.columns + kUnit - 1) / kUnit,
                              threads * ((c.columns - 1) / (threads * kMostColumns) + 1));
  const int slots = std::min(threads, ReflectorPanels<T>::kMostSlots);
  ReflectorPanels<T> panels(stored, isBackward, tau, width, slots, c.isAdjoint);
  OrgTaskDag graph(panels.Count(), blocks, 0, slots);
  const std::int64_t workSize =
      2 * std::int64_t{width} * ShareInUnits(c.columns, kUnit, blocks, 0).Count();
  const Buffer<T> work = AllocateBuffer<T>(threads * workSize);
  if (!panels.IsAllocated() || !graph.IsAllocated() || !work) return false;

  OnWorkers(threads, [&](int member, int) {
    WorkOn(graph, [&](const OrgTask& task) {
      const int panel = op == Op::None ? task.panel : panels.Count() - 1 - task.panel;
      if (task.MakesReady()) return panels.MakeReady(panel);
      const Range columns = ShareInUnits(c.columns, kUnit, blocks, task.block);
      panels.Apply(panel, op, c.Block(0, columns.begin, c.rows, columns.Count()),
                   work.get() + member * workSize);
    });
  });
  return true;
}

/// One of the four routines.
template <class T>
struct OrmRoutine {
  Direction direction;
  const char* name;
  fortran::OrmqrCall<T>* reference;
};

template <class T>
void Orm(const OrmRoutine<T>& routine, const char* side, const char* trans, const int* m,
         const int* n, const int* k, const T* a, const int* lda, const T* tau, T* c, const int* ldc,
         T* work, const int* lwork, int* info) {
  const auto& [isRow, isBackward] = routine.direction;
  const auto badValue = [&, isRow = isRow](bool isQuery) {
    const bool isLeft = Lsame(side, "L");
    const int order = isLeft ? *m : *n;
    const int lines = isLeft ? *n : *m;
    if (!isQuery && *lda < std::max(1, isRow ? *k : order)) return 7;
    if (!isQuery && *ldc < std::max(1, *m)) return 10;
    if (!isQuery && *lwork < std::max(1, lines)) return 12;
    return !IsOneOf(side, "LR")                           ? 1
           : !IsOneOf(trans, kIsComplex<T> ? "NC" : "NT") ? 2
           : *m < 0                                       ? 3
           : *n < 0                                       ? 4
           : *k < 0 || *k > order                         ? 5
                                                          : 0;
  };
  const bool isValid = CheckWithWorkspace<T>(
      routine.name, lwork,
      {{12, lwork}, {11, work}, {1, side}, {2, trans}, {3, m}, {4, n}, {5, k}, {7, lda}, {10, ldc}},
      {{6, a}, {8, tau}, {9, c}}, info, badValue);
  if (!isValid) return;
  if (*m == 0 || *n == 0 || *k == 0) {
    *work = 1;
    return;
  }

  const bool isLeft = Lsame(side, "L");
  const int lines = isLeft ? *n : *m;
  const ThreadBudget budget = AskThreadBudget();
  const int threads = OrmThreads<T>(lines, budget);
  const int leastLines = PerPrecision<T>(32, 32, 16, threads == 1 ? 32 : 16);
  const auto callReference = [&] {
    routine.reference(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info, 1, 1);
  };
  if (budget.policy == ThreadPolicyTuned && lines < leastLines) return callReference();

  if (*lwork != -1) {
    const int order = isLeft ? *m : *n;
    const View<const T> reflectors = {a, isRow ? *k : order, isRow ? order : *k, *lda};
    const View<T> result = {c, *m, *n, *ldc};
    const bool isAdjoint = (Lsame(trans, "N") != isLeft) != isRow;
    const bool isDone = ApplyThreaded(isAdjoint ? Op::ConjTranspose : Op::None,
                                      isRow ? reflectors.Adjoint() : reflectors, isBackward, tau,
                                      isLeft ? result : result.Adjoint(),
                                      std::min(*k, PanelWidth<T>(*k, lines)), threads);
    if (!isDone) return callReference();
  }
  constexpr std::int64_t kFactorT = 256 * 256;
  const std::int64_t blockSize = OrmBlockSize<T>(lines, threads);
  *work = WorkspaceAnswer<T>((*k + blockSize - 1) / blockSize * kFactorT + blockSize * lines);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(routine, T, name, direction, reference)                                   \
  void routine##_(const char* side, const char* trans, const int* m, const int* n, const int* k, \
                  const T* a, const int* lda, const T* tau, T* c, const int* ldc, T* work,       \
                  const int* lwork, int* info) {                                                 \
    const qlapack::OrmRoutine<T> self = {qlapack::direction, name,                               \
                                         qlapack::fortran::reference##_netlib<T>};               \
    qlapack::Orm(self, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);            \
  }
#define QLAPACK_DEFINE_ALL(kind, KIND, direction)                                   \
  QLAPACK_DEFINE(sorm##kind, float, "ORM" KIND, direction, orm##kind)               \
  QLAPACK_DEFINE(dorm##kind, double, "ORM" KIND, direction, orm##kind)              \
  QLAPACK_DEFINE(cunm##kind, std::complex<float>, "UNM" KIND, direction, orm##kind) \
  QLAPACK_DEFINE(zunm##kind, std::complex<double>, "UNM" KIND, direction, orm##kind)
QLAPACK_DEFINE_ALL(qr, "QR", kQr)
QLAPACK_DEFINE_ALL(ql, "QL", kQl)
QLAPACK_DEFINE_ALL(lq, "LQ", kLq)
QLAPACK_DEFINE_ALL(rq, "RQ", kRq)
#undef QLAPACK_DEFINE_ALL
#undef QLAPACK_DEFINE
