// ?GEQRF, ?GEQLF, ?GELQF and ?GERQF: A = Q R, Q L, L Q and R Q, by block columns:
//
//     for k = 0, 1, ...
//       Q(k) R(k,k) = A(k:,k)             the panel
//       A(k:,j) = Q(k)^H A(k:,j)          for j > k
//
// QrfTaskDag hands these steps out to threads. Q L works its way up from the last column and the
// last row: with both in the opposite order, it is Q R. A row factorization is the column
// factorization of A^H, seen where A is stored.

#include <algorithm>
#include <optional>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "gemm/worker.h"
#include "householder/panel.h"
#include "lapack/qr/qrf_graph.h"
#include "lapack/qr/qrf_tuning.h"
#include "lapack/qr/qrf_workspace.h"
#include "qlapack.h"
#include "threads/waiting_team.h"

namespace qlapack {
namespace {

/// The length of columns that are copied: whole vectors, in an odd number of cache lines, for those
/// of neighbouring columns to find room in the cache.
template <class T>
std::int64_t PaddedLength(std::int64_t rows) {
  constexpr int kLine = 64 / sizeof(T);
  return ((rows + kLine - 1) / kLine | 1) * kLine;
}

/// Turns a copy round: the last element becomes the first one, so backward reflectors become
/// forward ones. Behind its last row, `ld` leaves room for zeros.
template <class T>
void TurnRound(const View<T>& copy) {
  std::reverse(copy.data, copy.data + std::int64_t{copy.ld} * copy.columns);
}

/// Where the parts of a call's memory lie.
template <class T>
class Workspace {
 public:
  static std::int64_t Size(int rows, std::int64_t nb, int threads) {
    return QrfTaskDag::kWindow * (BlockReflector<T>::Room(rows, nb) + nb * nb) +
           PaddedLength<T>(rows) * nb + nb * nb + QrPanelRoom<T>(PaddedLength<T>(rows), nb, 1) +
           threads * 2 * nb * nb;
  }

  Workspace(int rows, std::int64_t nb, T* room)
      : square_(nb * nb),
        reflectors_(BlockReflector<T>::Room(rows, nb)),
        copy_(room),
        r_(copy_ + PaddedLength<T>(rows) * nb),
        ts_(r_ + square_),
        packed_(ts_ + QrfTaskDag::kWindow * square_),
        products_(packed_ + QrfTaskDag::kWindow * reflectors_) {}

  T* ForCopy() const { return copy_; }
  T* ForR() const { return r_; }
  T* ForT(int k) const { return ts_ + k % QrfTaskDag::kWindow * square_; }
  T* ForPacked(int k) const { return packed_ + k % QrfTaskDag::kWindow * reflectors_; }
  T* ForProducts(int worker) const { return products_ + worker * 2 * square_; }
  T* ForPanel(int threads) const { return ForProducts(threads); }

 private:
  const std::int64_t square_;
  const std::int64_t reflectors_;
  T* const copy_;
  T* const r_;
  T* const ts_;
  T* const packed_;
  T* const products_;
};

template <class T>
class Factorization {
 public:
  Factorization(const View<T>& a, bool isBackward, T* tau, int nb, int threads,
                const Workspace<T>& room)
      : a_(a), isBackward_(isBackward), tau_(tau), nb_(nb), threads_(threads), room_(room) {}

  void Run(const QrfTask& task, int worker) {
    const auto [k, j] = task;
    if (k == j) {
      FactorPanel(k, worker);
    } else {
      Apply(k, Block(k, j), worker);
    }
  }

 private:
  /// Block column j in the rows that step k works on.
  View<T> Block(std::int64_t k, std::int64_t j) const {
    const int rows = a_.rows - k * nb_;
    const int columns = std::min<std::int64_t>(nb_, a_.columns - j * nb_);
    return isBackward_ ? a_.Block(0, a_.columns - j * nb_ - columns, rows, columns)
                       : a_.Block(k * nb_, j * nb_, rows, columns);
  }

