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
#include <cmath>
#include <type_traits>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/units.h"
#include "frame/workspace.h"
#include "gemm/worker.h"
#include "householder/panel.h"
#include "householder/plain_elements.h"
#include "householder/reflector.h"
#include "householder/reflector_panels.h"
#include "lapack/qr/qrf.h"
#include "lapack/qr/qrf_graph.h"
#include "lapack/qr/qrf_tuning.h"
#include "lapack/qr/qrf_workspace.h"
#include "qlapack.h"
#include "threads/waiting_team.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// Where the matrix is, by plain loops. Returns false, with nothing done, if there are elements
/// whose squares might overflow.
///
///     for i = 0, 1, ...
///       H(i)^H A(i:,i) = (R(i,i), 0)
///       A(i:,j) = H(i)^H A(i:,j)      for j > i
template <class T>
bool FactorTiny(const View<T>& a, bool isBackward, T* tau) {
  using R = Real<T>;
  const PlainElements<T> at(a, isBackward);
  R largest = 0;
  for (int j = 0; j < a.columns; ++j) {
    for (int i = 0; i < a.rows; ++i) largest = std::max(largest, Abs1(at(i, j)));
  }
  constexpr R kLargest = std::is_same_v<R, float> ? 0x1p48 : 0x1p496;
  if (!(largest <= kLargest)) return false;

  const int order = std::min(a.rows, a.columns);
  for (int i = 0; i < order; ++i) {
    T& alpha = at(i, i);
    R squareOfX = 0;
    for (int l = i + 1; l < a.rows; ++l) squareOfX += std::norm(at(l, i));
    const R square = std::norm(alpha) + squareOfX;
    T own = 0;
    if (square < 1 / kLargest) {  // it may have lost some of its terms
      const int last = a.rows - 1, step = a.isAdjoint ? a.ld : 1;
      own = Larfg(a.rows - i, alpha, &at(isBackward ? last : i + 1, i), step);
    } else if (squareOfX != 0 || std::imag(alpha) != 0) {
      const R beta = -std::copysign(std::sqrt(square), std::real(alpha));
      const T difference = alpha - beta;
      const T scale = Conj(difference) * (1 / std::norm(difference));
      for (int l = i + 1; l < a.rows; ++l) at(l, i) = Fma(scale, at(l, i), T(0));
      own = -difference * (1 / beta);
      alpha = beta;
    }
    const auto v = [&](int l) { return at(l, i); };
    for (int j = i + 1; j < a.columns; ++j) AddReflection(-Conj(own), i, a.rows, v, at, j);
    tau[isBackward ? order - 1 - i : i] = a.isAdjoint ? Conj(own) : own;
  }
  return true;
}

/// Q R of some columns by the calling thread, on a copy that fits the cache.
template <class T>
class ColumnFactorization {
 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(int rows, int columns) {
    const std::int64_t ld = LeadingDimension(rows);
    return ld * columns + QrRoom<T>(ld, columns, 1);
  }

  static void Run(const View<T>& a, bool isBackward, T* tau, T* room) {
    const int ld = LeadingDimension(a.rows);
    const int order = std::min(a.rows, a.columns);
    const std::int64_t size = std::int64_t{ld} * a.columns;
    const View<T> copy = {room + (isBackward ? ld - a.rows : 0), a.rows, a.columns, ld};
    T* const zeros = isBackward ? room : room + a.rows;
    for (std::int64_t j = 0; j < a.columns; ++j) std::fill_n(zeros + j * ld, ld - a.rows, T(0));
    Copy(a, copy);
    // The last element becomes the first one, so backward reflectors become forward ones.
    if (isBackward) std::reverse(room, room + size);
    const int wholeVectors = RoundUp(a.rows, kElements<T>);
    FactorByTeam(kAlone, View<T>{room, wholeVectors, a.columns, ld}, order, tau, room + size);
    if (isBackward) {
      std::reverse(room, room + size);
      std::reverse(tau, tau + order);
    }
    Copy(copy, a);
  }

 private:
  /// An odd number of cache lines, for those of neighbouring columns to find room in the cache.
  static std::int64_t LeadingDimension(std::int64_t rows) {
    return RoundUpToOdd(rows, 64 / sizeof(T));
  }
};

/// The steps of a factorization by block columns.
template <class T>
class Factorization {
 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(int rows, const QrfPlan& plan) {
    const auto& [threads, nb, window] = plan;
    return ReflectorPanels<T>::Room(rows, nb, window, threads) +
           (IsWide(nb) ? Room(rows, PlanOfPanel(nb)) : ColumnFactorization<T>::Room(rows, nb));
  }

