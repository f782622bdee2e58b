// ?POTRI: the inverse of a positive definite matrix from its Cholesky factor U. With X = U^-1 it is
// X X^H, and one pass over the columns of X makes both, by tiles:
//
//     for k = 0, 1, ...
//       X(k,k) = U(k,k)^-1
//       X(i,k) = S(i,k) U(k,k)^-1           for i < k
//       S(i,j) = S(i,j) - X(i,k) U(k,j)     for i <= k < j
//       A(i,j) = A(i,j) + X(i,k) X(j,k)^H   for i <= j <= k
//
// U, then S, X and the inverse A follow each other in the same tile, so the steps read copies.
// PotriTaskDag hands them out to threads. A factor L is the same with U seen where L^H is.

#include "lapack/cholesky/potri.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/reference.h"
#include "lapack/cholesky/potri_graph.h"
#include "lapack/cholesky/potri_tile.h"
#include "lapack/cholesky/potri_tuning.h"
#include "lapack/cholesky/upper_tiles.h"
#include "qlapack.h"
#include "tiles/matrix.h"
#include "tiles/triangular_inverse.h"

namespace qlapack {
namespace {

/// What the steps in work multiply, as packed copies: A holds other numbers by then. In step k,
/// tile (i, j) gets the product of X(i,k) and either U(k,j) or X(j,k)^H.
template <class T>
class StepCopies {
 public:
  using Factor = View<const T>;

  StepCopies(int blocks, int nb, int window)
      : perStep_(2 * std::int64_t{blocks} + 2),
        window_(window),
        tile_(std::int64_t{nb} * nb),
        room_(AllocateBuffer<T>(window * perStep_ * tile_)),
        factors_(AllocateBuffer<Factor>(window * perStep_)) {}
  bool IsAllocated() const { return room_ != nullptr && factors_ != nullptr; }

  const Factor& Left(int i, int k) const { return factors_[Place(k, 2 * i)]; }
  const Factor& Right(int k, int j) const { return factors_[Place(k, 2 * j + 1)]; }

  void KeepLeft(int i, int k, const Factor& x, const View<T>& c) const {
    const std::int64_t place = Place(k, 2 * i);
    factors_[place] = PackLeftFactor(x, c, RoomAt(place));
  }
  void KeepRight(int k, int j, const Factor& x, const View<T>& c) const {
    const std::int64_t place = Place(k, 2 * j + 1);
    factors_[place] = PackRightFactor(x, c, RoomAt(place));
  }

  /// Room for U(k,k) and for X(k,k), which are not packed.
  T* RoomForDiagonal(int k) const { return RoomAt(Place(k, perStep_ - 2)); }
  T* RoomForInverse(int k) const { return RoomAt(Place(k, perStep_ - 1)); }

 private:
  std::int64_t Place(int k, std::int64_t inStep) const { return k % window_ * perStep_ + inStep; }
  T* RoomAt(std::int64_t place) const { return room_.get() + place * tile_; }

  const std::int64_t perStep_;
  const int window_;
  const std::int64_t tile_;
  const Buffer<T> room_;
  const Buffer<Factor> factors_;
};

template <class T>
class Inversion {
 public:
  Inversion(Triangle triangle, int n, T* a, int lda, int nb, int window)
      : triangle_(triangle),
        nb_(nb),
        a_(triangle, n, a, lda, nb),
        copies_(a_.Blocks(), nb, window) {}
  bool IsAllocated() const { return copies_.IsAllocated(); }

  void Run(const PotriTask& task) const {
    const auto [work, i, j, k, steps] = task;
    if (work == PotriWork::Solve) return i == j ? Invert(j) : Solve(i, j);
    if (work == PotriWork::Sum && k == i) copies_.KeepRight(i, j, a_.At(i, j), a_.At(i, j));
    for (int step = k; step < k + steps; ++step) Multiply(work, i, j, step);
  }

 private:
  /// X(j,j) = U(j,j)^-1. The tile itself stays as it is: its first product takes its place.
  void Invert(int j) const {
    const View<T> u = a_.At(j, j);
    const char* const part = fortran::Letter(triangle_);
    T* const x = copies_.RoomForInverse(j);
    std::fill_n(x, std::int64_t{nb_} * u.columns, T(0));
    CopyTile(part, u.rows, u.columns, u.data, u.ld, copies_.RoomForDiagonal(j), nb_);
    CopyTile(part, u.rows, u.columns, u.data, u.ld, x, nb_);
    InvertTile(triangle_, u.rows, x, nb_);
    KeepX(j, j, {x, u.rows, u.columns, nb_, u.isAdjoint});
  }

  /// X(i,j) = A(i,j) U(j,j)^-1.
  void Solve(int i, int j) const {
    const View<T> x = a_.At(i, j);
    const View<T> u = {copies_.RoomForDiagonal(j), x.columns, x.columns, nb_, x.isAdjoint};
    qlapack::Solve(Triangle::Lower, u.Adjoint(), x.Adjoint());
    KeepX(i, j, x);
  }

  void KeepX(int i, int j, const View<T>& x) const {
    copies_.KeepLeft(i, j, x, a_.At(i, j));
    copies_.KeepRight(j, i, x.Adjoint(), a_.At(i, j));
  }

  void Multiply(PotriWork work, int i, int j, int k) const {
    const View<T> tile = a_.At(i, j);
    const View<const T>& left = copies_.Left(i, k);
    const View<const T>& right = copies_.Right(k, j);
    const T alpha = work == PotriWork::Sum ? -1 : 1;
    const T beta = k != (work == PotriWork::Sum ? i : j);
    if (i < j) return qlapack::Multiply(alpha, left, right, beta, tile);
    MultiplyToTriangle(Triangle::Upper, alpha, left, right, beta, tile);
    for (int c = 0; c < tile.columns; ++c) {  // rounding may leave an imaginary part
      T& x = tile.data[c * (std::int64_t{tile.ld} + 1)];
      x = std::real(x);
    }
  }

  const Triangle triangle_;
  const int nb_;
  const UpperTiles<T> a_;
  const StepCopies<T> copies_;
};

template <class T>
void Potri(const char* uplo, const int* n, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("POTRI", info, {uplo, n, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (isValid) *info = FirstZeroOnDiagonal(*n, a, *lda);
  if (!isValid || *info != 0) return;

  const TileTuning plan = PlanPotri<T>(*n);
  const Triangle triangle = TriangleOf(uplo);
  const bool isDone = (plan.threads > 1 && PotriThreaded(triangle, *n, a, *lda, plan)) ||
                      InvertFactor(View<T>{a, *n, *n, *lda, triangle == Triangle::Lower});
  if (!isDone) fortran::potri_netlib<T>(uplo, n, a, lda, info, 1);
}

}  // namespace

template <class T>
bool PotriThreaded(Triangle triangle, int n, T* a, int lda, const TileTuning& plan) {
  const int blocks = (n + plan.tileOrder - 1) / plan.tileOrder;
  const int window = std::min(plan.window, blocks);
  const Inversion<T> inversion(triangle, n, a, lda, plan.tileOrder, window);
  PotriTaskDag graph(blocks, window);
  if (!inversion.IsAllocated() || !graph.IsAllocated()) return false;
  WorkOn(graph, plan.threads, [&](const PotriTask& task) { inversion.Run(task); });
  return true;
}

}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                        \
  template bool qlapack::PotriThreaded(Triangle, int, T*, int, const TileTuning&);       \
  void letter##potri_(const char* uplo, const int* n, T* a, const int* lda, int* info) { \
    qlapack::Potri(uplo, n, a, lda, info);                                               \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
