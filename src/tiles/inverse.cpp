// The inverse of L U. With X = -U^-1 and W = -L^-1 it is X W, and one pass over the columns of X
// and the rows of W makes all three, by tiles. V = -U and M = -L on the diagonal:
//
//     for k = 0, 1, ...
//       X(i,k) = S(i,k) V(k,k)^-1             W(k,i) = M(k,k)^-1 S(k,i)           for i < k
//       S(k,j) = V(k,k)^-1 U(k,j)             S(j,k) = L(j,k) M(k,k)^-1           for k < j
//       S(i,j) = S(i,j) + X(i,k) U(k,j)       S(j,i) = S(j,i) + L(j,k) W(k,i)     for i < k < j
//       A(i,k) = X(i,k) M(k,k)^-1             A(k,i) = V(k,k)^-1 W(k,i)           for i < k
//       A(k,k) = V(k,k)^-1 M(k,k)^-1
//       A(i,j) = A(i,j) + X(i,k) W(k,j)                                           for i, j < k
//
// The factors, then S, X or W, and the inverse A follow each other in the same tile, so the steps
// read copies. InverseTaskDag hands them out to threads. For the inverse of U^H U the left side
// says it all: W = X^H and M = V^H.

#include "tiles/inverse.h"

#include <algorithm>
#include <functional>

#include "frame/buffer.h"
#include "tiles/inverse_graph.h"
#include "tiles/matrix.h"
#include "vectors/elements.h"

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

  /// Room for the corners V, M and X, none of which are packed.
  T* RoomForV(int k) const { return RoomAt(Place(k, perStep_ - 3)); }
  T* RoomForM(int k) const { return RoomAt(Place(k, perStep_ - 2)); }
  T* RoomForX(int k) const { return RoomAt(Place(k, perStep_ - 1)); }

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

/// Sets the upper triangle of a tile, as it is seen, to what `change` makes of that of A.
template <class T, class Change>
void SetUpper(const View<T>& c, const View<T>& a, Change change) {
  for (std::int64_t j = 0; j < a.columns; ++j) {
    const std::int64_t begin = a.isAdjoint ? j : 0;
    const std::int64_t end = a.isAdjoint ? a.rows : j + 1;
    const T* const from = a.data + j * a.ld;
    std::transform(from + begin, from + end, c.data + j * c.ld + begin, change);
  }
}

/// B := alpha U B, from the first rows on: the others are still needed.
template <class T>
void MultiplyByUpper(std::type_identity_t<T> alpha, const View<T>& u, const View<T>& b) {
  constexpr int kLeaf = 32, kColumns = 64;
  if (u.rows > kLeaf) {
    const int head = ShareInUnits(u.rows, kLeaf, 2, 0).Count();
    const int tail = u.rows - head;
    const View<T> first = b.Block(0, 0, head, b.columns);
    const View<T> second = b.Block(head, 0, tail, b.columns);
    MultiplyByUpper(alpha, u.Block(0, 0, head, head), first);
    Multiply(alpha, u.Block(0, head, head, tail), second, T(1), first);
    return MultiplyByUpper(alpha, u.Block(head, head, tail, tail), second);
  }
  T square[kLeaf * kLeaf] = {};
  const View<T> factor = {square, u.rows, u.rows, kLeaf, u.isAdjoint};
  SetUpper(factor, u, std::identity());
  T copies[kLeaf * kColumns];
  for (int j = 0; j < b.columns; j += kColumns) {
    const View<T> c = b.Block(0, j, b.rows, std::min(kColumns, b.columns - j));
    const View<T> copy = {copies, c.rows, c.columns, b.isAdjoint ? kColumns : kLeaf, b.isAdjoint};
    Copy(c, copy);
    Multiply(alpha, factor, copy, T(0), c);
  }
}

