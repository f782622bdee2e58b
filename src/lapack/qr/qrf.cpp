// ?GEQRF, ?GEQLF, ?GELQF and ?GERQF: A = Q R, Q L, L Q and R Q.
//
// All are seen as Q R. A row factorization is the column factorization of A^H, seen where A is
// stored. Q L works its way up from the last column and the last row: with both in the opposite
// order, it is Q R. WayOfQrf chooses, by the shape as it is seen then:
//
//     way        for                         how                                     in
//     Tiny       a few rows or one column    plain loops where the matrix is         tiny.h
//     OnePanel   what fits a first cache     column by column on a copy              one_panel.h
//     Tall       many more rows              each thread has rows of its own         tall.h
//     Wide       many more columns           the square part, then shares of others  here
//     Graph      all others                  by block columns, as tasks of a graph   blocks.h

#include <algorithm>
#include <string_view>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "householder/reflector_panels.h"
#include "lapack/qr/blocks.h"
#include "lapack/qr/one_panel.h"
#include "lapack/qr/qrf_tuning.h"
#include "lapack/qr/qrf_workspace.h"
#include "lapack/qr/tall.h"
#include "lapack/qr/tiny.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "threads/shared_steps.h"

namespace qlapack {
namespace {

template <class T>
bool Factor(const View<T>& a, bool isBackward, T* tau, ThreadBudget budget);

/// First the square part, then C := Q^H C for the columns C behind it, which wait for nothing else.
template <class T>
bool FactorWide(const View<T>& a, bool isBackward, T* tau, int threads, ThreadBudget budget) {
  const int order = a.rows, others = a.columns - order;
  const View<T> square = a.Block(0, isBackward ? others : 0, order, order);
  const View<T> behind = a.Block(0, isBackward ? 0 : order, order, others);
  const int width = std::min(order, WidePanels<T>::AreFor(order) ? WidePanels<T>::kWidth : 32);
  const int panelCount = (order + width - 1) / width;
  const int shares = threads == 1 ? 1 : 4 * threads;
  return WithRoom<T>(ReflectorPanels<T>::Room(order, width, panelCount, threads), [&](T* room) {
    if (room == nullptr) return false;
    const ReflectorPanels<T> panels(Op::ConjTranspose, square, isBackward, tau, a.isAdjoint, width,
                                    panelCount, threads, room);
    const auto apply = [&](int member, auto next) {
      next([&](int share) {
        for (int p = share; p < panelCount; p += shares) panels.MakeReady(p);
      });
      next([&](int share) {
        const Range mine = Share(others, shares, share);
        panels.Apply({0, panelCount}, behind.Block(0, mine.begin, order, mine.Count()), member);
      });
    };
    if (threads == 1) {
      if (!Factor(square, isBackward, tau, budget)) return false;
      apply(0, [](auto step) { step(0); });
      return true;
    }
    SharedSteps steps(shares);
    if (!steps.IsAllocated()) return false;
    bool isDone = false;
    const bool isLarge = ThreadsForQrf<T>(order, order, budget) > 1;
    InOneRegion(isLarge ? threads : 1, [&] {
      isDone = Factor(square, isBackward, tau, budget);
      if (!isDone) return;
      OnWorkers(threads,
                [&](int member, int members) { apply(member, steps.For(member, members)); });
    });
    return isDone;
  });
}

/// Returns false, with nothing done, when memory is short, as all of them do.
template <class T>
bool Factor(const View<T>& a, bool isBackward, T* tau, ThreadBudget budget) {
  const int threads = ThreadsForQrf<T>(a.rows, a.columns, budget);
  switch (WayOfQrf<T>(a.rows, a.columns, a.isAdjoint, threads)) {
    case QrfWay::Tiny:
      if (FactorTiny(a, isBackward, tau)) return true;
      [[fallthrough]];
    case QrfWay::OnePanel:
      return WithRoom<T>(RoomForOnePanel<T>(a.rows, a.columns), [&](T* room) {
        if (room != nullptr) FactorOnePanel(a, isBackward, tau, room);
        return room != nullptr;
      });
    case QrfWay::Tall:
      return FactorByRows(a, isBackward, tau, threads);
    case QrfWay::Wide:
      return FactorWide(a, isBackward, tau, threads, budget);
    case QrfWay::Graph:
      return FactorByBlocks(a, isBackward, tau, PlanQrfGraph<T>(a.rows, a.columns, threads));
  }
  return false;
}

/// One of the four routines.
template <class T>
struct Routine {
  std::string_view name;
  Direction direction;
  fortran::QrfCall<T>* reference;
};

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
    const AloneIfShort scope(WorkOfSteps<T>(*m, *n, std::min(*m, *n), 2));
    const View<T> matrix = {a, *m, *n, *lda};
    if (!Factor(direction.isRow ? matrix.Adjoint() : matrix, direction.isBackward, tau,
                scope.Limit(budget))) {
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
