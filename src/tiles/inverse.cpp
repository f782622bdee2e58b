// The inverses of L U and of U^H U, each in two phases. The first one inverts a triangle:
//
//     for j = 0, 1, ...                                                        X U = I
//       X(j,j) = U(j,j)^-1
//       X(i,j) = -(sum of X(i,k) U(k,j)) U(j,j)^-1          over i <= k < j
//
// The inverse of L U is Y. L^-1 is never formed: it may be far larger than Y.
//
//     for j = ..., 1, 0                                                        Y L = X
//       Y(i,j) = (X(i,j) - sum of Y(i,k) L(k,j)) L(j,j)^-1  over k > j
//
// The inverse of U^H U is X X^H. Here the first phase solves X^H U^H = I, the last column first:
// with X U = I, the errors of X X^H would grow with the condition of U.
//
//     for k = 0, 1, ...                                                        A = X X^H
//       A(i,k) = X(i,k) X(k,k)^H                            for i <= k
//       A(i,j) = A(i,j) + X(i,k) X(j,k)^H                   for i <= j < k
//
// Each result takes the place of what it is made of, so the steps read copies of a few block
// columns. GetriTaskDag and PotriTaskDag hand them out to threads.

#include "tiles/inverse.h"

#include <algorithm>

#include "frame/buffer.h"
#include "tiles/inverse_graph.h"
#include "tiles/matrix.h"
#include "tiles/triangle.h"

namespace qlapack {
namespace {

/// A matrix in tiles of order nb, numbered so that one of its triangles is the upper one: for the
/// lower one, from the last row and column on.
template <class T>
struct Tiles {
  int Blocks() const { return (whole.rows + nb - 1) / nb; }
  int Begin(int i) const { return (triangle == Triangle::Upper ? i : Blocks() - 1 - i) * nb; }
  int Order(int i) const { return std::min(nb, whole.rows - Begin(i)); }
  View<T> operator()(int i, int j) const {
    return whole.Block(Begin(i), Begin(j), Order(i), Order(j));
  }

  Triangle triangle;
  View<T> whole;
  int nb;
};

/// Copies of the block columns in work, as far as they belong to the triangle.
template <class T>
class ColumnCopies {
 public:
  static std::int64_t Size(const Tiles<T>& a, int window) {
    return std::int64_t{a.nb} * a.nb * a.Blocks() * std::min(window, a.Blocks());
  }

  /// `room` is for Size(a, window) elements.
  ColumnCopies(const Tiles<T>& a, int window, T* room) : a_(a), window_(window), room_(room) {}

  View<T> operator()(int i, int j) const {
    const std::int64_t place = std::int64_t{j % window_} * a_.Blocks() + i;
    return {room_ + place * a_.nb * a_.nb, a_.Order(i), a_.Order(j), a_.nb, a_.whole.isAdjoint};
  }

  void Make(int j) const {
    for (int i = 0; i < j; ++i) Copy(a_(i, j), (*this)(i, j));
    CopyTriangle(a_.triangle, a_(j, j), (*this)(j, j));
  }