  void FactorPanel(int k, int worker) {
    const View<T> block = Block(k, k);
    const int rows = block.rows;
    const int count = std::min(rows, block.columns);
    const int others = block.columns - count;  // only the last panel may be wider than high
    const View<T> columns = block.Block(0, isBackward_ ? others : 0, rows, count);

    // On a copy, where rows have become columns.
    const int ld = PaddedLength<T>(rows);
    const View<T> whole = {room_.ForCopy(), ld, count, ld};
    const View<T> copy = whole.Block(isBackward_ ? ld - rows : 0, 0, rows, count);
    const QrPanel<T> panel = {ld, count, whole.data, ld, room_.ForR(), room_.ForT(k)};
    for (int j = 0; j < count; ++j) {
      std::fill_n(whole.Block(isBackward_ ? 0 : rows, j, 1, 1).data, ld - rows, T(0));
    }
    Copy(columns, copy);
    if (isBackward_) TurnRound(whole);
    Geqrt(panel, room_.ForPanel(threads_));
    T* const tau = tau_ + (isBackward_ ? std::min(a_.rows, a_.columns) - k * nb_ - count : k * nb_);
    if (isBackward_) {
      TurnRound(whole);
      std::reverse(panel.r, panel.r + count * count);
      std::reverse(panel.t, panel.t + count * count);
    }
    for (int i = 0; i < count; ++i) tau[i] = panel.t[i * (count + 1)];
    reflectors_[k % QrfTaskDag::kWindow].emplace(copy, panel.t, a_.isAdjoint, room_.ForPacked(k));
    PutRIntoV(panel, isBackward_);
    Copy(copy, columns);
    if (others > 0) Apply(k, block.Block(0, isBackward_ ? 0 : count, rows, others), worker);
  }

