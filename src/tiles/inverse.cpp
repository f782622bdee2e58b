// The inverse of L U. With X = U^-1 and W = L^-1 it is X W, and one pass over the columns of X and
// the rows of W makes all three, by tiles:
//
//     for k = 0, 1, ...
//       X(k,k) = U(k,k)^-1                    W(k,k) = L(k,k)^-1
//       X(i,k) = S(i,k) U(k,k)^-1             W(k,i) = L(k,k)^-1 S(k,i)           for i < k
//       S(i,j) = S(i,j) - X(i,k) U(k,j)       S(j,i) = S(j,i) - L(j,k) W(k,i)     for i <= k < j
//       A(i,j) = A(i,j) + X(i,k) W(k,j)                                           for i, j <= k
//
// The factors, then S, X or W, and the inverse A follow each other in the same tile, so the steps
// read copies. InverseTaskDag hands them out to threads. For the inverse of U^H U the left side
// says it all: W = X^H.

#include "tiles/inverse.h"

#include <algorithm>
#include <functional>

#include "frame/buffer.h"
#include "tiles/inverse_graph.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// What the steps in work multiply, as packed copies. In step k, tile (i, j) gets the product of
/// Left(i,k), which is X or L, and Right(k,j), which is W or U.
template <class T>
class StepCopies {
 public:
  using Factor = View<const T>;

  StepCopies(int blocks, const TileTuning& plan, T* work, std::int64_t count)
      : perStep_(2 * std::int64_t{blocks} + 3),
        window_(std::min(plan.window, blocks)),
        tile_(std::int64_t{plan.tileOrder} * plan.tileOrder),
        own_(count < Size() ? AllocateBuffer<T>(Size()) : nullptr),
        room_(count < Size() ? own_.get() : work),
        factors_(AllocateBuffer<Factor>(window_ * perStep_)) {}
  bool IsAllocated() const { return room_ != nullptr && factors_ != nullptr; }
  int Window() const { return window_; }

  const Factor& Left(int i, int k) const { return factors_[Place(k, 2 * i)]; }
  const Factor& Right(int k, int j) const { return factors_[Place(k, 2 * j + 1)]; }

  /// Keeps x for products that go into tiles that are seen as c is.
  void KeepLeft(int i, int k, const Factor& x, const View<T>& c) const {
    const std::int64_t place = Place(k, 2 * i);
    factors_[place] = PackLeftFactor(x, c, RoomAt(place));
  }
  void KeepRight(int k, int j, const Factor& x, const View<T>& c) const {
    const std::int64_t place = Place(k, 2 * j + 1);
    factors_[place] = PackRightFactor(x, c, RoomAt(place));
  }

  /// Room for U(k,k), L(k,k) and the inverse of either, which are not packed.
  T* RoomForU(int k) const { return RoomAt(Place(k, perStep_ - 3)); }
  T* RoomForL(int k) const { return RoomAt(Place(k, perStep_ - 2)); }
  T* RoomForInverse(int k) const { return RoomAt(Place(k, perStep_ - 1)); }

 private:
  std::int64_t Size() const { return window_ * perStep_ * tile_; }
  std::int64_t Place(int k, std::int64_t inStep) const { return k % window_ * perStep_ + inStep; }
  T* RoomAt(std::int64_t place) const { return room_ + place * tile_; }

  const std::int64_t perStep_;
  const int window_;
  const std::int64_t tile_;
  const Buffer<T> own_;
  T* const room_;
  const Buffer<Factor> factors_;
};

/// The upper triangle of a tile, as it is seen, in a tile of zeros.
template <class T>
View<T> CopyUpper(const View<T>& u, T* room) {
  const View<T> copy = {room, u.rows, u.columns, u.rows, u.isAdjoint};
  for (std::int64_t j = 0; j < u.columns; ++j, room += u.rows) {
    const T* const column = u.data + j * u.ld;
    const std::int64_t begin = u.isAdjoint ? j : 0;
    const std::int64_t end = u.isAdjoint ? u.rows : j + 1;
    std::fill_n(room, u.rows, T());
    std::copy(column + begin, column + end, room + begin);
  }
  return copy;
}

template <class T>
void SetDiagonal(const View<T>& a, T x) {
  for (std::int64_t j = 0; j < a.columns; ++j) a.data[j * (a.ld + 1)] = x;
}

template <class T>
class Inversion {
 public:
  Inversion(Factors factors, const View<T>& a, int nb, const StepCopies<T>& copies)
      : isHermitian_(factors == Factors::Hermitian), a_(a), nb_(nb), copies_(copies) {}

  void Run(const InverseTask& task) const {
    const auto [work, i, j, k, steps] = task;
    if (work == InverseWork::Solve) return i == j ? InvertFactors(j) : SolveFor(i, j);
    if (work == InverseWork::Sum && k == std::min(i, j)) KeepFactor(i, j);
    for (int step = k; step < k + steps; ++step) Multiply(work, i, j, step);
  }

 private:
  int Order(int i) const { return std::min(nb_, a_.rows - i * nb_); }
  View<T> Tile(std::int64_t i, std::int64_t j) const {
    return a_.Block(i * nb_, j * nb_, Order(i), Order(j));
  }

  void KeepFactor(int i, int j) const {
    const View<T> tile = Tile(i, j);
    i < j ? copies_.KeepRight(i, j, tile, tile) : copies_.KeepLeft(i, j, tile, tile);
  }

