// P L U by block columns. Panel k is block column k from its diagonal block down:
//
//     for k = 0, 1, ...
//       P(k) L(:,k) U(k,k) = panel k
//       A(:,j) = P(k)^T A(:,j)              for j > k, and for L where j < k
//       U(k,j) = L(k,k)^-1 A(k,j)           for j > k
//       A(i,j) = A(i,j) - L(i,k) U(k,j)     for i, j > k
//
// LuTaskDag hands these steps out to threads, and panels to teams of them.

#include "lapack/lu/lu_by_blocks.h"

#include <algorithm>

#include "lapack/lu/lu_in_halves.h"
#include "threads/team.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

template <class T>
class LuByBlocks {
 public:
  LuByBlocks(const LuPanel<T>& matrix, const GetrfPlan& plan)
      : a_{matrix.a, matrix.rows, matrix.columns, matrix.lda},
        ipiv_(matrix.ipiv),
        nb_(plan.blockSize),
        panels_((std::min(a_.rows, a_.columns) + nb_ - 1) / nb_),
        sizes_(SizesOfTeams(plan)),
        shares_(AllocateLuShares<T>(sizes_.Largest())),
        graph_(panels_, (a_.columns + nb_ - 1) / nb_),
        place_(sizes_),
        packed_(plan.packsPanels
                    ? AllocateBuffer<T>(std::min(panels_, LuTaskDag::kWindow) * PackedSize())
                    : nullptr) {}

  /// The message that says which memory is missing; NULL when the work can begin. Programs may know
  /// these texts: so they stay, though one thread does what the reference routine did.
  const char* Fault() const {
    if (!shares_) {
      return "GETRF_ORV_THREAD: memory allocation error for work arrays, getrf netlib will be used";
    }
    if (!graph_.IsAllocated()) {
      return "GETRF_ORV_THREAD: dag initialization failed, getrf netlib will be used";
    }
    if (!place_.IsAllocated()) {
      return "GETRF_ORV_THREAD: memory allocation error for array of barriers, getrf netlib will "
             "be used";
    }
    return nullptr;
  }

  /// Returns INFO.
  int Run() {
    OnWorkers(sizes_.threads, [this](int, int) {
      LuWorker worker(graph_, place_);
      WorkOn(worker, [this](const LuTask& task) { Do(task); });
    });
    return info_;
  }

 private:
  LuTeamSizes SizesOfTeams(const GetrfPlan& plan) const {
    LuTeamSizes sizes = plan.teams;
    sizes.firstTeam = std::clamp(TeamForTall<T>(a_.rows, nb_, sizes.threads), 1, sizes.threads);
    return sizes;
  }

  void Do(const LuTask& task) {
    const auto& [k, j, last, next] = task;
    if (k == j) {
      FactorPanel(k, next);
    } else if (k < j) {
      for (int panel = k; panel <= last; ++panel) Update(panel, j);
    } else {
      Interchange(k, last, j);
    }
  }

  void FactorPanel(int k, const Steps& next) {
    const LuPanel<T> panel = Panel(k);
    FactorInHalves(panel, next, shares_.get());
    next([&](int share) {
      if (share == 0) {
        // One panel is factored at a time, from the left: the first zero pivot stays.
        const int info = FirstZeroOnDiagonal(panel.Pivots(), panel.a, panel.lda);
        if (info_ == 0 && info > 0) info_ = k * nb_ + info;
        for (int i = 0; i < panel.Pivots(); ++i) panel.ipiv[i] += k * nb_;
      }
      if (packed_ && k < panels_ - 1) Pack(k, {next.Shares(), share});
    });
  }

  void Update(int k, int j) const {
    const View<T> u = Block(k, j);
    Interchange(k, k, j);
    Solve(Triangle::Lower, Block(k, k), u, Diagonal::Unit);
    const Range below = RowsBelow(k, kAlone);
    if (below.Count() > 0) SubtractProduct(FactorL(k, below), u, Rows(k, below, j));
  }

  /// Interchanges the rows of block column j as the panels first, ..., last did.
  void Interchange(int first, int last, int j) const {
    const View<T> columns = a_.Block(0, j * std::int64_t{nb_}, a_.rows, Width(j));
    const Range pivots = {first * nb_, last * nb_ + Panel(last).Pivots()};
    InterchangeRows(pivots, ipiv_ + pivots.begin, columns.columns, columns.data, columns.ld);
  }

  // ---- blocks of the matrix

  int RowsFrom(int i) const { return a_.rows - i * nb_; }
  int Width(int j) const { return std::min(nb_, a_.columns - j * nb_); }

  View<T> Block(std::int64_t i, std::int64_t j) const {
    return a_.Block(i * nb_, j * nb_, std::min(nb_, RowsFrom(i)), Width(j));
  }
  LuPanel<T> Panel(int k) const {
    return {RowsFrom(k), Width(k), Block(k, k).data, a_.ld, ipiv_ + k * nb_};
  }

  /// Some of the rows below the diagonal block of panel k, in block column j.
  View<T> Rows(std::int64_t k, Range rows, std::int64_t j) const {
    return a_.Block((k + 1) * nb_ + rows.begin, j * nb_, rows.Count(), Width(j));
  }
  /// A member's part of these rows.
  Range RowsBelow(int k, const Team& team) const {
    return ShareInUnits(std::max(0, RowsFrom(k + 1)), GemmRegisterBlockM<T>(), team.members,
                        team.rank);
  }

  // ---- packed panels: packed once, L serves all updates by the panel

  /// There is room for the panels that are in use at once.
  std::int64_t PackedSize() const { return std::int64_t{nb_} * std::max(0, RowsFrom(1)); }
  T* PackedRows(int k, Range rows) const {
    return packed_.get() + k % LuTaskDag::kWindow * PackedSize() + rows.begin * nb_;
  }

  void Pack(int k, const Team& team) const {
    const Range mine = RowsBelow(k, team);
    if (mine.Count() == 0) return;
    const View<T> l = Rows(k, mine, k);
    PackLeftFactor(l, l, PackedRows(k, mine));
  }
  /// Some rows of L in panel k, as products take them.
  View<const T> FactorL(int k, Range rows) const {
    View<T> l = Rows(k, rows, k);
    if (packed_) {
      l.data = PackedRows(k, rows);
      l.packed = kPackedA;
    }
    return l;
  }

  const View<T> a_;
  int* const ipiv_;
  const int nb_;
  const int panels_;
  const LuTeamSizes sizes_;
  const Buffer<LuShare<T>> shares_;
  LuTaskDag graph_;
  const LuMeetingPlace place_;
  const Buffer<T> packed_;
  int info_ = 0;
};

}  // namespace

template <class T>
int FactorLuByBlocks(const LuPanel<T>& matrix, const GetrfPlan& plan) {
  LuByBlocks<T> factorization(matrix, plan);
  if (const char* const fault = factorization.Fault()) {
    OrvInform(fault);
    return FactorInHalvesAlone(matrix);
  }
  return factorization.Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template int FactorLuByBlocks(const LuPanel<T>&, const GetrfPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