  void Apply(int k, const View<T>& c, int worker) const {
    reflectors_[k % QrfTaskDag::kWindow]->Apply(kAdjoint<T>, c, room_.ForProducts(worker));
  }

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const int nb_;
  const int threads_;
  const Workspace<T> room_;
  std::optional<BlockReflector<T>> reflectors_[QrfTaskDag::kWindow];
};

/// By block columns. Returns false, with nothing done, when memory is short, as the others do.
template <class T>
bool FactorByBlocks(const View<T>& a, bool isBackward, T* tau, int threads) {
  const int order = std::min(a.rows, a.columns);
  const int nb = QrfPanelWidth<T>(order);
  const auto blocks = [nb](int columns) { return (columns + nb - 1) / nb; };
  const Buffer<T> room = AllocateBuffer<T>(Workspace<T>::Size(a.rows, nb, threads));
  QrfTaskDag graph(blocks(order), blocks(a.columns));
  if (!room || !graph.IsAllocated()) return false;
  Factorization<T> factorization(a, isBackward, tau, nb, threads, {a.rows, nb, room.get()});
  OnWorkers(threads, [&](int worker, int) {
    WorkOn(graph, [&](const QrfTask& task) { factorization.Run(task, worker); });
  });
  return true;
}

/// Where it is stored, each thread in rows of its own: for matrices much higher than wide.
template <class T>
bool FactorByRows(const View<T>& a, T* tau, int threads) {
  const Buffer<T> room = AllocateBuffer<T>(QrRoom<T>(a.rows, a.columns, threads));
  if (!room) return false;
  OnWaitingTeam(threads, [&](const Team& team) {
    FactorByTeam(team, a, std::min(a.rows, a.columns), tau, room.get());
  });
  return true;
}

/// Whole, on a copy that fits the cache.
template <class T>
bool FactorCopy(const View<T>& a, bool isBackward, T* tau) {
  const int order = std::min(a.rows, a.columns);
  const int ld = PaddedLength<T>(a.rows);
  const std::int64_t size = std::int64_t{ld} * a.columns;
  const auto factor = [&](T* room) {
    const View<T> whole = {room, ld, a.columns, ld};
    const View<T> copy = whole.Block(isBackward ? ld - a.rows : 0, 0, a.rows, a.columns);
    std::fill_n(room, size, T(0));
    Copy(a, copy);
    if (isBackward) TurnRound(whole);
    FactorByTeam(kAlone, whole, order, tau, room + size);
    if (isBackward) {
      TurnRound(whole);
      std::reverse(tau, tau + order);
    }
    Copy(copy, a);
  };
  const std::int64_t needed = size + QrRoom<T>(ld, a.columns, 1);
  if (needed * sizeof(T) <= kStackBytes) {
    WithStackRoom<T>(factor);
    return true;
  }
  const Buffer<T> room = AllocateBuffer<T>(needed);
  if (room) factor(room.get());
  return room != nullptr;
}

/// One of the four routines.
template <class T>
struct Routine {
  const char* name;
  Direction direction;
  fortran::QrfCall<T>* reference;
};

template <class T>
bool Factor(const View<T>& a, bool isBackward, T* tau, ThreadBudget budget) {
  const int threads = TunedThreadRule(budget, QrfThreads(a.rows, a.columns, budget.threads));
  if (threads == 1 && IsOnePanel(a.rows, a.columns)) return FactorCopy(a, isBackward, tau);
  const bool isTall = a.rows / 4 >= a.columns && a.columns <= kWidestTallMatrix;
  if (isTall && !isBackward && !a.isAdjoint) return FactorByRows(a, tau, threads);
  return FactorByBlocks(a, isBackward, tau, threads);
}

/// A negative M or N is found last, behind the sizes that it makes too small.
template <class T>
bool CheckQrf(const Routine<T>& routine, const int* m, const int* n, const T* a, const int* lda,
              const T* tau, const T* work, const int* lwork, int* info) {
  return CheckWithWorkspace<T>(
      routine.name, lwork, {{7, lwork}, {6, work}, {1, m}, {2, n}, {4, lda}}, {{3, a}, {5, tau}},
      info, [&](bool isQuery) {
        if (!isQuery && *lda < std::max(1, *m)) return 4;
        if (!isQuery && *lwork < LeastQrfWorkspace(*m, *n, routine.direction)) return 7;
        return *m < 0 ? 1 : *n < 0 ? 2 : 0;
      });
}

template <class T>
void Qrf(const Routine<T>& routine, const int* m, const int* n, T* a, const int* lda, T* tau,
         T* work, const int* lwork, int* info) {
  if (!CheckQrf(routine, m, n, a, lda, tau, work, lwork, info)) return;
  const Direction direction = routine.direction;
  const ThreadBudget budget = AskThreadBudget();
  if (*lwork != -1 && *m > 0 && *n > 0) {
    const View<T> matrix = {a, *m, *n, *lda};
    if (!Factor(direction.isRow ? matrix.Adjoint() : matrix, direction.isBackward, tau, budget)) {
      routine.reference(m, n, a, lda, tau, work, lwork, info);
    }
  }
  *work = WorkspaceAnswer<T>(QrfWorkspace<T>(*m, *n, direction, budget));
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE_ROUTINE(letter, T, routine, NAME, direction, reference)                     \
  void letter##routine##_(const int* m, const int* n, T* a, const int* lda, T* tau, T* work,       \
                          const int* lwork, int* info) {                                           \
    qlapack::Qrf<T>({NAME, qlapack::direction, qlapack::fortran::reference<T>}, m, n, a, lda, tau, \
                    work, lwork, info);                                                            \
  }
#define QLAPACK_DEFINE(letter, T)                                         \
  QLAPACK_DEFINE_ROUTINE(letter, T, geqrf, "GEQRF", kQr, geqrf_reference) \
  QLAPACK_DEFINE_ROUTINE(letter, T, geqlf, "GEQLF", kQl, geqlf_netlib)    \
  QLAPACK_DEFINE_ROUTINE(letter, T, gelqf, "GELQF", kLq, gelqf_netlib)    \
  QLAPACK_DEFINE_ROUTINE(letter, T, gerqf, "GERQF", kRq, gerqf_netlib)
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
#undef QLAPACK_DEFINE_ROUTINE