/// Solves X U = I, or U X = I for tiny pivots, and takes the triangle that isn't zero.
template <int kLeaf, class T>
void InvertLeaf(const View<T>& u, bool isTiny) {
  T inverse[kLeaf * kLeaf] = {};
  for (int j = 0; j < u.rows; ++j) inverse[j + j * kLeaf] = T(1);
  const View<T> x = {inverse, u.rows, u.rows, kLeaf, u.isAdjoint};
  isTiny ? Solve(Triangle::Upper, u, x) : Solve(Triangle::Lower, u.Adjoint(), x.Adjoint());
  SetUpper(u, x, std::identity());
}

template <class T>
void Negate(const View<T>& a) {
  if (a.isAdjoint) return Negate(a.Adjoint());
  for (std::int64_t j = 0; j < a.columns; ++j) {
    T* const column = a.data + j * a.ld;
    std::transform(column, column + a.rows, column, std::negate<>());
  }
}

/// The inverse of (U V; 0 W) is (U^-1 -U^-1 V W^-1; 0 W^-1).
///
/// V is multiplied by the inverse of U, not solved for: so the errors of X U - I are units of
/// rounding of |X| |U|, whatever the condition of U is. But where a reciprocal overflows, only
/// solutions keep it to its place.
template <class T>
void InvertInHalves(const View<T>& u, bool isTiny) {
  constexpr int kLeaf = 16;
  if (u.rows <= kLeaf) return InvertLeaf<kLeaf>(u, isTiny);
  const int head = ShareInUnits(u.rows, kLeaf, 2, 0).Count();
  const int tail = u.rows - head;
  const View<T> first = u.Block(0, 0, head, head);
  const View<T> corner = u.Block(0, head, head, tail);
  const View<T> second = u.Block(head, head, tail, tail);
  if (isTiny) {
    Negate(corner);
    Solve(Triangle::Upper, first, corner);
    InvertInHalves(first, isTiny);
  } else {
    InvertInHalves(first, isTiny);
    MultiplyByUpper(T(-1), first, corner);
  }
  Solve(Triangle::Lower, second.Adjoint(), corner.Adjoint());
  InvertInHalves(second, isTiny);
}

template <class T>
class Inversion {
 public:
  Inversion(MatrixKind kind, const View<T>& a, int nb, const StepCopies<T>& copies)
      : isHermitian_(kind == MatrixKind::Hermitian),
        isTiny_(HasTinyPivot(a.rows, a.data, a.ld)),
        a_(a),
        nb_(nb),
        copies_(copies) {}

  void Run(const InverseTask& task) const {
    const auto [work, i, j, k, steps] = task;
    if (work == InverseWork::Solve) return i == j ? KeepCorners(j) : EndSum(i, j);
    const bool isSum = work == InverseWork::Sum;
    const int first = isSum ? std::min(i, j) : std::max(i, j);
    if (k == first) isSum ? BeginSum(i, j) : BeginProduct(i, j);
    for (int step = std::max(k, first + 1); step < k + steps; ++step) AddProduct(i, j, step);
    if (i == j && isHermitian_) DropImaginaryParts(Order(j), Tile(j, j).data, a_.ld);
  }

 private:
  int Order(int i) const { return std::min(nb_, a_.rows - i * nb_); }
  View<T> Tile(std::int64_t i, std::int64_t j) const {
    return a_.Block(i * nb_, j * nb_, Order(i), Order(j));
  }

  // The corners V, M and X = V^-1 of step k. They are copies, since the inverse takes their place.
  View<T> Corner(int k, T* room) const { return {room, Order(k), Order(k), nb_, a_.isAdjoint}; }
  View<T> V(int k) const { return Corner(k, copies_.RoomForV(k)); }
  View<T> M(int k) const { return isHermitian_ ? V(k).Adjoint() : Corner(k, copies_.RoomForM(k)); }
  View<T> X(int k) const { return Corner(k, copies_.RoomForX(k)); }
  void FindX(int k) const {
    const View<T> x = X(k);
    std::fill_n(x.data, std::int64_t{nb_} * x.rows, T());
    SetUpper(x, V(k), std::identity());
    InvertInHalves(x, isTiny_);
  }
  void KeepCorners(int k) const {
    SetUpper(V(k), Tile(k, k), std::negate<>());
    if (!isTiny_) FindX(k);
    if (isHermitian_) return;
    const View<T> m = M(k);
    SetUpper(m.Adjoint(), Tile(k, k).Adjoint(), std::negate<>());
    for (std::int64_t i = 0; i < m.rows; ++i) m.data[i * (m.ld + 1)] = T(-1);
  }

