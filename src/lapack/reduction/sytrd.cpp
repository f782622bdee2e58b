// ?SYTRD, ?HETRD: the reduction of a Hermitian matrix to real tridiagonal form.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "lapack/reduction/sytrd_team.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "qlapack.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

template <class T>
bool CheckSytrd(const char* uplo, const int* n, const T* a, const int* lda, const Real<T>* d,
                const Real<T>* e, const T* tau, const T* work, const int* lwork, int* info) {
  return CheckWithWorkspace<T>(
      kIsComplex<T> ? "HETRD" : "SYTRD", lwork,
      {{9, lwork}, {8, work}, {1, uplo}, {2, n}, {4, lda}}, {{3, a}, {5, d}, {6, e}, {7, tau}},
      info, [&](bool isQuery) {
        if (!IsOneOf(uplo, "UL")) return 1;
        return *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : *lwork < 1 && !isQuery ? 9 : 0;
      });
}

template <class T>
void Sytrd(const char* uplo, const int* n, T* a, const int* lda, Real<T>* d, Real<T>* e, T* tau,
           T* work, const int* lwork, int* info) {
  if (!CheckSytrd(uplo, n, a, lda, d, e, tau, work, lwork, info)) return;
  const int threads = OrvGetMaxThreads();
  if (*n > LargestReferenceOrder<T>()) {
    const T workspace = WorkspaceAnswer<T>(SytrdWorkspace<T>(*n, threads));
    const int used = SytrdTune<T>(*n, threads).threads;
    if (*lwork == -1 ||
        SytrdByTeam(TriangleOf(uplo), *n, a, *lda, d, e, tau, PlanSytrd(*n, used))) {
      *work = workspace;
      return;
    }
  }
  fortran::sytrd_netlib<T>(uplo, n, a, lda, d, e, tau, work, lwork, info, 1);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(name, T)                                                        \
  void name(const char* uplo, const int* n, T* a, const int* lda, qlapack::Real<T>* d, \
            qlapack::Real<T>* e, T* tau, T* work, const int* lwork, int* info) {       \
    qlapack::Sytrd(uplo, n, a, lda, d, e, tau, work, lwork, info);                     \
  }
QLAPACK_DEFINE(ssytrd_, float)
QLAPACK_DEFINE(dsytrd_, double)
QLAPACK_DEFINE(chetrd_, std::complex<float>)
QLAPACK_DEFINE(zhetrd_, std::complex<double>)
#undef QLAPACK_DEFINE
