// ?GETRI: the inverse of a general matrix from its LU factors.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/lu/getri_threaded.h"
#include "lapack/lu/getri_tuning.h"
#include "qlapack.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// Checks in an order of its own: LWORK comes first, since a query leaves A, LDA and IPIV alone;
/// and a negative N is found last, behind the sizes that it makes too small.
template <class T>
bool CheckGetri(const int* n, const T* a, const int* lda, const int* ipiv, const T* work,
                const int* lwork, int* info) {
  const std::string name = RoutineName<T>("GETRI");
  if (info == nullptr) {
    ReportNull(name, 7);
    return false;
  }
  const auto isNull = [&](const void* argument, int position) {
    if (argument != nullptr) return false;
    *info = -position;
    ReportNull(name, position);
    return true;
  };
  if (isNull(lwork, 6) || isNull(work, 5) || isNull(lda, 3) || isNull(n, 1)) return false;
  const bool isQuery = *lwork == -1;
  if (!isQuery && (isNull(a, 2) || isNull(ipiv, 4))) return false;

  const int least = std::max(1, *n);
  const bool isShort = !isQuery && *lwork < least;
  const int position = !isQuery && *lda < least ? 3 : isShort ? 6 : *n < 0 ? 1 : 0;
  *info = -position;
  if (position != 0) ReportValue(name, position);
  return position == 0;
}

/// A := A P^T for the row interchanges P of the factorization: the same ones of columns, in the
/// opposite order. Every thread takes rows, so few at a time that they stay in its cache.
template <class T>
void InterchangeColumns(int n, T* a, std::int64_t lda, const int* ipiv, int threads) {
  constexpr int kRows = 128 / sizeof(T);
  OnWorkers(threads, [&](int member, int members) {
    const Range mine = ShareInUnits(n, kRows, members, member);
    for (std::int64_t row = mine.begin; row < mine.end; row += kRows) {
      T* const rows = a + row;
      const std::int64_t count = std::min<std::int64_t>(kRows, mine.end - row);
      for (std::int64_t j = n - 1; j-- > 0;) {
        const std::int64_t partner = ipiv[j] - 1;
        if (partner == j) continue;
        std::swap_ranges(rows + j * lda, rows + j * lda + count, rows + partner * lda);
      }
    }
  });
}

/// Inverts in the caller's workspace if it is large enough. Returns false, with nothing done, when
/// memory is short.
template <class T>
bool InvertByTiles(int n, T* a, int lda, const int* ipiv, T* work, int lwork,
                   const TileTuning& plan) {
  const std::int64_t needed = GetriWorkspace<T>(n, plan);
  const Buffer<T> own = needed > lwork ? AllocateBuffer<T>(needed) : nullptr;
  if (needed > lwork && own == nullptr) return false;
  if (!GetriThreaded(n, a, lda, own ? own.get() : work, plan)) return false;
  InterchangeColumns(n, a, lda, ipiv, plan.threads);
  return true;
}

template <class T>
void Getri(const int* n, T* a, const int* lda, const int* ipiv, T* work, const int* lwork,
           int* info) {
  if (!CheckGetri(n, a, lda, ipiv, work, lwork, info)) return;
  const auto plan = PlanTiles(*n, GetriTune<T>);
  if (plan && *lwork == -1) {
    *work = WorkspaceAnswer<T>(GetriWorkspace<T>(*n, *plan));
    return;
  }
  if (plan) {
    if (*n == 0) return;
    *info = FirstZeroOnDiagonal(*n, a, *lda);
    if (*info != 0 || InvertByTiles(*n, a, *lda, ipiv, work, *lwork, *plan)) return;
  }
  fortran::getri_netlib<T>(n, a, lda, ipiv, work, lwork, info);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                   \
  void letter##getri_(const int* n, T* a, const int* lda, const int* ipiv, T* work, \
                      const int* lwork, int* info) {                                \
    qlapack::Getri(n, a, lda, ipiv, work, lwork, info);                             \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
