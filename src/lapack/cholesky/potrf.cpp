// ?POTRF: the Cholesky factor of a positive definite matrix.

#include <algorithm>
#include <optional>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "lapack/cholesky/potrf_threaded.h"
#include "lapack/cholesky/potrf_tuning.h"
#include "qlapack.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

/// How to factor a matrix of order n by tiles; none where the reference routine serves better.
template <class T>
std::optional<PotrfPlan> PlanPotrf(int n) {
  const ThreadBudget budget = AskThreadBudget();
  const int threads = TunedThreadRule(budget, PotrfTune<T>(n, budget.threads, kPotrfThreads));
  const int tileOrder = PotrfTune<T>(n, threads, kPotrfTileOrder);
  if (threads < 1 || n <= tileOrder) return std::nullopt;

  const bool pays = threads > 1 && n >= PotrfTune<T>(n, threads, kPotrfMinimalOrder);
  if (!pays && budget.policy != ThreadPolicyAll) return std::nullopt;
  return PotrfPlan{threads, tileOrder, PotrfTune<T>(n, threads, kPotrfPackedPanels) != 0};
}

template <class T>
void Potrf(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRF", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (!isValid) return;

  if (const auto plan = PlanPotrf<T>(*n)) {
    *info = PotrfThreaded(TriangleOf(uplo), *n, a, *lda, *plan);
  } else {
    fortran::potrf_netlib<T>(uplo, n, a, lda, info, 1);
  }
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  void letter##potrf_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potrf(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
