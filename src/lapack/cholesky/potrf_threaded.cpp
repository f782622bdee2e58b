#include "lapack/cholesky/potrf_threaded.h"

#include <algorithm>
#include <optional>

#include "frame/buffer.h"
#include "frame/reference.h"
#include "gemm/gemm.h"
#include "lapack/cholesky/potrf_graph.h"
#include "lapack/cholesky/potrf_tile.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// Panels packed for the matrix product: packed once, each serves all updates of its step. There is
/// room for the steps that the graph lets run at once.
template <class T>
class PackedPanels {
 public:
  static constexpr int kWindow = 3;

  /// Without panels of the last block: they may be smaller, and no update needs them packed.
  PackedPanels(int blocks, int nb)
      : perStep_(blocks - 2),
        size_(std::int64_t{nb} * nb),
        buffer_(AllocateBuffer<T>(kWindow * perStep_ * size_)) {}

  bool IsAllocated() const { return buffer_ != nullptr; }
  T* At(int k, int j) const { return buffer_.get() + (k % kWindow * perStep_ + j - 1) * size_; }

 private:
  const std::int64_t perStep_;
  const std::int64_t size_;
  const Buffer<T> buffer_;
};

/// The tiles (i, j), i <= j, of the upper triangle. Those of a lower one are mirrored.
template <class T>
class Tiles {
 public:
  /// Without `panels`, updates read all their operands in place.
  Tiles(Triangle triangle, int n, int nb, T* a, int lda, const PackedPanels<T>* panels)
      : isUpper_(triangle == Triangle::Upper),
        triangle_(triangle),
        n_(n),
        nb_(nb),
        a_(a),
        lda_(lda),
        panels_(panels) {}

  /// Returns INFO of the factorization of a diagonal tile, else 0.
  int Run(const PotrfTask& task) const {
    const auto [i, j, k, steps] = task;
    if (k == i && i == j) return PotrfTile(triangle_, Order(i), At(i, i), lda_);
    if (k == i) {
      Solve(k, j);
    } else if (i == j) {
      UpdateDiagonal(j, k, steps);
    } else if (panels_ != nullptr && steps == 1) {
      UpdateFromPacked(i, j, k);
    } else {  // one product for several steps is faster than packed panels are
      UpdateInPlace(i, j, k, steps);
    }
    return 0;
  }

 private:
  int Order(int j) const { return std::min(nb_, n_ - j * nb_); }
  bool IsLast(int j) const { return (j + 1) * std::int64_t{nb_} >= n_; }

  T* At(std::int64_t i, std::int64_t j) const {
    return a_ + nb_ * (isUpper_ ? i + j * lda_ : j + i * lda_);
  }

  /// U(k,j) = U(k,k)^-H A(k,j), or L(j,k) = A(j,k) L(k,k)^-H.
  void Solve(int k, int j) const {
    T* const panel = At(k, j);
    if (isUpper_) {
      TileTrsm(Side::Left, triangle_, kAdjoint<T>, Diagonal::NonUnit, nb_, Order(j), At(k, k), lda_,
               panel, lda_);
    } else {
      TileTrsm(Side::Right, triangle_, kAdjoint<T>, Diagonal::NonUnit, Order(j), nb_, At(k, k),
               lda_, panel, lda_);
    }
    if (panels_ != nullptr && !IsLast(j)) {
      GemmPackWrapper(isUpper_ ? kPackedA : kPackedB, kConjTrans, nb_, nb_, panel, lda_,
                      panels_->At(k, j));
    }
  }

  // The panels of consecutive steps lie one after the other, so a product takes them as one.

  /// A(j,j) -= U(k,j)^H U(k,j), or L(j,k) L(j,k)^H.
  void UpdateDiagonal(int j, int k, int steps) const {
    UpdateTriangle(triangle_, isUpper_ ? kAdjoint<T> : Op::None, Order(j), steps * nb_, At(k, j),
                   lda_, At(j, j), lda_);
  }

  /// A(i,j) -= U(k,i)^H U(k,j), or A(j,i) -= L(j,k) L(i,k)^H.
  void UpdateInPlace(int i, int j, int k, int steps) const {
    if (isUpper_) {
      GemmComputeWrapper(kPackedNone, kConjTrans, kNoTrans, nb_, Order(j), steps * nb_, At(k, i),
                         lda_, At(k, j), lda_, At(i, j), lda_, T(-1), T(1));
    } else {
      GemmComputeWrapper(kPackedNone, kNoTrans, kConjTrans, Order(j), nb_, steps * nb_, At(k, j),
                         lda_, At(k, i), lda_, At(i, j), lda_, T(-1), T(1));
    }
  }

  /// The same with panel (k, i) from its packed copy.
  void UpdateFromPacked(int i, int j, int k) const {
    if (isUpper_) {
      GemmComputeWrapper(kPackedA, kConjTrans, kNoTrans, nb_, Order(j), nb_, panels_->At(k, i),
                         lda_, At(k, j), lda_, At(i, j), lda_, T(-1), T(1));
    } else {
      GemmComputeWrapper(kPackedB, kNoTrans, kConjTrans, Order(j), nb_, nb_, At(k, j), lda_,
                         panels_->At(k, i), lda_, At(i, j), lda_, T(-1), T(1));
    }
  }

  const bool isUpper_;
  const Triangle triangle_;
  const int n_;
  const int nb_;
  T* const a_;
  const int lda_;
  const PackedPanels<T>* const panels_;
};

}  // namespace

template <class T>
int PotrfThreaded(Triangle triangle, int n, T* a, int lda, const PotrfPlan& plan) {
  const int nb = plan.tileOrder;
  const int blocks = (n + nb - 1) / nb;
  int info = 0;
  PotrfTaskDag graph(blocks, plan.packsPanels ? PackedPanels<T>::kWindow : blocks);
  if (!graph.IsAllocated()) {
    fortran::potrf_netlib<T>(fortran::Letter(triangle), &n, a, &lda, &info, 1);
    return info;
  }
  std::optional<PackedPanels<T>> panels;
  if (plan.packsPanels) panels.emplace(blocks, nb);
  const bool isPacked = panels && panels->IsAllocated();
  const Tiles<T> tiles(triangle, n, nb, a, lda, isPacked ? &*panels : nullptr);

  WorkOn(graph, plan.threads, [&](const PotrfTask& task) {
    const int failed = tiles.Run(task);
    if (failed == 0) return;
    info = task.k * nb + failed;  // once at most: after Stop no later diagonal tile gets ready
    graph.Stop();
  });
  return info;
}

#define QLAPACK_DEFINE(letter, T) \
  template int PotrfThreaded(Triangle, int, T*, int, const PotrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
