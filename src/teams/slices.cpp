/*
 * Splits triangular products, copies and an in-place adjoint into pieces that threads can do
 * without waiting for each other. Each piece is a set of rows or columns chosen so that no two
 * members write the same element, while the factor or source is shared and only read. The team
 * forms work inside a region that the caller has opened and don't wait at the end; the threaded
 * forms open one themselves.
 */
#include "teams/slices.h"

#include "frame/buffer.h"
#include "frame/workspace.h"
#include "gemm/gemm.h"
#include "matcopy/matcopy.h"
#include "teams/blas.h"

namespace qlapack {
namespace {

/// The rows or columns of a member, in units of the matrix product's tile. A few aren't shared.
template <class T>
Range LinesOf(const Team& team, bool areRows, int count) {
  // Up to 8 lines all go to the leader and the others get an empty range; from 9 on they are
  // shared.
  constexpr int kFew = 8;
  if (count <= kFew) return {0, team.IsLeader() ? count : 0};
  return TeamSliceRule(count, areRows ? GemmRegisterBlockM<T>() : GemmRegisterBlockN<T>(), team);
}

/// Makes the first column of a square matrix the adjoint of its first row, and the other way round.
template <class T>
void SwapFirstLines(int n, T* a, std::int64_t lda, T* room) {
  // Both lines hold the diagonal element a[0]. The saved copy is written last, so 1+2i ends as
  // 1-2i, conjugated once and not twice.
  for (int i = 0; i < n; ++i) room[i] = Conj(a[i]);
  for (int i = 0; i < n; ++i) a[i] = Conj(a[i * lda]);
  for (int i = 0; i < n; ++i) a[i * lda] = room[i];
}

}  // namespace

template <class T>
void TrmmSliceTeam(const Team& team, Side side, Triangle triangle, Op op, Diagonal diagonal, int m,
                   int n, T alpha, const T* a, int lda, T* b, int ldb) {
  // With A on the right each row of B is transformed by itself, with A on the left each column. So
  // a slice of B needs the whole of A but nothing from the other slices.
  const bool byRows = side == Side::Right;
  const Range mine = LinesOf<T>(team, byRows, byRows ? m : n);
  if (mine.Count() == 0) return;
  blas::Trmm(side, triangle, op, diagonal, byRows ? mine.Count() : m, byRows ? n : mine.Count(),
             alpha, a, lda, b + mine.begin * (byRows ? 1 : ldb), ldb);
}

template <class T>
void TrmmSliceThreaded(const char* side, const char* uplo, const char* trans, const char* diag,
                       const int* m, const int* n, const T* alpha, const T* a, const int* lda, T* b,
                       const int* ldb) {
  // The slices follow from `members`, the number that the region reports, not from the number of
  // threads asked for.
  OnWorkers(AskThreads(), [&](int member, int members) {
    TrmmSliceTeam(Team{members, member}, IsOneOf(side, "L") ? Side::Left : Side::Right,
                  TriangleOf(uplo), OpOf(trans),
                  IsOneOf(diag, "U") ? Diagonal::Unit : Diagonal::NonUnit, *m, *n, *alpha, a, *lda,
                  b, *ldb);
  });
}

template <class T>
void OmatcopySliceTeam(const Team& team, const char* ordering, const char* trans, int rows,
                       int cols, T alpha, const T* a, int lda, T* b, int ldb) {
  // The slicing below counts on columns being contiguous, so the leader copies a matrix in row
  // order alone.
  if (IsOneOf(ordering, "R")) {
    if (team.IsLeader()) Omatcopy(ordering, trans, &rows, &cols, &alpha, a, &lda, b, &ldb);
    return;
  }
  const bool byRows = !IsOneOf(trans, "NR");  // of A
  const Range mine = LinesOf<T>(team, byRows, byRows ? rows : cols);
  (byRows ? rows : cols) = mine.Count();
  // The start in B moves by whole columns in both cases: without transposition column j of A goes
  // to column j of B, with it row i of A becomes column i.
  Omatcopy(ordering, trans, &rows, &cols, &alpha, a + mine.begin * (byRows ? 1 : lda), &lda,
           b + mine.begin * ldb, &ldb);
}

template <class T>
void OmatcopySliceThreaded(const char* ordering, const char* trans, const int* rows,
                           const int* cols, const T* alpha, const T* a, const int* lda, T* b,
                           const int* ldb) {
  OnWorkers(AskThreads(), [&](int member, int members) {
    OmatcopySliceTeam(Team{members, member}, ordering, trans, *rows, *cols, *alpha, a, *lda, b,
                      *ldb);
  });
}

template <class T>
void TransposeInPlaceThreaded(int n, T* a, int lda, T* work, int lwork, int threads) {
  // One line of n elements for each thread, counted in 64 bits. The query with lwork = -1 must be
  // answered before the length is compared, or it would pass for a short workspace.
  const std::int64_t needed = std::int64_t{threads} * n;
  if (lwork == -1) {
    work[0] = WorkspaceAnswer<T>(needed);
    return;
  }
  // Declared out here so that the memory lives until the workers are done with it.
  Buffer<T> own;
  if (lwork < needed) {
    own = AllocateBuffer<T>(needed);
    if (!own) {
      // Without memory for the lines, a single call on the calling thread does the same conjugate
      // transposition.
      const T one = 1;
      return Imatcopy("C", "C", &n, &n, &one, a, &lda, &lda);
    }
    work = own.get();
  }
  OnWorkers(threads, [&](std::int64_t member, int members) {
    // The lines get shorter and shorter, so they are dealt in turn.
    for (std::int64_t i = member; i < n; i += members) {
      SwapFirstLines(n - i, a + i + i * lda, lda, work + member * n);
    }
  });
}

#define QLAPACK_DEFINE(letter, T)                                       \
  template decltype(TrmmSliceTeam<T>) TrmmSliceTeam<T>;                 \
  template decltype(TrmmSliceThreaded<T>) TrmmSliceThreaded<T>;         \
  template decltype(OmatcopySliceTeam<T>) OmatcopySliceTeam<T>;         \
  template decltype(OmatcopySliceThreaded<T>) OmatcopySliceThreaded<T>; \
  template decltype(TransposeInPlaceThreaded<T>) TransposeInPlaceThreaded<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