 private:
  const Tiles<T> a_;
  const int window_;
  T* const room_;
};

// ---- the phases --------------------------------------------------------------------------------

/// X U = I
template <class T>
void InvertFactor(const InverseTask& task, const Tiles<T>& x, const ColumnCopies<T>& u) {
  const auto [work, i, j, first, steps] = task;
  if (task.IsCopy()) return u.Make(j);
  if (i == j) return InvertTriangle(x.triangle, x(j, j));
  for (int k = first; k < first + steps; ++k) {
    if (k == i) {
      MultiplyByTriangle(x.triangle, T(-1), x(i, i), x(i, j));
    } else if (k < j) {
      SubtractProduct(x(i, k), u(k, j), x(i, j));
    } else {
      Solve(Opposite(x.triangle), u(j, j).Adjoint(), x(i, j).Adjoint());
    }
  }
}

/// Y L = X. Where L is stored, X is zero.
template <class T>
void SolveWithL(const InverseTask& task, const Tiles<T>& y, const ColumnCopies<T>& l) {
  const auto [work, i, j, first, steps] = task;
  if (task.IsCopy()) return l.Make(j);
  const View<T> tile = y(i, j);
  if (first == 0 && i == j) {
    const int below = tile.rows - 1;
    LasetWithThreads("L", below, below, tile.data + 1, tile.ld, 1, ThreadPolicyTuned, T(0), T(0));
  }
  for (int k = first; k < first + steps; ++k) {
    if (k < j) {
      const bool holdsL = k == 0 && i < j;
      Multiply(T(-1), y(i, k), l(k, j), T(holdsL ? 0 : 1), tile);
    } else {
      Solve(Triangle::Upper, l(j, j).Adjoint(), tile.Adjoint(), Diagonal::Unit);
    }
  }
}

/// A = X X^H
template <class T>
void MultiplyInverses(const InverseTask& task, const Tiles<T>& a, const ColumnCopies<T>& x) {
  const auto [work, i, j, k, steps] = task;
  if (task.IsCopy()) return x.Make(j);
  if (i == k) {
    MultiplyByAdjoint(a(k, k));
  } else if (j == k) {
    MultiplyByTriangle(Triangle::Upper, T(1), x(k, k), a(i, k).Adjoint());
  } else if (i == j) {
    MultiplyToTriangle(Triangle::Upper, T(1), x(i, k), x(j, k).Adjoint(), T(1), a(i, j));
  } else {
    Multiply(T(1), x(i, k), x(j, k).Adjoint(), T(1), a(i, j));
  }
}

}  // namespace

template <class T>
bool InvertLuByTiles(const View<T>& a, const TileTuning& plan, T* work, std::int64_t count) {
  const Tiles<T> u = {Triangle::Upper, a, plan.tileOrder};
  const Tiles<T> l = {Triangle::Lower, a, plan.tileOrder};
  const std::int64_t size = ColumnCopies<T>::Size(u, plan.window);
  const Buffer<T> own = count < size ? AllocateBuffer<T>(size) : nullptr;
  T* const room = count < size ? own.get() : work;
  GetriTaskDag graph(u.Blocks(), plan.window);
  if (room == nullptr || !graph.IsAllocated()) return false;

  const ColumnCopies<T> ofU(u, plan.window, room), ofL(l, plan.window, room);
  WorkOn(graph, plan.threads, [&](const InverseTask& task) {
    task.work == InverseWork::Invert ? InvertFactor(task, u, ofU) : SolveWithL(task, l, ofL);
  });
  return true;
}

template <class T>
bool InvertCholeskyByTiles(const View<T>& u, const TileTuning& plan) {
  const Tiles<T> l = {Triangle::Lower, u.Adjoint(), plan.tileOrder};
  const Tiles<T> x = {Triangle::Upper, u, plan.tileOrder};
  const std::int64_t size = ColumnCopies<T>::Size(l, plan.window);
  const Buffer<T> room = AllocateBuffer<T>(2 * size);
  PotriTaskDag graph(l.Blocks(), plan.window);
  if (room == nullptr || !graph.IsAllocated()) return false;

  const ColumnCopies<T> ofL(l, plan.window, room.get()), ofX(x, plan.window, room.get() + size);
  WorkOn(graph, plan.threads, [&](const InverseTask& task) {
    task.work == InverseWork::Invert ? InvertFactor(task, l, ofL) : MultiplyInverses(task, x, ofX);
  });
  DropImaginaryParts(u.rows, u.data, u.ld);
  return true;
}

#define QLAPACK_DEFINE(letter, T)                                                     \
  template bool InvertLuByTiles(const View<T>&, const TileTuning&, T*, std::int64_t); \
  template bool InvertCholeskyByTiles(const View<T>&, const TileTuning&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
