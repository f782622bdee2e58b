// ?GEQRF, ?GEQLF, ?GELQF and ?GERQF: A = Q R, Q L, L Q and R Q. A row factorization is the column
// factorization of A^H, seen where A is stored.

#include <algorithm>
#include <cstdint>
#include <limits>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/qr/qrf_tall.h"
#include "lapack/qr/qrf_threaded.h"
#include "lapack/qr/qrf_tuning.h"
#include "qlapack.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

/// One of the four routines.
template <class T>
struct Routine {
  const char* name;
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
        const int leastWork = std::max(1, routine.direction.isRow ? *m : *n);
        if (!isQuery && *lda < std::max(1, *m)) return 4;
        if (!isQuery && *lwork < leastWork) return 7;
        return *m < 0 ? 1 : *n < 0 ? 2 : 0;
      });
}

/// The workspace that a call for block columns asks for: a T for each panel, and room for a product
/// for each block column.
std::int64_t BlockedWorkspace(int m, int n, Direction direction, int threads, std::int64_t nb) {
  const auto blocks = [&](std::int64_t length) { return (length + nb - 1) / nb; };
  const std::int64_t all = (blocks(direction.isRow ? m : n) + blocks(std::min(m, n))) * nb * nb;
  const bool isQr = !direction.isRow && !direction.isBackward;
  return isQr ? std::max(all, nb * nb * (threads + 1)) : all;
}

/// How to factor a matrix, and what WORK(1) has to say about it.
struct Plan {
  bool isOwn;  ///< else the reference routine serves better, and tells its workspace itself
  bool isTall = false;
  int threads = 1;
  std::int64_t workspace = 0;
};

template <class T>
Plan PlanQrf(int m, int n, Direction direction, ThreadBudget budget) {
  const bool isQr = !direction.isRow && !direction.isBackward;
  if (isQr && m > 499 && 4 * std::int64_t{n} <= m) {
    const std::int64_t square = std::int64_t{n} * n;
    const bool fits = square * (budget.threads + 1) <= std::numeric_limits<int>::max();
    return {true, true, budget.threads, fits ? square * (budget.threads + 1) : n};
  }
  const auto [tuned, nb] = QrfTune<T>(m, budget.threads);
  const int threads = TunedThreadRule(budget, tuned);
  constexpr int kLeastOrder = 10;
  if (std::min(m, n) < std::max(kLeastOrder, nb)) return {false};
  if (!direction.isRow || m != n) {
    return {true, false, threads, BlockedWorkspace(m, n, direction, threads, nb)};
  }
  // A square matrix may also be transposed and factored by columns: there is room for either.
  const int nbOfColumns = QrfTune<T>(m, threads).blockSize;
  const Direction byColumns = {false, direction.isBackward};
  return {
      true, false, threads,
      std::max(BlockedWorkspace(m, m, byColumns, threads, nbOfColumns), std::int64_t{m} * threads)};
}

/// Returns false, with nothing done, when memory is short.
template <class T>
bool FactorByPlan(const View<T>& a, bool isBackward, T* tau, const Plan& plan) {
  if (plan.isTall && a.columns <= kWidestTallPanel) return QrfTall(a, tau, plan.threads);
  return QrfThreaded(a, isBackward, tau, plan.threads);
}

template <class T>
void Qrf(const Routine<T>& routine, const int* m, const int* n, T* a, const int* lda, T* tau,
         T* work, const int* lwork, int* info) {
  if (!CheckQrf(routine, m, n, a, lda, tau, work, lwork, info)) return;
  const Direction direction = routine.direction;
  const Plan plan = PlanQrf<T>(*m, *n, direction, AskThreadBudget());
  if (plan.isOwn) {
    const View<T> matrix = {a, *m, *n, *lda};
    const bool isDone =
        *lwork == -1 || *n == 0 ||
        FactorByPlan(direction.isRow ? matrix.Adjoint() : matrix, direction.isBackward, tau, plan);
    if (isDone) {
      *work = WorkspaceAnswer<T>(plan.workspace);
      return;
    }
  }
  routine.reference(m, n, a, lda, tau, work, lwork, info);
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
