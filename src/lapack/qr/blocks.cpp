#include "lapack/qr/blocks.h"

#include <algorithm>

#include "frame/buffer.h"
#include "householder/reflector_panels.h"
#include "lapack/qr/one_panel.h"
#include "lapack/qr/qrf_graph.h"

namespace qlapack {
namespace {

/// The steps of a factorization by block columns.
template <class T>
class BlockFactorization {
 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(int rows, const QrfPlan& plan) {
    const auto& [threads, nb, window] = plan;
    return ReflectorPanels<T>::Room(rows, nb, window, threads) +
           (IsWide(nb) ? Room(rows, PlanOfPanel(nb)) : RoomForOnePanel<T>(rows, nb));
  }

  BlockFactorization(const View<T>& a, bool isBackward, T* tau, const QrfPlan& plan, T* room)
      : a_(a),
        isBackward_(isBackward),
        tau_(tau),
        order_(std::min(a.rows, a.columns)),
        nb_(plan.width),
        panels_(Op::ConjTranspose, Columns(0, order_), isBackward, tau, a.isAdjoint, nb_,
                plan.window, plan.threads, room),
        roomOfPanel_(room + ReflectorPanels<T>::Room(a.rows, nb_, plan.window, plan.threads)) {}

  int Panels() const { return panels_.Count(); }
  /// The columns behind the panels are cut into blocks of their own.
  int BlockColumns() const { return Panels() + (a_.columns - order_ + nb_ - 1) / nb_; }

  /// All steps by the calling thread, where each panel has a slot.
  void RunAlone() const {
    for (int j = 0; j < BlockColumns(); ++j) {
      if (j > 0) Run({0, j, std::min(j, Panels())}, 0);
      if (j < Panels()) Run({j, j}, 0);
    }
  }

  void Run(const QrfTask& task, int worker) const {
    const auto [k, j, steps] = task;
    if (k == j) return FactorPanel(k);
    const int before = j < Panels() ? j * nb_ : order_ + (j - Panels()) * nb_;
    const int end = j < Panels() ? order_ : a_.columns;
    panels_.Apply({k, k + steps}, Columns(before, std::min(nb_, end - before)), worker);
  }

 private:
  /// A wide panel is factored by block columns, too.
  static bool IsWide(int width) { return width > 128; }
  static QrfPlan PlanOfPanel(int width) { return {1, 32, (width + 31) / 32}; }

  void FactorPanel(int k) const {
    const int before = k * nb_;
    const int count = std::min(nb_, order_ - before);
    const View<T> rows =
        Columns(before, count).Block(isBackward_ ? 0 : before, 0, a_.rows - before, count);
    T* const tau = tau_ + (isBackward_ ? order_ - before - count : before);
    if (IsWide(nb_)) {
      BlockFactorization(rows, isBackward_, tau, PlanOfPanel(nb_), roomOfPanel_).RunAlone();
    } else {
      FactorOnePanel(rows, isBackward_, tau, roomOfPanel_);
    }
    panels_.MakeReady(k);
  }

  /// `count` columns from number `before` on, counted from the end where the panels begin.
  View<T> Columns(int before, int count) const {
    return a_.Block(0, isBackward_ ? a_.columns - before - count : before, a_.rows, count);
  }

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const int order_;
  const int nb_;
  const ReflectorPanels<T> panels_;
  T* const roomOfPanel_;  ///< for the only one that is factored at a time
};

}  // namespace

template <class T>
bool FactorByBlocks(const View<T>& a, bool isBackward, T* tau, const QrfPlan& plan) {
  return WithRoom<T>(BlockFactorization<T>::Room(a.rows, plan), [&](T* room) {
    if (room == nullptr) return false;
    const BlockFactorization<T> factorization(a, isBackward, tau, plan, room);
    QrfTaskDag graph(factorization.Panels(), factorization.BlockColumns(), plan.window);
    if (!graph.IsAllocated()) return false;
    OnWorkers(plan.threads, [&](int worker, int) {
      WorkOn(graph, [&](const QrfTask& task) { factorization.Run(task, worker); });
    });
    return true;
  });
}

#define QLAPACK_DEFINE(letter, T) \
  template bool FactorByBlocks(const View<T>&, bool, T*, const QrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
