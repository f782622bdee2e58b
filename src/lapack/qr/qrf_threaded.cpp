// The blocked algorithm: for k = 0, 1, ...
//
//     Q(k) R(k,k) = A(k:,k)             the panel
//     A(k:,j) = Q(k)^H A(k:,j)          for j > k
//
// Q L works its way up from the last column and the last row.
#include "lapack/qr/qrf_threaded.h"

#include <algorithm>
#include <optional>

#include "frame/buffer.h"
#include "householder/panel.h"
#include "lapack/qr/qrf_graph.h"

namespace qlapack {
namespace {

/// Wide panels suit the matrix product, narrow ones the single thread that factors each while the
/// others wait for it. In large matrices they don't wait.
template <class T>
int BlockWidth(const View<T>& a) {
  constexpr int kUnit = 16;
  constexpr int kPanels = PerPrecision<T>(32, 32, 32, 64);
  const int shorter = std::min(a.rows, a.columns);
  const int units = (shorter / kPanels + kUnit / 2) / kUnit;
  return std::min(shorter, std::clamp(units, 2, 4) * kUnit);
}

template <class T>
class Factorization {
 public:
  Factorization(const View<T>& a, bool isBackward, T* tau, int threads)
      : a_(a),
        isBackward_(isBackward),
        tau_(tau),
        nb_(BlockWidth(a)),
        slotSize_(BlockReflector<T>::Room(a.rows, nb_) + nb_ * nb_),
        room_(AllocateBuffer<T>(QrfTaskDag::kWindow * slotSize_ + a.rows * nb_ + nb_ * nb_ +
                                QrPanelRoom(nb_, 1) + threads * 2 * nb_ * nb_)) {}

  bool IsAllocated() const { return room_ != nullptr; }
  int BlockColumns() const { return (a_.columns + nb_ - 1) / nb_; }
  int Panels() const { return (std::min(a_.rows, a_.columns) + nb_ - 1) / nb_; }

  void Run(const QrfTask& task, int worker) {
    const auto [k, j] = task;
    if (k == j) {
      FactorPanel(k, worker);
    } else {
      Apply(k, Block(k, j), worker);
    }
  }

 private:
  /// Block column j in the rows that step k works on.
  View<T> Block(std::int64_t k, std::int64_t j) const {
    const int rows = a_.rows - k * nb_;
    const int columns = std::min(nb_, a_.columns - j * nb_);
    return isBackward_ ? a_.Block(0, a_.columns - j * nb_ - columns, rows, columns)
                       : a_.Block(k * nb_, j * nb_, rows, columns);
  }

  /// Works on a copy without gaps, where rows have become columns. Backward, that is turned round:
  /// with the columns and the rows in the opposite order, Q L is Q R.
  void FactorPanel(int k, int worker) {
    const View<T> block = Block(k, k);
    const int rows = block.rows;
    const int count = std::min(rows, block.columns);
    const int others = block.columns - count;  // only the last panel may be wider than high
    const View<T> columns = block.Block(0, isBackward_ ? others : 0, rows, count);

    T* const v = room_.get() + QrfTaskDag::kWindow * slotSize_;
    T* const r = v + std::int64_t{rows} * count;
    T* const t = TOf(k);
    const QrPanel<T> panel = {rows, count, v, rows, r, t};
    const View<T> copy = {v, rows, count, rows};
    Copy(columns, copy);
    if (isBackward_) std::reverse(v, r);
    Geqrt(panel, r + count * count);
    if (isBackward_) {
      std::reverse(v, r);
      std::reverse(r, r + count * count);
      std::reverse(t, t + count * count);
    }
    T* const tau = tau_ + (isBackward_ ? std::min(a_.rows, a_.columns) - k * nb_ - count : k * nb_);
    for (int i = 0; i < count; ++i) tau[i] = t[i * (count + 1)];
    reflectors_[k % QrfTaskDag::kWindow].emplace(rows, count, v, t, a_.isAdjoint, t + nb_ * nb_);
    PutRIntoV(panel, isBackward_);
    Copy(copy, columns);
    if (others > 0) Apply(k, block.Block(0, isBackward_ ? 0 : count, rows, others), worker);
  }

  void Apply(int k, const View<T>& c, int worker) const {
    T* const work = room_.get() + QrfTaskDag::kWindow * slotSize_ + a_.rows * nb_ + nb_ * nb_ +
                    QrPanelRoom(nb_, 1) + worker * 2 * nb_ * nb_;
    reflectors_[k % QrfTaskDag::kWindow]->Apply(kAdjoint<T>, c, work);
  }

  T* TOf(int k) const { return room_.get() + k % QrfTaskDag::kWindow * slotSize_; }

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const std::int64_t nb_;
  const std::int64_t slotSize_;
  const Buffer<T> room_;
  std::optional<BlockReflector<T>> reflectors_[QrfTaskDag::kWindow];
};

}  // namespace

template <class T>
bool QrfThreaded(const View<T>& a, bool isBackward, T* tau, int threads) {
  Factorization<T> factorization(a, isBackward, tau, threads);
  QrfTaskDag graph(factorization.Panels(), factorization.BlockColumns());
  if (!factorization.IsAllocated() || !graph.IsAllocated()) return false;
  OnWorkers(threads, [&](int worker, int) {
    WorkOn(graph, [&](const QrfTask& task) { factorization.Run(task, worker); });
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool QrfThreaded(const View<T>&, bool, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
