// ?GETRF: P L U of a general matrix, with partial pivoting. The plan says which way is the fastest:
//
//     way           for                                             is in
//     Loops         a few rows and columns                          small_lu
//     InRegisters   rows and columns up to kSmallOrder: 8 to 64     small_lu
//     InCache       what the caches of one thread hold              lu_in_cache
//     InHalves      any other matrix on one thread, and long        lu_in_halves
//                   columns, in which each thread has its own rows
//     SquareFirst   many columns behind a square: these wait for    here
//                   nothing but the square's factors
//     ByBlocks      what is left for several threads                lu_by_blocks
//
// InHalves and ByBlocks end in panels (lu_panel), and those in strips of a few columns (lu_strip).

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/lu/getrf_tuning.h"
#include "lapack/lu/lu_by_blocks.h"
#include "lapack/lu/lu_in_cache.h"
#include "lapack/lu/lu_in_halves.h"
#include "lapack/lu/small_lu.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

template <class T>
int FactorAlone(const LuPanel<T>& matrix, LuWay way) {
  if (way == LuWay::Loops) return FactorLuByLoops(matrix);
  if (way == LuWay::InRegisters) return FactorSmall(matrix);
  if (way == LuWay::InCache) {
    if (const auto info = FactorInCache(matrix)) return *info;
  }
  return FactorInHalvesAlone(matrix);
}

template <class T>
int Factor(const LuPanel<T>& matrix, ThreadBudget budget);

template <class T>
int FactorSquareFirst(const LuPanel<T>& matrix, int threads, ThreadBudget budget) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  const bool isLarge = PlanGetrf<T>(m, m, budget).teams.threads > 1;
  InOneRegion(isLarge ? threads : 1, [&] {
    info = Factor(LuPanel<T>{m, m, a, lda, ipiv}, budget);
    const View<T> whole = {a, m, n, lda};
    OnWorkers(threads, [&](int member, int members) {
      const Range mine = Share(n - m, members, member);
      const View<T> u = whole.Block(0, m + mine.begin, m, mine.Count());
      InterchangeRows({0, m}, ipiv, u.columns, u.data, u.ld);
      Solve(Triangle::Lower, whole.Block(0, 0, m, m), u, Diagonal::Unit);
    });
  });
  return info;
}

template <class T>
int Factor(const LuPanel<T>& matrix, ThreadBudget budget) {
  const GetrfPlan plan = PlanGetrf<T>(matrix.rows, matrix.columns, budget);
  const int threads = plan.teams.threads;
  if (plan.way == LuWay::ByBlocks) return FactorLuByBlocks(matrix, plan);
  if (plan.way == LuWay::SquareFirst) return FactorSquareFirst(matrix, threads, budget);
  if (plan.teams.panelTeam > 1) return FactorByTeam(matrix, plan.teams.panelTeam);
  int info = 0;
  OnWorkers(threads, [&](int member, int) {
    if (member == 0) info = FactorAlone(matrix, plan.way);
  });
  return info;
}

template <class T>
void Getrf(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  const bool isValid = CheckArguments<T>("GETRF", info, {m, n, a, lda, ipiv}, [&] {
    return *m < 0 ? 1 : *n < 0 ? 2 : *lda < std::max(1, *m) ? 4 : 0;
  });
  if (!isValid || *m == 0 || *n == 0) return;
  const AloneIfShort scope(WorkOfSteps<T>(*m, *n, std::min(*m, *n), 1));
  constexpr int kTiny = 16;  // nothing depends on the threads there, and asking takes time
  const bool isTiny = std::max(*m, *n) <= kTiny;
  const ThreadBudget budget = isTiny ? ThreadBudget{1, ThreadPolicyTuned} : AskThreadBudget();
  // Of all that a plan by blocks is made of, only the thread count comes from outside.
  if (budget.threads == 1 && !isTiny && !IsTall(*m, *n) && OrvGetMaxThreads() < 1) {
    OrvInform("GETRF_ORV_THREAD: ilaenv returned invalid parameter, getrf netlib will be used");
  }
  if (*m > 1) {
    *info = Factor(LuPanel<T>{*m, *n, a, *lda, ipiv}, budget);
  } else {  // a single row is one of U
    *ipiv = 1;
    *info = *a == T(0) ? 1 : 0;
  }
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                               \
  void letter##getrf_(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) { \
    qlapack::Getrf(m, n, a, lda, ipiv, info);                                                   \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
