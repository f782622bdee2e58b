// ?GETRI: the inverse of a general matrix from its factors P L U. With X U = I and Y L = X it is
// Y P^T. Threads solve both by tiles, see tiles/inverse.cpp.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/units.h"
#include "frame/workspace.h"
#include "lapack/lu/getri_workspace.h"
#include "lapack/lu/small_inverse.h"
#include "lapack/short_call.h"
#include "qlapack.h"
#include "threads/one_region.h"
#include "tiles/inverse.h"
#include "tiles/matrix.h"
#include "tiles/triangle.h"

namespace qlapack {
namespace {

/// A := A P^T for the row interchanges P of the factorization: the same ones of columns, in the
/// opposite order. Every thread takes rows, so few at a time that they stay in its cache.
template <class T>
void InterchangeColumns(int n, T* a, std::int64_t lda, const int* ipiv, int threads) {
  constexpr int kRows = 512 / sizeof(T);
  OnWorkers(threads, [&](int member, int members) {
    const Range mine = ShareInUnits(n, 128 / sizeof(T), members, member);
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

/// On the calling thread, by block columns: X as a whole, then Y from the right.
template <class T>
class InversionAlone {
 public:
  static std::int64_t Size(int n) { return std::int64_t{n} * Width(n); }

  /// `room` is for Size(n) elements.
  InversionAlone(int n, T* a, int lda, T* room) : a_{a, n, n, lda}, room_(room) {}

  void Run() const {
    const int n = a_.rows;
    const int most = Width(n);
    InvertTriangle(Triangle::Upper, a_);
    for (int j = (n - 1) / most * most; j >= 0; j -= most) {
      const int width = std::min(most, n - j);
      const int next = j + width;
      const View<T> l = TakeL(j, width);
      const View<T> y = a_.Block(0, j, n, width);
      if (next < n) {
        SubtractProduct(a_.Block(0, next, n, n - next), l.Block(width, 0, n - next, width), y);
      }
      Solve(Triangle::Upper, l.Block(0, 0, width, width).Adjoint(), y.Adjoint(), Diagonal::Unit);
    }
  }

 private:
  /// The width of a block column. Room for the narrow ones is what a query tells.
  static int Width(int n) { return n < 400 ? 64 : 192; }

  /// Some columns of L from the diagonal down, moved to where they are only read.
  View<T> TakeL(int j, int width) const {
    const View<T> l = {room_, a_.rows - j, width, a_.rows - j};
    for (std::int64_t i = 0; i < width; ++i) {
      T* const below = a_.Block(j + i + 1, j + i, 0, 0).data;
      std::copy_n(below, l.rows - i - 1, room_ + i * l.ld + i + 1);
      std::fill_n(below, l.rows - i - 1, T());
    }
    return l;
  }

  const View<T> a_;
  T* const room_;
};

/// Works in the caller's workspace if that is large enough. Returns false, with nothing done, when
/// memory is short.
template <class T>
bool GetriAlone(int n, T* a, int lda, const int* ipiv, T* work, int lwork) {
  if (n <= SmallInverse<T>::kMostRows && SmallInverse<T>::Invert(n, a, lda, ipiv)) return true;
  const std::int64_t needed = InversionAlone<T>::Size(n);
  const Buffer<T> own = needed > lwork ? AllocateBuffer<T>(needed) : nullptr;
  if (needed > lwork && own == nullptr) return false;
  InversionAlone<T>(n, a, lda, own ? own.get() : work).Run();
  InterchangeColumns(n, a, lda, ipiv, 1);
  return true;
}

/// Checks in an order of its own: LWORK comes first, since a query leaves A, LDA and IPIV alone;
/// and a negative N is found last, behind the sizes that it makes too small.
template <class T>
bool CheckGetri(const int* n, const T* a, const int* lda, const int* ipiv, const T* work,
                const int* lwork, int* info) {
  return CheckWithWorkspace<T>("GETRI", lwork, {{6, lwork}, {5, work}, {3, lda}, {1, n}},
                               {{2, a}, {4, ipiv}}, info, [&](bool isQuery) {
                                 const int least = std::max(1, *n);
                                 const bool isShort = !isQuery && *lwork < least;
                                 return !isQuery && *lda < least ? 3 : isShort ? 6 : *n < 0 ? 1 : 0;
                               });
}

template <class T>
bool GetriThreaded(int n, T* a, int lda, const int* ipiv, T* work, int lwork,
                   const TileTuning& plan) {
  const View<T> factors = {a, n, n, lda};
  bool isDone = false;
  InOneRegion(plan.threads, [&] {
    isDone = InvertLuByTiles(factors, plan, work, lwork);
    if (isDone) InterchangeColumns(n, a, lda, ipiv, plan.threads);
  });
  return isDone;
}

template <class T>
void Getri(const int* n, T* a, const int* lda, const int* ipiv, T* work, const int* lwork,
           int* info) {
  if (!CheckGetri(n, a, lda, ipiv, work, lwork, info)) return;
  if (*lwork != -1 && *n > 0) {
    *info = FirstZeroOnDiagonal(*n, a, *lda);
    if (*info != 0) return;
    const AloneIfShort scope(WorkOnSquare<T>(*n, 2.0 / 3));
    const auto plan = PlanInverse<T>(*n, GetriTilesTold<T>);
    // Tiles would spread an infinite reciprocal over its row.
    const bool isTiled = plan && !HasInfiniteReciprocal(View<T>{a, *n, *n, *lda});
    const bool isDone = isTiled ? GetriThreaded(*n, a, *lda, ipiv, work, *lwork, *plan)
                                : GetriAlone(*n, a, *lda, ipiv, work, *lwork);
    if (!isDone) fortran::getri_netlib<T>(n, a, lda, ipiv, work, lwork, info);
  }
  *work = WorkspaceAnswer<T>(GetriWorkspace<T>(*n));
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