  Factorization(const View<T>& a, bool isBackward, T* tau, const QrfPlan& plan, T* room)
      : a_(a),
        isBackward_(isBackward),
        tau_(tau),
        order_(std::min(a.rows, a.columns)),
        nb_(plan.width),
        panels_(Op::ConjTranspose, Columns(0, order_), isBackward, tau, a.isAdjoint, nb_,
                plan.window, plan.threads, room),
        roomOfPanel_(room + ReflectorPanels<T>::Room(a.rows, nb_, plan.window, plan.threads)) {}

  int Panels() const { return panels_.Count(); }
  /// The columns behind the panels are cut into blocks of their own.
  int BlockColumns() const { return Panels() + (a_.columns - order_ + nb_ - 1) / nb_; }

  /// All steps by the calling thread, where each panel has a slot.
  void RunAlone() const {
    for (int j = 0; j < BlockColumns(); ++j) {
      if (j > 0) Run({0, j, std::min(j, Panels())}, 0);
      if (j < Panels()) Run({j, j}, 0);
    }
  }

  void Run(const QrfTask& task, int worker) const {
    const auto [k, j, steps] = task;
    if (k == j) return FactorPanel(k);
    const int before = j < Panels() ? j * nb_ : order_ + (j - Panels()) * nb_;
    const int end = j < Panels() ? order_ : a_.columns;
    panels_.Apply({k, k + steps}, Columns(before, std::min(nb_, end - before)), worker);
  }

 private:
  /// A wide panel is factored by block columns, too.
  static bool IsWide(int width) { return width > 128; }
  static QrfPlan PlanOfPanel(int width) { return {1, 32, (width + 31) / 32}; }

  void FactorPanel(int k) const {
    const int before = k * nb_;
    const int count = std::min(nb_, order_ - before);
    const View<T> rows =
        Columns(before, count).Block(isBackward_ ? 0 : before, 0, a_.rows - before, count);
    T* const tau = tau_ + (isBackward_ ? order_ - before - count : before);
    if (IsWide(nb_)) {
      Factorization(rows, isBackward_, tau, PlanOfPanel(nb_), roomOfPanel_).RunAlone();
    } else {
      ColumnFactorization<T>::Run(rows, isBackward_, tau, roomOfPanel_);
    }
    panels_.MakeReady(k);
  }

  /// `count` columns from number `before` on, counted from the end where the panels begin.
  View<T> Columns(int before, int count) const {
    return a_.Block(0, isBackward_ ? a_.columns - before - count : before, a_.rows, count);
  }

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const int order_;
  const int nb_;
  const ReflectorPanels<T> panels_;
  T* const roomOfPanel_;  ///< for the only one that is factored at a time
};

/// By block columns. Returns false, with nothing done, when memory is short, as the others do.
template <class T>
bool FactorByBlocks(const View<T>& a, bool isBackward, T* tau, const QrfPlan& plan) {
  return WithRoom<T>(Factorization<T>::Room(a.rows, plan), [&](T* room) {
    if (room == nullptr) return false;
    const Factorization<T> factorization(a, isBackward, tau, plan, room);
    QrfTaskDag graph(factorization.Panels(), factorization.BlockColumns(), plan.window);
    if (!graph.IsAllocated()) return false;
    OnWorkers(plan.threads, [&](int worker, int) {
      WorkOn(graph, [&](const QrfTask& task) { factorization.Run(task, worker); });
    });
    return true;
  });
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

/// One of the four routines.
template <class T>
struct Routine {
  const char* name;
  Direction direction;
  fortran::QrfCall<T>* reference;
};

template <class T>
bool Factor(const View<T>& a, bool isBackward, T* tau, ThreadBudget budget) {
  const QrfPlan plan = PlanQrf<T>(a.rows, a.columns, budget);
  if (plan.threads == 1 && IsTiny(a.rows, a.columns) && FactorTiny(a, isBackward, tau)) {
    return true;
  }
  if (plan.threads == 1 && IsOnePanel(a.rows, a.columns)) {
    using Columns = ColumnFactorization<T>;
    return WithRoom<T>(Columns::Room(a.rows, a.columns), [&](T* room) {
      if (room != nullptr) Columns::Run(a, isBackward, tau, room);
      return room != nullptr;
    });
  }
  if (IsTall<T>(a.rows, a.columns, plan.threads) && !isBackward && !a.isAdjoint) {
    return FactorByRows(a, tau, plan.threads);
  }
  return FactorByBlocks(a, isBackward, tau, plan);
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

template <class T>
bool FactorQr(const View<T>& a, T* tau, const QrfPlan& plan) {
  return FactorByBlocks(a, false, tau, plan);
}

#define QLAPACK_DEFINE(letter, T) template bool FactorQr(const View<T>&, T*, const QrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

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