  // x := V^-1 x, x := M^-1 x, x := x V^-1 and x := x M^-1
  void SolveWithV(int k, const View<T>& x) const {
    isTiny_ ? Solve(Triangle::Upper, V(k), x) : MultiplyByUpper(T(1), X(k), x);
  }
  void SolveWithM(int k, const View<T>& x) const { Solve(Triangle::Lower, M(k), x); }
  void DivideByV(const View<T>& x, int k) const {
    Solve(Triangle::Lower, V(k).Adjoint(), x.Adjoint());
  }
  void DivideByM(const View<T>& x, int k) const {
    Solve(Triangle::Upper, M(k).Adjoint(), x.Adjoint());
  }

  void BeginSum(int i, int j) const {
    const View<T> x = Tile(i, j);
    if (i < j) {
      copies_.KeepRight(i, j, x, x);
      SolveWithV(i, x);
    } else {
      copies_.KeepLeft(i, j, x, x);
      DivideByM(x, j);
    }
  }

  void EndSum(int i, int j) const {
    const View<T> x = Tile(i, j);
    if (i > j) {
      SolveWithM(i, x);
      return copies_.KeepRight(i, j, x, x);
    }
    DivideByV(x, j);
    copies_.KeepLeft(i, j, x, x);
    if (isHermitian_) copies_.KeepRight(j, i, x.Adjoint(), x);
  }

  void BeginProduct(int i, int j) const {
    if (i == j) return InvertCorner(j);
    i < j ? DivideByM(Tile(i, j), j) : SolveWithV(i, Tile(i, j));
  }

  void InvertCorner(int k) const {
    if (isTiny_) FindX(k);
    const View<T> tile = Tile(k, k);
    const View<T> a = isHermitian_ ? Corner(k, copies_.RoomForM(k)) : tile;
    Copy(X(k), a);
    DivideByM(a, k);
    if (isHermitian_) SetUpper(tile, a, std::identity());
  }

  void AddProduct(int i, int j, int k) const {
    const View<T> tile = Tile(i, j);
    const View<const T>& left = copies_.Left(i, k);
    const View<const T>& right = copies_.Right(k, j);
    if (i < j || !isHermitian_) return Multiply(T(1), left, right, T(1), tile);
    MultiplyToTriangle(Triangle::Upper, T(1), left, right, T(1), tile);
  }

  const bool isHermitian_;
  const bool isTiny_;
  const View<T> a_;
  const int nb_;
  const StepCopies<T>& copies_;
};

}  // namespace

template <class T>
bool InvertByTiles(MatrixKind kind, const View<T>& a, const TileTuning& plan, T* work,
                   std::int64_t count) {
  const int blocks = (a.rows + plan.tileOrder - 1) / plan.tileOrder;
  const StepCopies<T> copies(blocks, plan, work, count);
  InverseTaskDag graph(blocks, copies.Window(), kind == MatrixKind::Hermitian);
  if (!copies.IsAllocated() || !graph.IsAllocated()) return false;
  const Inversion<T> inversion(kind, a, plan.tileOrder, copies);
  WorkOn(graph, plan.threads, [&](const InverseTask& task) { inversion.Run(task); });
  return true;
}

template <class T>
void InvertUpper(const View<T>& u) {
  InvertInHalves(u, HasTinyPivot(u.rows, u.data, u.ld));
}

#define QLAPACK_DEFINE(letter, T)                                                               \
  template bool InvertByTiles(MatrixKind, const View<T>&, const TileTuning&, T*, std::int64_t); \
  template void InvertUpper(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
