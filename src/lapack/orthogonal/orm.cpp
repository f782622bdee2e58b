// ?ORMQR, ?ORMQL, ?ORMLQ, ?ORMRQ (complex: ?UNMxx): C := op(Q) C or C op(Q), with the Q that a
// factorization left as reflectors.
//
// All of them come down to C := H C or H^H C with H = H(0) H(1) ..., the panels' reflectors: from
// the right, C is seen as its adjoint; and a row factorization has Q = H^H. H is applied from its
// last panel on, H^H from the first one. Blocks of columns of C go their ways alone. PlanPanels
// knows when there is a faster way: where few columns, or long ones, are shared by rows, and where
// there is little to do.

#include <algorithm>
#include <string_view>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "householder/block_reflector.h"
#include "householder/plain_elements.h"
#include "householder/reflector_panels.h"
#include "lapack/orthogonal/by_rows.h"
#include "lapack/orthogonal/org_graph.h"
#include "lapack/orthogonal/orm_workspace.h"
#include "lapack/orthogonal/orthogonal.h"
#include "lapack/orthogonal/panel_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// C := op(H) C, with the reflectors stored as columns.
template <class T>
struct Application {
  Op op;
  View<const T> reflectors;
  bool isBackward;
  const T* tau;
  View<T> c;
};

/// Where C is, by plain loops: the fastest way for a few numbers.
template <class T>
void ApplyByLoops(const Application<T>& its) {
  const auto& [op, reflectors, isBackward, tau, c] = its;
  const PlainElements<const T> stored(reflectors, isBackward);
  const PlainElements<T> at(c, isBackward);
  const bool isConjugated = reflectors.isAdjoint != c.isAdjoint;
  const int k = reflectors.columns;
  for (int step = 0; step < k; ++step) {
    const int i = op == Op::None ? k - 1 - step : step;
    const T factor = -tau[isBackward ? k - 1 - i : i];
    const T own = (op == Op::None) != c.isAdjoint ? factor : Conj(factor);
    const auto v = [&](int l) { return isConjugated ? Conj(stored(l, i)) : stored(l, i); };
    for (int j = 0; j < c.columns; ++j) AddReflection(own, i, c.rows, v, at, j);
  }
}

template <class T>
bool ApplyByBlocks(const Application<T>& application, const PanelPlan& plan) {
  const auto& [op, reflectors, isBackward, tau, c] = application;
  const int threads = plan.threads;
  const int width = std::min(reflectors.columns, plan.width);
  // Few columns for a block at least, many where they are short.
  constexpr std::int64_t kColumns = 256, kElements = 64 << 10, kUnit = 16;
  const std::int64_t most = threads * std::max(kColumns, kElements / c.rows);
  const int blocks =
      std::min((c.columns + kUnit - 1) / kUnit, threads * ((c.columns - 1) / most + 1));
  const Buffer<T> room =
      AllocateBuffer<T>(ReflectorPanels<T>::Room(c.rows, width, plan.slots, threads));
  OrgTaskDag graph((reflectors.columns + width - 1) / width, blocks, 0, plan.slots);
  if (!room || !graph.IsAllocated()) return false;
  const ReflectorPanels<T> panels(op, reflectors, isBackward, tau, c.isAdjoint, width, plan.slots,
                                  threads, room.get());

  OnWorkers(threads, [&, op = op, &c = c](int member, int) {
    WorkOn(graph, [&](const OrgTask& task) {
      const int panel =
          op == Op::None ? task.panel - task.steps + 1 : panels.Count() - 1 - task.panel;
      if (task.MakesReady()) return panels.MakeReady(panel);
      const Range columns = ShareInUnits(c.columns, kUnit, blocks, task.block);
      panels.Apply({panel, panel + task.steps}, c.Block(0, columns.begin, c.rows, columns.Count()),
                   member);
    });
  });
  return true;
}

/// All reflectors at once, by the calling thread.
template <class T>
bool ApplyByOnePanel(const Application<T>& its) {
  const std::int64_t size = ReflectorPanels<T>::Room(its.c.rows, its.reflectors.columns, 1, 1);
  return WithRoom<T>(size, [&](T* room) {
    if (room == nullptr) return false;
    const ReflectorPanels<T> panel(its.op, its.reflectors, its.isBackward, its.tau, its.c.isAdjoint,
                                   its.reflectors.columns, 1, 1, room);
    panel.MakeReady(0);
    panel.Apply({0, 1}, its.c, 0);
    return true;
  });
}

/// Returns false, with nothing done, when memory is short.
template <class T>
bool Apply(const Application<T>& its, const PanelPlan& plan) {
  switch (plan.way) {
    case PanelWay::Loops:
      return ApplyByLoops(its), true;
    case PanelWay::ByRows:
      return ApplyByRows(its.op, its.reflectors, its.isBackward, its.tau, its.c, plan);
    case PanelWay::OnePanel:
      return ApplyByOnePanel(its);
    case PanelWay::ByBlocks:
      return ApplyByBlocks(its, plan);
  }
  __builtin_unreachable();
}

/// One of the four routines.
template <class T>
struct OrmRoutine {
  Direction direction;
  std::string_view name;
  fortran::OrmqrCall<T>* reference;
};

template <class T>
void Orm(const OrmRoutine<T>& routine, const char* side, const char* trans, const int* m,
         const int* n, const int* k, const T* a, const int* lda, const T* tau, T* c, const int* ldc,
         T* work, const int* lwork, int* info) {
  const auto& [isRow, isBackward] = routine.direction;
  const auto badValue = [&, isRow = isRow](bool isQuery) {
    const bool isLeft = IsOneOf(side, "L");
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
  const bool isLeft = IsOneOf(side, "L");
  const int order = isLeft ? *m : *n;
  const int lines = isLeft ? *n : *m;
  const ThreadBudget budget = AskThreadBudget();
  if (*lwork != -1 && lines > 0 && *k > 0) {
    const double inReflectors = *k * (order - *k / 2.0);
    const AloneIfShort scope(WorkOfCall<T>{.multiplyAdds = 2 * inReflectors * lines,
                                           .elements = inReflectors + 2.0 * order * lines});
    const View<const T> reflectors = {a, isRow ? *k : order, isRow ? order : *k, *lda};
    const View<T> result = {c, *m, *n, *ldc};
    const bool isAdjoint = (IsOneOf(trans, "N") != isLeft) != isRow;
    const Application<T> application = {isAdjoint ? Op::ConjTranspose : Op::None,
                                        isRow ? reflectors.Adjoint() : reflectors, isBackward, tau,
                                        isLeft ? result : result.Adjoint()};
    if (!Apply(application, PlanPanels<T>(order, lines, *k, scope.Limit(budget), !isLeft))) {
      routine.reference(side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info, 1, 1);
    }
  }
  *work = WorkspaceAnswer<T>(OrmWorkspace<T>(lines, *k, budget));
}

}  // namespace

template <class T>
bool ApplyQ(const View<const T>& reflectors, const T* tau, const View<T>& c,
            const PanelPlan& plan) {
  return Apply(Application<T>{Op::None, reflectors, false, tau, c}, plan);
}

#define QLAPACK_DEFINE(letter, T) \
  template bool ApplyQ(const View<const T>&, const T*, const View<T>&, const PanelPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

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
