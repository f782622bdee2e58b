// ?ORGQR, ?ORGQL, ?ORGLQ, ?ORGRQ (complex: ?UNGxx): the matrix Q with orthonormal columns, or rows,
// from the reflectors that a factorization left in its place:
//
//     Q = columns of the identity
//     for p = the last panel, ..., 0
//       Q(:,j) = H(p) Q(:,j)   for the blocks j that hold panel p or stand behind it
//
// OrgTaskDag hands these steps out to threads. All four are seen as column factorizations, and the
// backward ones from their far end. PlanPanels knows when there is a faster way: where few columns,
// or long ones, are shared by rows, and where there is little to do.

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
#include "lapack/orthogonal/org_workspace.h"
#include "lapack/orthogonal/orthogonal.h"
#include "lapack/orthogonal/panel_tuning.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// Q as columns: for a row factorization, the adjoint view of A.
template <class T>
struct OrthogonalColumns {
  View<T> q;
  int reflectors;
  const T* tau;
  bool isBackward;

  /// `count` columns of Q from number `before` on, counted from the end where the reflectors are.
  View<T> Columns(int before, int count) const {
    return q.Block(0, isBackward ? q.columns - before - count : before, q.rows, count);
  }
  View<T> Reflectors() const { return Columns(0, reflectors); }

  /// Which column of the identity the first of them would be without reflectors.
  int UnitOf(int before, int count) const { return isBackward ? q.rows - before - count : before; }
};

/// Where the reflectors are, by plain loops: the fastest way for a few numbers.
///
///     for i = the last reflector, ..., 0
///       Q(:,j) = H(i) Q(:,j)   for j >= i
template <class T>
void FormByLoops(const OrthogonalColumns<T>& matrix) {
  const auto& [q, k, tau, isBackward] = matrix;
  const PlainElements<T> at(q, isBackward);
  for (int j = k; j < q.columns; ++j) {
    for (int i = 0; i < q.rows; ++i) at(i, j) = T(i == j);
  }
  for (int i = k - 1; i >= 0; --i) {
    const T factor = -tau[isBackward ? k - 1 - i : i];
    const T own = q.isAdjoint ? Conj(factor) : factor;
    const auto v = [&at, i](int l) { return at(l, i); };
    for (int j = i + 1; j < q.columns; ++j) AddReflection(own, i, q.rows, v, at, j);
    for (int l = 0; l < i; ++l) at(l, i) = 0;
    at(i, i) = T(1) + own;
    for (int l = i + 1; l < q.rows; ++l) at(l, i) = Fma(own, at(l, i), T(0));
  }
}

template <class T>
bool FormByBlocks(const OrthogonalColumns<T>& matrix, const PanelPlan& plan) {
  const int threads = plan.threads;
  constexpr int kUnit = 16;
  const int width = std::min(plan.width, std::max(2, matrix.q.columns / threads / kUnit) * kUnit);
  // The columns behind the reflectors are cut into blocks of their own.
  const int k = matrix.reflectors;
  const int panelCount = std::max(1, (k + width - 1) / width);
  const int blocks = panelCount + (matrix.q.columns - k + width - 1) / width;
  const auto firstOf = [&](int j) {
    return j < panelCount ? j * width : k + (j - panelCount) * width;
  };

  const int slots = std::min(panelCount, plan.slots);
  const Buffer<T> room =
      AllocateBuffer<T>(ReflectorPanels<T>::Room(matrix.q.rows, width, slots, threads));
  OrgTaskDag graph(panelCount, blocks, panelCount, slots);
  if (!room || !graph.IsAllocated()) return false;
  const ReflectorPanels<T> panels(Op::None, matrix.Reflectors(), matrix.isBackward, matrix.tau,
                                  matrix.q.isAdjoint, width, slots, threads, room.get());

  OnWorkers(threads, [&](int member, int) {
    WorkOn(graph, [&](const OrgTask& task) {
      const auto& [panel, block, steps] = task;
      if (task.MakesReady()) return panels.MakeReady(panel);
      const int before = firstOf(block);
      const int end = block < panelCount ? k : matrix.q.columns;
      const int count = std::min(width, end - before);
      const View<T> columns = matrix.Columns(before, count);
      if (panel == block && !panels.IsFinite(panel)) {
        const T* const tau = matrix.tau + (matrix.isBackward ? k - before - count : before);
        FormBesideNaN(columns, before, count, matrix.isBackward, tau);
      } else if (panel == std::min(block, panelCount - 1)) {
        panels.Form(panel, matrix.UnitOf(before, count), columns, member);
      } else {
        panels.Apply({panel - steps + 1, panel + 1}, columns, member);
      }
    });
  });
  return true;
}

