#include "lapack/lu/getrf_threaded.h"

#include <algorithm>

#include "frame/matrix.h"
#include "frame/trsm.h"
#include "gemm/gemm.h"
#include "lapack/lu/getrf2_tuning.h"
#include "lapack/lu/getrf_reference.h"

namespace qlapack {
namespace {

int DivideUp(int count, int unit) { return (count + unit - 1) / unit; }

/// The L of each panel below its diagonal block, packed for the matrix product: packed once, it
/// serves all updates by the panel. There is room for the panels that the graph lets be in use.
template <class T>
class PackedPanelRing {
 public:
  PackedPanelRing(int panels, int rows, int nb)
      : size_(std::int64_t{std::max(0, rows - nb)} * nb),
        buffer_(AllocateBuffer<T>(std::min(panels, LuTaskDag::kWindow) * size_)) {}

  bool IsAllocated() const { return buffer_ != nullptr; }
  T* At(int k) const { return buffer_.get() + k % LuTaskDag::kWindow * size_; }

 private:
  const std::int64_t size_;
  const Buffer<T> buffer_;
};

/// The matrix in block columns.
template <class T>
class BlockColumns {
 public:
  /// Without `packed`, updates read L in place.
  BlockColumns(const LuPanel<T>& matrix, int nb, const PackedPanelRing<T>* packed)
      : matrix_(matrix), nb_(nb), packed_(packed) {}

  int Count() const { return DivideUp(matrix_.columns, nb_); }
  int Panels() const { return DivideUp(std::min(matrix_.rows, matrix_.columns), nb_); }

  LuPanel<T> Panel(int k) const {
    return {RowsFrom(k), Width(k), At(k, k), matrix_.lda, matrix_.ipiv + k * nb_};
  }

  /// Keeps a copy of L below the diagonal block, for the updates.
  void Pack(int k, const Team& team) const {
    if (packed_ == nullptr || k == Panels() - 1) return;
    const Range rows = RowsBelow(k, team);
    GemmPackWrapper(kPackedA, kNoTrans, rows.Count(), nb_, At(k + 1, k) + rows.begin, matrix_.lda,
                    packed_->At(k) + rows.begin * nb_);
  }

  void Update(int k, int j, const Team& team) const {
    if (team.IsLeader()) {
      Interchange(k, j);
      TileTrsm(Side::Left, Triangle::Lower, Op::None, Diagonal::Unit, std::min(nb_, RowsFrom(k)),
               Width(j), At(k, k), matrix_.lda, At(k, j), matrix_.lda);
    }
    team.Wait();
    if (RowsFrom(k) > nb_) SubtractProduct(k, j, RowsBelow(k, team));
  }

  /// Interchanges the rows of block column j as panel k did.
  void Interchange(int k, int j) const {
    const int columns = Width(j);
    const int first = 1;
    const int last = std::min(RowsFrom(k), Width(k));
    Laswp(&columns, At(k, j), &matrix_.lda, &first, &last, matrix_.ipiv + k * nb_, &first);
  }

 private:
  int Width(int j) const { return std::min(nb_, matrix_.columns - j * nb_); }
  int RowsFrom(int k) const { return matrix_.rows - k * nb_; }
  Range RowsBelow(int k, const Team& team) const {
    return TeamSliceRule(RowsFrom(k) - nb_, GemmRegisterBlockM<T>(), team.members, team.rank);
  }
  T* At(std::int64_t i, std::int64_t j) const { return matrix_.a + nb_ * (i + j * matrix_.lda); }

  /// A(i,j) -= L(i,k) U(k,j) for some rows i, counted from the end of the diagonal block.
  void SubtractProduct(int k, int j, Range rows) const {
    const int count = rows.Count();
    const int lda = matrix_.lda;
    T* const c = At(k + 1, j) + rows.begin;
    const bool isPacked = packed_ != nullptr;
    const T* const l = isPacked ? packed_->At(k) + rows.begin * nb_ : At(k + 1, k) + rows.begin;
    GemmComputeWrapper(isPacked ? kPackedA : kPackedNone, kNoTrans, kNoTrans, count, Width(j), nb_,
                       l, lda, At(k, j), lda, c, lda, T(-1), T(1));
  }

