/*
 * Shares one matrix product among a team in two ways: by rows of C, where members write separate
 * parts and need nothing from each other, or by the inner dimension, where they first build
 * partial products and then sum them behind a barrier. The threaded forms take pointer arguments
 * as the BLAS does, open the team and have one plain gemm call to fall back on. Neither team form
 * waits at its end, so a caller must do so before it relies on the whole of C.
 */
#include "teams/gemm_team.h"

#include "frame/buffer.h"
#include "gemm/gemm.h"
#include "teams/blas.h"

namespace qlapack {
namespace {

/// Where op(X) has its element (i, j).
template <class T>
const T* ElementOf(Op op, const T* x, int ld, std::int64_t i, std::int64_t j) {
  // A transposed operand is stored with its indices exchanged. Only the start moves here, for the
  // BLAS still gets the op; 64-bit indices keep the offset from overflowing an int.
  return x + (op == Op::None ? i + j * ld : j + i * ld);
}

}  // namespace

template <class T>
void GemmSliceTeam(const Team& team, Op opA, Op opB, int m, int n, int k, T alpha, const T* a,
                   int lda, const T* b, int ldb, T beta, T* c, int ldc) {
  const Range rows = TeamSliceRule(m, GemmRegisterBlockM<T>(), team);
  if (rows.Count() == 0) return;
  blas::Gemm<T>(opA, opB, rows.Count(), n, k, alpha, ElementOf(opA, a, lda, rows.begin, 0), lda, b,
                ldb, beta, c + rows.begin, ldc);
}

template <class T>
void GemmSplitKTeam(TeamBarrierArea* barrier, const Team& team, Op opA, Op opB, int m, int n, int k,
                    T alpha, const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc,
                    T* room, int ldRoom) {
  // With 4 members and k = 2 only ranks 0 and 1 multiply; ranks 2 and 3 still join the wait and
  // the summing.
  const int working = std::min(team.members, k);
  const auto productOf = [&](std::int64_t rank) { return room + rank * n * ldRoom; };
  const auto multiplySlice = [&](T scale, T* to, int ld) {
    const Range inner = TeamSliceRule(k, kInnerUnit<T>, team);
    blas::Gemm<T>(opA, opB, m, n, inner.Count(), alpha, ElementOf(opA, a, lda, 0, inner.begin), lda,
                  ElementOf(opB, b, ldb, inner.begin, 0), ldb, scale, to, ld);
  };
  // The leader writes straight into C and applies beta there, once, so block 0 of `room` stays
  // unused. The others scale by 0, which keeps the BLAS from reading what their blocks held
  // before.
  if (team.IsLeader()) {
    multiplySlice(beta, c, ldc);
  } else if (team.rank < working) {
    multiplySlice(0, productOf(team.rank), ldRoom);
  }
  if (team.members == 1) return;
  // The sums read the blocks of other members and add to the leader's result, so all products must
  // be finished first.
  BarrierWait(barrier, team.rank);

  const Range columns = TeamSliceRule(n, GemmRegisterBlockN<T>(), team);
  // Each member adds in columns of its own, so no two write the same element of C.
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    for (int rank = 1; rank < working; ++rank) {
      const T* const product = productOf(rank);
      for (int i = 0; i < m; ++i) c[i + j * ldc] += product[i + j * ldRoom];
    }
  }
}

template <class T>
void GemmSliceThreaded(const char* transA, const char* transB, const int* m, const int* n,
                       const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                       const int* ldb, const T* beta, T* c, const int* ldc) {
  OnFullTeam(
      AskThreads(),
      [&](TeamBarrierArea*, const Team& team) {
        GemmSliceTeam(team, OpOf(transA), OpOf(transB), *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta,
                      c, *ldc);
      },
      [&] {
        fortran::gemm<T>(transA, transB, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 1, 1);
      });
}

template <class T>
void GemmSplitKThreaded(const char* transA, const char* transB, const int* m, const int* n,
                        const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                        const int* ldb, const T* beta, T* c, const int* ldc) {
  const auto byBlas = [&] {
    fortran::gemm<T>(transA, transB, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 1, 1);
  };
  const int threads = AskThreads();
  // Allocated before the region opens, so that a failure can still hand the untouched product to
  // the BLAS.
  const Buffer<T> room = AllocateBuffer<T>(std::int64_t{threads} * *m * *n);
  if (!room) return byBlas();
  const auto together = [&](TeamBarrierArea* barrier, const Team& team) {
    GemmSplitKTeam(barrier, team, OpOf(transA), OpOf(transB), *m, *n, *k, *alpha, a, *lda, b, *ldb,
                   *beta, c, *ldc, room.get(), *m);
  };
  OnFullTeam(threads, together, byBlas);
}

#define QLAPACK_DEFINE(letter, T)                               \
  template decltype(GemmSliceTeam<T>) GemmSliceTeam<T>;         \
  template decltype(GemmSplitKTeam<T>) GemmSplitKTeam<T>;       \
  template decltype(GemmSliceThreaded<T>) GemmSliceThreaded<T>; \
  template decltype(GemmSplitKThreaded<T>) GemmSplitKThreaded<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
