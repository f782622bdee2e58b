#include "lapack/lu/getrf_threaded.h"

#include <algorithm>

#include "gemm/gemm.h"
#include "lapack/lu/getrf2_tuning.h"
#include "lapack/lu/getrf_reference.h"
#include "tiles/matrix.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// A matrix in block columns. Panel k is block column k from its diagonal block down.
template <class T>
struct BlockColumns {
  LuPanel<T> matrix;
  int nb;

  int Count() const { return (matrix.columns + nb - 1) / nb; }
  int Panels() const { return (std::min(matrix.rows, matrix.columns) + nb - 1) / nb; }

  int Width(int j) const { return std::min(nb, matrix.columns - j * nb); }
  int RowsFrom(int i) const { return matrix.rows - i * nb; }
  T* At(std::int64_t i, std::int64_t j) const { return matrix.a + nb * (i + j * matrix.lda); }

  LuPanel<T> Panel(int k) const {
    return {RowsFrom(k), Width(k), At(k, k), matrix.lda, matrix.ipiv + k * nb};
  }
};

/// The L of each panel below its diagonal block, packed for the matrix product: packed once, it
/// serves all updates by the panel. There is room for the panels that are in use at once.
template <class T>
class PackedPanelRing {
 public:
  PackedPanelRing(const BlockColumns<T>& blocks, bool isWanted)
      : size_(std::int64_t{std::max(0, blocks.RowsFrom(1))} * blocks.nb),
        buffer_(isWanted ? AllocateBuffer<T>(std::min(blocks.Panels(), LuTaskDag::kWindow) * size_)
                         : nullptr) {}

  /// Without a ring, updates read L in place.
  bool IsAllocated() const { return buffer_ != nullptr; }
  T* At(int k) const { return buffer_.get() + k % LuTaskDag::kWindow * size_; }

 private:
  const std::int64_t size_;
  const Buffer<T> buffer_;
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
Buffer<int> LeafWidths(const BlockColumns<T>& blocks, int panelTeam) {
  auto widths = AllocateBuffer<int>(blocks.Panels());
  for (int k = 1; widths && k < blocks.Panels(); ++k) {
    widths[k] = Getrf2Tune<T>(blocks.RowsFrom(k), blocks.Width(k), panelTeam, kGetrf2LeafWidth);
  }
  return widths;
}

template <class T>
class Factorization {
 public:
  Factorization(const LuPanel<T>& matrix, const GetrfPlan& plan)
      : blocks_{matrix, plan.blockSize},
        teams_(plan.teams),
        slots_(teams_.threads),
        graph_(blocks_.Panels(), blocks_.Count()),
        leafWidths_(LeafWidths(blocks_, teams_.panelTeam)),
        shared_(SetUpTeams(teams_)),
        ring_(blocks_, plan.packsPanels) {}

  /// The message that says which memory is missing; NULL when the work can begin.
  const char* Fault() const {
    if (!slots_.IsAllocated()) {
      return "GETRF_ORV_THREAD: memory allocation error for work arrays, getrf netlib will be used";
    }
    if (!graph_.IsAllocated()) {
      return "GETRF_ORV_THREAD: dag initialization failed, getrf netlib will be used";
    }
    if (!leafWidths_) {
      return "GETRF_ORV_THREAD: memory allocation error for array of blocksizes, getrf netlib will "
             "be used";
    }
    if (!shared_) {
      return "GETRF_ORV_THREAD: memory allocation error for array of barriers, getrf netlib will "
             "be used";
    }
    return nullptr;
  }

  /// Returns INFO.
  int Run() {
    const int threads = teams_.threads;
    info_ = Getrf2TeamThread(blocks_.Panel(0), {threads, ThreadPolicyAll});
    if (ring_.IsAllocated()) {
      OnWorkers(threads, [&](int member, int members) { Pack(0, {nullptr, members, member}); });
    }
    OnWorkers(threads, [&](int member, int members) { Work(member, members); });

    const auto& [m, n, a, lda, ipiv] = blocks_.matrix;
    const int nb = blocks_.nb;
    for (int i = nb; i < std::min(m, n); ++i) ipiv[i] += i / nb * nb;
    return info_;
  }