  /// The tile itself stays as it is: its first product takes its place.
  void InvertFactors(int k) const {
    const View<T> tile = Tile(k, k);
    CopyUpper(tile, copies_.RoomForU(k));
    const View<T> x = CopyUpper(tile, copies_.RoomForInverse(k));
    InvertUpper(x);
    copies_.KeepLeft(k, k, x, tile);
    if (isHermitian_) return copies_.KeepRight(k, k, x.Adjoint(), tile);

    SetDiagonal(CopyUpper(tile.Adjoint(), copies_.RoomForL(k)), T(1));
    const View<T> w = CopyUpper(tile.Adjoint(), copies_.RoomForInverse(k));
    SetDiagonal(w, T(1));
    InvertUpper(w);
    copies_.KeepRight(k, k, w.Adjoint(), tile);
  }

  /// X(i,j) = S(i,j) U(j,j)^-1, or W(i,j) = L(i,i)^-1 S(i,j).
  void SolveFor(int i, int j) const {
    const View<T> x = Tile(i, j);
    if (i > j) {
      const View<T> l = {copies_.RoomForL(i), x.rows, x.rows, x.rows};
      Solve(Triangle::Lower, l, x);
      return copies_.KeepRight(i, j, x, x);
    }
    const View<T> u = {copies_.RoomForU(j), x.columns, x.columns, x.columns, x.isAdjoint};
    Solve(Triangle::Lower, u.Adjoint(), x.Adjoint());
    copies_.KeepLeft(i, j, x, x);
    if (isHermitian_) copies_.KeepRight(j, i, x.Adjoint(), x);
  }

  void Multiply(InverseWork work, int i, int j, int k) const {
    const View<T> tile = Tile(i, j);
    const View<const T>& left = copies_.Left(i, k);
    const View<const T>& right = copies_.Right(k, j);
    const T alpha = work == InverseWork::Sum ? -1 : 1;
    const T beta = k != (work == InverseWork::Sum ? std::min(i, j) : std::max(i, j));
    if (i < j || !isHermitian_) return qlapack::Multiply(alpha, left, right, beta, tile);
    MultiplyToTriangle(Triangle::Upper, alpha, left, right, beta, tile);
    for (int c = 0; c < tile.columns; ++c) {  // rounding may leave an imaginary part
      T& x = tile.data[c * (std::int64_t{tile.ld} + 1)];
      x = std::real(x);
    }
  }

  const bool isHermitian_;
  const View<T> a_;
  const int nb_;
  const StepCopies<T>& copies_;
};

/// Solves for the identity, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(const View<T>& u) {
  const int n = u.rows;
  T inverse[kLeaf * kLeaf] = {};
  for (int j = 0; j < n; ++j) inverse[j + j * kLeaf] = T(1);
  TileTrsm(Side::Left, u.isAdjoint ? Triangle::Lower : Triangle::Upper, Op::None, Diagonal::NonUnit,
           n, n, u.data, u.ld, inverse, kLeaf);
  for (std::int64_t j = 0; j < n; ++j) {
    const int begin = u.isAdjoint ? j : 0;
    const int end = u.isAdjoint ? n : j + 1;
    std::copy(inverse + begin + j * kLeaf, inverse + end + j * kLeaf, u.data + begin + j * u.ld);
  }
}

template <class T>
void Negate(const View<T>& a) {
  if (a.isAdjoint) return Negate(a.Adjoint());
  for (std::int64_t j = 0; j < a.columns; ++j) {
    T* const column = a.data + j * a.ld;
    std::transform(column, column + a.rows, column, std::negate<>());
  }
}

}  // namespace

template <class T>
bool InvertByTiles(Factors factors, const View<T>& a, const TileTuning& plan, T* work,
                   std::int64_t count) {
  const int blocks = (a.rows + plan.tileOrder - 1) / plan.tileOrder;
  const StepCopies<T> copies(blocks, plan, work, count);
  InverseTaskDag graph(blocks, copies.Window(), factors == Factors::Hermitian);
  if (!copies.IsAllocated() || !graph.IsAllocated()) return false;
  const Inversion<T> inversion(factors, a, plan.tileOrder, copies);
  WorkOn(graph, plan.threads, [&](const InverseTask& task) { inversion.Run(task); });
  return true;
}

/// In halves: the inverse of (U V; 0 W) is (U^-1 -U^-1 V W^-1; 0 W^-1).
template <class T>
void InvertUpper(const View<T>& u) {
  constexpr int kLeaf = 16;
  if (u.rows <= kLeaf) return InvertLeaf<kLeaf>(u);
  const int head = ShareInUnits(u.rows, kLeaf, 2, 0).Count();
  const int tail = u.rows - head;
  const View<T> first = u.Block(0, 0, head, head);
  const View<T> corner = u.Block(0, head, head, tail);
  const View<T> second = u.Block(head, head, tail, tail);
  Negate(corner);
  Solve(Triangle::Upper, first, corner);
  Solve(Triangle::Lower, second.Adjoint(), corner.Adjoint());
  InvertUpper(first);
  InvertUpper(second);
}

#define QLAPACK_DEFINE(letter, T)                                                            \
  template bool InvertByTiles(Factors, const View<T>&, const TileTuning&, T*, std::int64_t); \
  template void InvertUpper(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
