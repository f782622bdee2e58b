#include "lapack/cholesky/potrf_threaded.h"

#include <algorithm>

#include "frame/lapack.h"
#include "frame/reference.h"
#include "lapack/cholesky/potrf_graph.h"

namespace qlapack {
namespace {

/// The matrix as the task graph sees it: tiles (i, j), i <= j. Those of a lower triangle are
/// mirrored.
template <class T>
class Tiles {
 public:
  Tiles(Triangle triangle, int n, int nb, T* a, int lda)
      : triangle_(triangle), n_(n), nb_(nb), a_(a), lda_(lda) {}

  int Count() const { return (n_ + nb_ - 1) / nb_; }

  /// Returns INFO of a diagonal tile's factorization, else 0.
  int Run(const PotrfTask& task) const {
    const auto [i, j, k] = task;
    if (k == i && i == j) return lapack::Potrf2(triangle_, Order(i), At(i, i), lda_);
    if (k == i) {
      Solve(k, j);
    } else if (i == j) {
      UpdateDiagonal(j, k);
    } else {
      Update(i, j, k);
    }
    return 0;
  }

 private:
  bool IsUpper() const { return triangle_ == Triangle::Upper; }
  int Order(int j) const { return std::min(nb_, n_ - j * nb_); }

  T* At(std::int64_t i, std::int64_t j) const {
    if (!IsUpper()) std::swap(i, j);
    return a_ + (i + j * lda_) * nb_;
  }

  /// U(k,j) = U(k,k)^-H A(k,j), or L(j,k) = A(j,k) L(k,k)^-H.
  void Solve(int k, int j) const {
    const bool isUpper = IsUpper();
    blas::Trsm(isUpper ? Side::Left : Side::Right, triangle_, kAdjoint<T>, Diagonal::NonUnit,
               isUpper ? nb_ : Order(j), isUpper ? Order(j) : nb_, T(1), At(k, k), lda_, At(k, j),
               lda_);
  }

  /// A(j,j) -= U(k,j)^H U(k,j), or L(j,k) L(j,k)^H.
  void UpdateDiagonal(int j, int k) const {
    blas::Herk(triangle_, IsUpper() ? kAdjoint<T> : Op::None, Order(j), nb_, Real<T>(-1), At(k, j),
               lda_, Real<T>(1), At(j, j), lda_);
  }

  /// A(i,j) -= U(k,i)^H U(k,j), or A(j,i) -= L(j,k) L(i,k)^H.
  void Update(int i, int j, int k) const {
    if (IsUpper()) {
      blas::Gemm(kAdjoint<T>, Op::None, nb_, Order(j), nb_, T(-1), At(k, i), lda_, At(k, j), lda_,
                 T(1), At(i, j), lda_);
    } else {
      blas::Gemm(Op::None, kAdjoint<T>, Order(j), nb_, nb_, T(-1), At(k, j), lda_, At(k, i), lda_,
                 T(1), At(i, j), lda_);
    }
  }

  const Triangle triangle_;
  const int n_;
  const int nb_;
  T* const a_;
  const std::int64_t lda_;
};

}  // namespace

template <class T>
int PotrfThreaded(Triangle triangle, int n, int nb, T* a, int lda, int threads) {
  const Tiles<T> tiles(triangle, n, nb, a, lda);
  PotrfTaskDag graph(tiles.Count());
  int info = 0;
  if (!graph.IsAllocated()) {
    fortran::potrf_netlib<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
    return info;
  }

#pragma omp parallel num_threads(threads)
  WorkOn(graph, [&](const PotrfTask& task) {
    const int failed = tiles.Run(task);
    if (failed == 0) return;
    info = task.k * nb + failed;  // only ever once: no later diagonal tile gets ready after Stop
    graph.Stop();
  });
  return info;
}

#define QLAPACK_DEFINE(letter, T) template int PotrfThreaded(Triangle, int, int, T*, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