  const LuPanel<T> matrix_;
  const int nb_;
  const PackedPanelRing<T>* const packed_;
};

/// What the teams of a region share, readied; empty when memory is short.
Buffer<LuTeam> SetUpTeams(const TeamPartition& partition) {
  auto teams = AllocateZeroed<LuTeam>(partition.TeamCount());
  for (int i = 0; teams && i < partition.TeamCount(); ++i) {
    BarrierInit(&teams[i].barrier, i == 0 ? partition.panelTeam : partition.updateTeam);
  }
  return teams;
}

/// The width up to which the panel team does not split each panel.
template <class T>
Buffer<int> LeafWidths(const BlockColumns<T>& columns, int panelTeam) {
  auto widths = AllocateBuffer<int>(columns.Panels());
  for (int k = 1; widths && k < columns.Panels(); ++k) {
    const LuPanel<T> panel = columns.Panel(k);
    widths[k] = Getrf2Tune<T>(panel.rows, panel.columns, panelTeam, kGetrf2LeafWidth);
  }
  return widths;
}

}  // namespace

template <class T>
int GetrfThreaded(const LuPanel<T>& matrix, const GetrfPlan& plan) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  const int nb = plan.blockSize;
  const auto useReference = [&](const char* reason) {
    OrvInform(reason);
    return GetrfReference(m, n, a, lda, ipiv, plan.budget);
  };

  PivotSlots<T> slots(plan.teams.threads);
  if (!slots.IsAllocated()) {
    return useReference(
        "GETRF_ORV_THREAD: memory allocation error for work arrays, getrf netlib will be used");
  }
  const BlockColumns<T> inPlace(matrix, nb, nullptr);
  LuTaskDag graph(inPlace.Panels(), inPlace.Count());
  if (!graph.IsAllocated()) {
    return useReference("GETRF_ORV_THREAD: dag initialization failed, getrf netlib will be used");
  }
  const Buffer<int> leafWidths = LeafWidths(inPlace, plan.teams.panelTeam);
  if (!leafWidths) {
    return useReference(
        "GETRF_ORV_THREAD: memory allocation error for array of blocksizes, getrf netlib will be "
        "used");
  }
  const Buffer<LuTeam> teams = SetUpTeams(plan.teams);
  if (!teams) {
    return useReference(
        "GETRF_ORV_THREAD: memory allocation error for array of barriers, getrf netlib will be "
        "used");
  }
  std::optional<PackedPanelRing<T>> ring;
  if (plan.packsPanels) ring.emplace(inPlace.Panels(), m, nb);
  const BlockColumns<T> columns(matrix, nb, ring && ring->IsAllocated() ? &*ring : nullptr);

  int info = Getrf2TeamThread(columns.Panel(0), {plan.regionThreads, ThreadPolicyAll});
#pragma omp parallel num_threads(plan.regionThreads)
  {
    // With fewer threads than planned the teams would wait for members that never come.
    const int members = omp_get_num_threads();
    const TeamPartition partition =
        members < plan.teams.threads ? TeamPartition{members} : plan.teams;
    const int thread = omp_get_thread_num();
    const bool works = thread < partition.threads;
    if (works) columns.Pack(0, {nullptr, partition.threads, thread});
#pragma omp barrier
    if (works) {
      LuWorker worker(graph, partition, teams.get(), thread);
      WorkOn(worker, [&](const LuTask& task) {
        const auto& [k, j, team] = task;
        if (k < j) return columns.Update(k, j, team);
        if (k > j) return columns.Interchange(k, j);
        const LuPanel<T> panel = columns.Panel(k);
        const int failed = team.members == 1
                               ? Getrf2Alone(panel)
                               : Getrf2TeamRecursive(panel, leafWidths[k], team, slots);
        if (team.IsLeader() && failed > 0 && info == 0) info = k * nb + failed;
        team.Wait();
        columns.Pack(k, team);
      });
    }
  }
  for (int i = nb; i < std::min(m, n); ++i) ipiv[i] += i / nb * nb;
  return info;
}

#define QLAPACK_DEFINE(letter, T) template int GetrfThreaded(const LuPanel<T>&, const GetrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
