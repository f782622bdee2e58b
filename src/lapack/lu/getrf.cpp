// ?GETRF: P L U of a general matrix, with partial pivoting.

#include <algorithm>
#include <optional>

#include "frame/arguments.h"
#include "lapack/lu/getrf_reference.h"
#include "lapack/lu/getrf_threaded.h"
#include "lapack/lu/getrf_tuning.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// How to factor an m x n matrix by block columns; none where the reference routine serves better.
template <class T>
std::optional<GetrfPlan> PlanGetrf(int m, int n, ThreadBudget budget) {
  const auto tune = [&](GetrfTuneKind kind) { return GetrfTune<T>(m, n, budget.threads, kind); };
  const TeamPartition teams = {tune(kGetrfThreads), tune(kGetrfPanelTeam), tune(kGetrfUpdateTeam)};
  const int minimalSize = tune(kGetrfMinimalSize);
  const int blockSize = tune(kGetrfBlockSize);
  if (std::min({budget.threads, teams.threads, teams.panelTeam, teams.updateTeam, minimalSize,
                blockSize}) <= 0) {
    OrvInform("GETRF_ORV_THREAD: ilaenv returned invalid parameter, getrf netlib will be used");
    return std::nullopt;
  }
  if (n <= std::max(minimalSize, blockSize) || teams.threads == 1) return std::nullopt;
  return GetrfPlan{budget, teams, blockSize, tune(kGetrfPackedPanels) != 0};
}

template <class T>
int Factor(const LuPanel<T>& matrix, ThreadBudget budget) {
  const int m = matrix.rows;
  const int n = matrix.columns;
  if (m == 0 || n == 0) return 0;
  const bool isTall = m > 999 && 8 * std::int64_t{n} <= m;
  if (isTall) return Getrf2TeamThread(matrix, budget);
  if (const auto plan = PlanGetrf<T>(m, n, budget)) return GetrfThreaded(matrix, *plan);
  return GetrfReference(matrix, budget);
}

template <class T>
void Getrf(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  const bool isValid = CheckArguments<T>("GETRF", info, {m, n, a, lda, ipiv}, [&] {
    return *m < 0 ? 1 : *n < 0 ? 2 : *lda < std::max(1, *m) ? 4 : 0;
  });
  if (isValid) *info = Factor(LuPanel<T>{*m, *n, a, *lda, ipiv}, AskThreadBudget());
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                               \
  void letter##getrf_(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) { \
    qlapack::Getrf(m, n, a, lda, ipiv, info);                                                   \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