/// All reflectors at once, by the calling thread.
template <class T>
bool FormByOnePanel(const OrthogonalColumns<T>& matrix) {
  const auto& [q, k, tau, isBackward] = matrix;
  const std::int64_t size = ReflectorPanels<T>::Room(q.rows, k, 1, 1);
  return WithRoom<T>(size, [&, &q = q, k = k, tau = tau, isBackward = isBackward](T* room) {
    if (room == nullptr) return false;
    const ReflectorPanels<T> panel(Op::None, matrix.Reflectors(), isBackward, tau, q.isAdjoint, k,
                                   1, 1, room);
    panel.MakeReady(0);
    panel.IsFinite(0) ? panel.Form(0, matrix.UnitOf(0, q.columns), q, 0)
                      : FormBesideNaN(q, 0, k, isBackward, tau);
    return true;
  });
}

/// Returns false, with nothing done, when memory is short.
template <class T>
bool Form(const OrthogonalColumns<T>& matrix, const PanelPlan& plan) {
  const auto& [q, k, tau, isBackward] = matrix;
  switch (plan.way) {
    case PanelWay::Loops:
      return FormByLoops(matrix), true;
    case PanelWay::ByRows:
      return FormByRows(q, k, isBackward, tau, plan);
    case PanelWay::OnePanel:
      return FormByOnePanel(matrix);
    case PanelWay::ByBlocks:
      return FormByBlocks(matrix, plan);
  }
  __builtin_unreachable();
}

/// One of the four routines.
template <class T>
struct OrgRoutine {
  Direction direction;
  std::string_view name;
  fortran::OrgqrCall<T>* reference;
};

template <class T>
void Org(const OrgRoutine<T>& routine, const int* m, const int* n, const int* k, T* a,
         const int* lda, const T* tau, T* work, const int* lwork, int* info) {
  const auto& [isRow, isBackward] = routine.direction;
  const auto badValue = [&, isRow = isRow](bool isQuery) {
    const int columns = isRow ? *m : *n;
    if (!isQuery && *lda < std::max(1, *m)) return 5;
    if (!isQuery && *lwork < std::max(1, columns)) return 8;
    return *m < 0 ? 1 : *n < 0 || columns > (isRow ? *n : *m) ? 2 : *k < 0 || *k > columns ? 3 : 0;
  };
  const bool isValid = CheckWithWorkspace<T>(
      routine.name, lwork, {{8, lwork}, {7, work}, {1, m}, {2, n}, {3, k}, {5, lda}},
      {{4, a}, {6, tau}}, info, badValue);
  if (!isValid) return;

  const int length = isRow ? *n : *m;
  const int columns = isRow ? *m : *n;
  const ThreadBudget budget = AskThreadBudget();
  if (*lwork != -1 && columns > 0) {
    const AloneIfShort scope(WorkOfSteps<T>(*m, *n, *k, 2));
    const View<T> stored = {a, *m, *n, *lda};
    const OrthogonalColumns<T> matrix = {isRow ? stored.Adjoint() : stored, *k, tau, isBackward};
    if (!Form(matrix, PlanPanels<T>(length, columns, *k, scope.Limit(budget)))) {
      routine.reference(m, n, k, a, lda, tau, work, lwork, info);
    }
  }
  *work = WorkspaceAnswer<T>(OrgWorkspace<T>(isRow, length, columns, *k, budget.threads));
}

}  // namespace

template <class T>
bool FormQ(const View<T>& reflectors, const T* tau, const PanelPlan& plan) {
  return Form(OrthogonalColumns<T>{reflectors, reflectors.columns, tau, false}, plan);
}

#define QLAPACK_DEFINE(letter, T) template bool FormQ(const View<T>&, const T*, const PanelPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack

#define QLAPACK_DEFINE(routine, T, name, direction, reference)                                  \
  void routine##_(const int* m, const int* n, const int* k, T* a, const int* lda, const T* tau, \
                  T* work, const int* lwork, int* info) {                                       \
    const qlapack::OrgRoutine<T> self = {qlapack::direction, name,                              \
                                         qlapack::fortran::reference##_netlib<T>};              \
    qlapack::Org(self, m, n, k, a, lda, tau, work, lwork, info);                                \
  }
#define QLAPACK_DEFINE_ALL(kind, KIND, direction)                                   \
  QLAPACK_DEFINE(sorg##kind, float, "ORG" KIND, direction, org##kind)               \
  QLAPACK_DEFINE(dorg##kind, double, "ORG" KIND, direction, org##kind)              \
  QLAPACK_DEFINE(cung##kind, std::complex<float>, "UNG" KIND, direction, org##kind) \
  QLAPACK_DEFINE(zung##kind, std::complex<double>, "UNG" KIND, direction, org##kind)
QLAPACK_DEFINE_ALL(qr, "QR", kQr)
QLAPACK_DEFINE_ALL(ql, "QL", kQl)
QLAPACK_DEFINE_ALL(lq, "LQ", kLq)
QLAPACK_DEFINE_ALL(rq, "RQ", kRq)
#undef QLAPACK_DEFINE_ALL
#undef QLAPACK_DEFINE
