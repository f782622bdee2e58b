// ?ORGQR, ?ORGQL, ?ORGLQ, ?ORGRQ (complex: ?UNGxx): the matrix Q with orthonormal columns, or rows,
// from the reflectors that a factorization left in its place:
//
//     Q = columns of the identity
//     for p = the last panel, ..., 0
//       Q(:,j) = H(p) Q(:,j)   for the blocks j that hold panel p or stand behind it
//
// OrgTaskDag hands these steps out to threads. All four are seen as column factorizations, and the
// backward ones from their far end.

#include <algorithm>
#include <optional>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/orthogonal/org_graph.h"
#include "lapack/orthogonal/org_tuning.h"
#include "lapack/orthogonal/panels.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// Q as columns: for a row factorization, the adjoint view of A.
template <class T>
struct OrthogonalColumns {
  View<T> q;
  int reflectors;
  bool isBackward;

  /// `count` columns of Q from number `before` on, counted from the end where the reflectors are.
  View<T> Columns(int before, int count) const {
    return q.Block(0, isBackward ? q.columns - before - count : before, q.rows, count);
  }
  View<T> Reflectors() const { return Columns(0, reflectors); }

  /// Lets these columns of Q be those of the identity.
  void SetToIdentity(int before, int count) const {
    const View<T> columns = Columns(before, count);
    const auto& [data, m, n, ld, isAdjoint, packed] = columns;
    for (std::int64_t j = 0; j < (isAdjoint ? m : n); ++j) {
      std::fill_n(data + j * ld, isAdjoint ? n : m, T(0));
    }
    const int first = isBackward ? m - before - n : before;
    for (int j = 0; j < n; ++j) *columns.Block(first + j, j, 1, 1).data = 1;
  }
};

/// Returns false, with nothing done, when memory is short.
template <class T>
bool FormThreaded(const OrthogonalColumns<T>& matrix, const T* tau, int width, int threads) {
  // The columns behind the reflectors are cut into blocks of their own.
  const int k = matrix.reflectors;
  const int panelCount = (k + width - 1) / width;
  const int blocks = panelCount + (matrix.q.columns - k + width - 1) / width;
  const auto firstOf = [&](int j) {
    return j < panelCount ? j * width : k + (j - panelCount) * width;
  };

  const int slots = std::min(panelCount, threads);
  ReflectorPanels<T> panels(matrix.Reflectors(), matrix.isBackward, tau, width, slots,
                            matrix.q.isAdjoint);
  OrgTaskDag graph(panelCount, blocks, panelCount, std::min(slots, ReflectorPanels<T>::kMostSlots));
  const std::int64_t workSize = 2 * std::int64_t{width} * width;
  const Buffer<T> work = AllocateBuffer<T>(threads * workSize);
  if (!panels.IsAllocated() || !graph.IsAllocated() || !work) return false;

  OnWorkers(threads, [&](int member, int) {
    WorkOn(graph, [&](const OrgTask& task) {
      const auto& [panel, block] = task;
      if (task.MakesReady()) return panels.MakeReady(panel);
      const int before = firstOf(block);
      const int end = block < panelCount ? k : matrix.q.columns;
      const int count = std::min(width, end - before);
      if (panel == std::min(block, panelCount - 1)) matrix.SetToIdentity(before, count);
      panels.Apply(panel, Op::None, matrix.Columns(before, count), work.get() + member * workSize);
    });
  });
  return true;
}

/// The elements of workspace that a query tells: room for the factors T, for a block of each work
/// step, and for the reflectors that are ready at once.
template <class T>
std::int64_t OrgWorkspace(bool isRow, int length, int columns, int k, int threads,
                          const OrgSettings& settings) {
  constexpr std::int64_t kUnit = 64 / sizeof(T);
  const auto roundUp = [](std::int64_t count) { return (count + kUnit - 1) / kUnit * kUnit; };
  const std::int64_t nb = settings.blockSize;
  const std::int64_t tile = roundUp(nb) * nb;
  const std::int64_t panels = (k + nb - 1) / nb;
  const std::int64_t blocks = panels + (columns - k + nb - 1) / nb;
  const std::int64_t team = std::min<std::int64_t>(settings.threads, blocks);
  const std::int64_t slots = std::min({panels, team, std::int64_t{settings.slots}});
  const bool isJoined = isRow && !settings.packs && settings.slots >= std::min(panels, team);

  std::int64_t count = (blocks + (isJoined ? slots : panels)) * tile;
  for (std::int64_t slot = 0; slot < slots; ++slot) {
    const std::int64_t rows = length - slot * nb;
    count += settings.packs ? tile + 2 * roundUp(rows * nb)
             : isRow        ? roundUp(roundUp(nb) * rows)
                            : roundUp(rows) * nb;
  }
  if (!settings.isTransposed) return count;
  return std::max(count, std::int64_t{columns} * std::min(columns, threads));
}

/// One of the four routines.
template <class T>
struct OrgRoutine {
  Direction direction;
  const char* name;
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
  const OrgSettings settings = OrgTune<T>(isRow, length, columns, budget.threads);
  constexpr int kLeastColumns = 60;
  const bool pays =
      budget.threads > 1 && *k > 0 && columns >= kLeastColumns && columns > settings.blockSize;
  if (!pays) return routine.reference(m, n, k, a, lda, tau, work, lwork, info);

  const std::int64_t workspace =
      OrgWorkspace<T>(isRow, length, columns, *k, budget.threads, settings);
  if (*lwork != -1) {
    const View<T> stored = {a, *m, *n, *lda};
    const OrthogonalColumns<T> matrix = {isRow ? stored.Adjoint() : stored, *k, isBackward};
    const int threads = TunedThreadRule(budget, settings.threads);
    const int width = std::min(PanelWidth<T>(*k, columns), std::max(32, columns / threads));
    if (!FormThreaded(matrix, tau, width, threads)) {
      return routine.reference(m, n, k, a, lda, tau, work, lwork, info);
    }
  }
  *work = WorkspaceAnswer<T>(workspace);
}

}  // namespace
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
