#include "teams/gemm_team.h"

#include "gemm/gemm.h"
#include "threads/threads.h"

namespace qlapack {

template <class T>
void GemmSliceTeam(const Team& team, Op opA, Op opB, int m, int n, int k, T alpha, const T* a,
                   int lda, const T* b, int ldb, T beta, T* c, int ldc) {
  const Range rows = ShareInUnits(m, GemmRegisterBlockM<T>(), team.members, team.rank);
  if (rows.Count() == 0) return;
  const std::int64_t firstOfA = rows.begin * (opA == Op::None ? 1 : std::int64_t{lda});
  GemmComputeWrapper(kPackedNone, TransCodeOf(opA), TransCodeOf(opB), rows.Count(), n, k,
                     a + firstOfA, lda, b, ldb, c + rows.begin, ldc, alpha, beta);
}

template <class T>
void GemmSliceThreaded(const char* transA, const char* transB, const int* m, const int* n,
                       const int* k, const T* alpha, const T* a, const int* lda, const T* b,
                       const int* ldb, const T* beta, T* c, const int* ldc) {
  OnWorkers(OrvGetMaxThreads(), [&](int member, int members) {
    GemmSliceTeam(Team{members, member}, OpOf(transA), OpOf(transB), *m, *n, *k, *alpha, a, *lda, b,
                  *ldb, *beta, c, *ldc);
  });
}

#define QLAPACK_DEFINE(letter, T)                                                                  \
  template void GemmSliceTeam(const Team&, Op, Op, int, int, int, T, const T*, int, const T*, int, \
                              T, T*, int);                                                         \
  template void GemmSliceThreaded(const char*, const char*, const int*, const int*, const int*,    \
                                  const T*, const T*, const int*, const T*, const int*, const T*,  \
                                  T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
