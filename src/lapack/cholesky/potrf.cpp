// ?POTRF: the Cholesky factor of a positive definite matrix, A = U^H U, by tiles:
//
//     for k = 0, 1, ...
//       U(k,k) = the factor of A(k,k)
//       U(k,j) = U(k,k)^-H A(k,j)           for j > k
//       A(i,j) = A(i,j) - U(k,i)^H U(k,j)   for j >= i > k
//
// PotrfTaskDag hands these steps out to threads; a small matrix is a single tile. A = L L^H is the
// same with U seen where L^H is.

#include "lapack/cholesky/potrf.h"

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/cholesky/potrf_graph.h"
#include "lapack/cholesky/potrf_tile.h"
#include "lapack/cholesky/potrf_tuning.h"
#include "lapack/cholesky/upper_tiles.h"
#include "lapack/short_call.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// Returns INFO if a diagonal tile has no factor, counted from the tile's first row, else 0.
template <class T>
int Run(const PotrfTask& task, const UpperTiles<T>& a, const WorkTiles<T>& u) {
  const auto [i, j, k, steps] = task;
  const bool isCopied = i != j && u.AreCopied();
  const View<T> tile = isCopied ? u.At(i, j) : a.At(i, j);
  if (isCopied && k == 0) Copy(a.At(i, j), tile);
  if (k == i) {
    if (i == j) return FactorTile(tile);
    Solve(Triangle::Lower, a.At(i, i).Adjoint(), tile);
    if (isCopied) Copy(tile, a.At(i, j));
  } else {
    // The panels of consecutive steps lie one below the other, so a product takes them as one.
    const View<T> left = u.At(k, steps, i).Adjoint();
    const View<T> right = u.At(k, steps, j);
    if (i == j) {
      MultiplyToTriangle(Triangle::Upper, T(-1), left, right, T(1), tile);
    } else {
      SubtractProduct(left, right, tile);
    }
  }
  return 0;
}

template <class T>
PotrfPlan PlanPotrf(int n) {
  const ThreadBudget budget = AskThreadBudget();
  PotrfPlan plan = PotrfTune<T>(n, budget.threads);
  plan.threads = TunedThreadRule(budget, plan.threads);
  return plan;
}

template <class T>
void Potrf(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRF", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (!isValid) return;
  const AloneIfShort scope(WorkOnSquare<T>(*n, 1.0 / 6));
  *info = PotrfThreaded(TriangleOf(uplo), *n, a, *lda, PlanPotrf<T>(*n));
}

}  // namespace

template <class T>
int PotrfThreaded(Triangle triangle, int n, T* a, int lda, const PotrfPlan& plan) {
  const auto factorAlone = [&] {
    return FactorTile(View<T>{a, n, n, lda, triangle == Triangle::Lower});
  };
  if (plan.threads == 1 || n <= plan.tileOrder) return factorAlone();

  int info = 0;
  const UpperTiles<T> tiles(triangle, n, a, lda, plan.tileOrder);
  const WorkTiles<T> work(tiles, lda);
  PotrfTaskDag graph(tiles.Blocks());
  if (!graph.IsAllocated()) return factorAlone();
  WorkOn(graph, plan.threads, [&](const PotrfTask& task) {
    const int failed = Run(task, tiles, work);
    if (failed == 0) return;
    info = tiles.Begin(task.k) + failed;  // once at most: no later diagonal tile gets ready
    graph.Fail(task);
  });
  return info;
}

}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  template int qlapack::PotrfThreaded(Triangle, int, T*, int, const PotrfPlan&);         \
  void letter##potrf_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potrf(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