 private:
  /// What each of `threads` threads does.
  void Work(int thread, int threads) {
    // With fewer threads than planned, the teams would wait for members that never come.
    const TeamPartition teams = threads < teams_.threads ? TeamPartition{threads} : teams_;
    LuWorker worker(graph_, teams, shared_.get(), thread);
    WorkOn(worker, [this](const LuTask& task) {
      const auto& [k, j, team] = task;
      if (k == j) {
        FactorPanel(k, team);
      } else if (k < j) {
        Update(k, j, team);
      } else {
        Interchange(k, j);
      }
    });
  }

  void FactorPanel(int k, const Team& team) {
    const LuPanel<T> panel = blocks_.Panel(k);
    const int info = team.members == 1 ? Getrf2Alone(panel)
                                       : Getrf2TeamRecursive(panel, leafWidths_[k], team, slots_);
    // One panel is factored at a time, from the left: the first zero pivot stays.
    if (team.IsLeader() && info_ == 0 && info > 0) info_ = k * blocks_.nb + info;
    team.Wait();
    Pack(k, team);
  }

  void Pack(int k, const Team& team) const {
    if (!ring_.IsAllocated() || k == blocks_.Panels() - 1) return;
    const Range rows = RowsBelow(k, team);
    GemmPackWrapper(kPackedA, kNoTrans, rows.Count(), blocks_.nb, blocks_.At(k + 1, k) + rows.begin,
                    blocks_.matrix.lda, ring_.At(k) + rows.begin * blocks_.nb);
  }

  void Update(int k, int j, const Team& team) const {
    if (team.IsLeader()) {
      const int lda = blocks_.matrix.lda;
      Interchange(k, j);
      TileTrsm(Side::Left, Triangle::Lower, Op::None, Diagonal::Unit,
               std::min(blocks_.nb, blocks_.RowsFrom(k)), blocks_.Width(j), blocks_.At(k, k), lda,
               blocks_.At(k, j), lda);
    }
    team.Wait();
    if (blocks_.RowsFrom(k) > blocks_.nb) SubtractProduct(k, j, RowsBelow(k, team));
  }

  /// Interchanges the rows of block column j as panel k did.
  void Interchange(int k, int j) const {
    const LuPanel<T> panel = blocks_.Panel(k);
    const int columns = blocks_.Width(j);
    const int first = 1;
    const int last = std::min(panel.rows, panel.columns);
    Laswp(&columns, blocks_.At(k, j), &panel.lda, &first, &last, panel.ipiv, &first);
  }

  /// A(i,j) -= L(i,k) U(k,j) for some of the rows below the diagonal block.
  void SubtractProduct(int k, int j, Range rows) const {
    const int nb = blocks_.nb;
    const int lda = blocks_.matrix.lda;
    const bool isPacked = ring_.IsAllocated();
    const T* const l = isPacked ? ring_.At(k) + rows.begin * nb : blocks_.At(k + 1, k) + rows.begin;
    GemmComputeWrapper(isPacked ? kPackedA : kPackedNone, kNoTrans, kNoTrans, rows.Count(),
                       blocks_.Width(j), nb, l, lda, blocks_.At(k, j), lda,
                       blocks_.At(k + 1, j) + rows.begin, lda, T(-1), T(1));
  }

  /// A member's part of the rows below the diagonal block of panel k, counted from the first one.
  Range RowsBelow(int k, const Team& team) const {
    return TeamSliceRule(blocks_.RowsFrom(k + 1), GemmRegisterBlockM<T>(), team.members, team.rank);
  }

  const BlockColumns<T> blocks_;
  const TeamPartition teams_;
  const PivotSlots<T> slots_;
  LuTaskDag graph_;
  const Buffer<int> leafWidths_;
  const Buffer<LuTeam> shared_;
  const PackedPanelRing<T> ring_;
  int info_ = 0;
};

}  // namespace

template <class T>
int GetrfThreaded(const LuPanel<T>& matrix, const GetrfPlan& plan) {
  Factorization<T> factorization(matrix, plan);
  if (const char* const fault = factorization.Fault()) {
    OrvInform(fault);
    return GetrfReference(matrix, plan.budget);
  }
  return factorization.Run();
}

#define QLAPACK_DEFINE(letter, T) template int GetrfThreaded(const LuPanel<T>&, const GetrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
