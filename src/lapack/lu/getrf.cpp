// ?GETRF: P L U of a general matrix, with partial pivoting. Panel k is block column k from its
// diagonal block down:
//
//     for k = 0, 1, ...
//       P(k) L(:,k) U(k,k) = panel k
//       A(:,j) = P(k)^T A(:,j)              for j > k, and for L where j < k
//       U(k,j) = L(k,k)^-1 A(k,j)           for j > k
//       A(i,j) = A(i,j) - L(i,k) U(k,j)     for i, j > k
//
// LuTaskDag hands these steps out to threads and to teams of them.

#include "lapack/lu/getrf.h"

#include <algorithm>
#include <optional>

#include "frame/arguments.h"
#include "lapack/lu/getrf_tuning.h"
#include "qlapack.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// What the teams of a region share, readied; empty when memory is short.
Buffer<LuTeam> SetUpTeams(const TeamPartition& partition) {
  auto teams = AllocateZeroed<LuTeam>(partition.TeamCount());
  for (int i = 0; teams && i < partition.TeamCount(); ++i) {
    BarrierInit(&teams[i].barrier, i == 0 ? partition.panelTeam : partition.updateTeam);
  }
  return teams;
}

template <class T>
class Factorization {
 public:
  Factorization(const LuPanel<T>& matrix, const GetrfPlan& plan)
      : a_{matrix.a, matrix.rows, matrix.columns, matrix.lda},
        ipiv_(matrix.ipiv),
        nb_(plan.blockSize),
        panels_((std::min(a_.rows, a_.columns) + nb_ - 1) / nb_),
        teams_(plan.teams),
        candidates_(AllocateCandidates<T>(LargestTeam())),
        graph_(panels_, (a_.columns + nb_ - 1) / nb_),
        shared_(SetUpTeams(teams_)),
        packed_(plan.packsPanels
                    ? AllocateBuffer<T>(std::min(panels_, LuTaskDag::kWindow) * PackedSize())
                    : nullptr) {}

  /// The message that says which memory is missing; NULL when the work can begin.
  const char* Fault() const {
    if (!candidates_) {
      return "GETRF_ORV_THREAD: memory allocation error for work arrays, getrf netlib will be used";
    }
    if (!graph_.IsAllocated()) {
      return "GETRF_ORV_THREAD: dag initialization failed, getrf netlib will be used";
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
    const int firstTeam = std::clamp(TeamForTall<T>(a_.rows, nb_, threads), 1, threads);
    TeamBarrierArea barrier;
    BarrierInit(&barrier, firstTeam);
    OnWorkers(threads, [&](int thread, int members) {
      // With fewer threads than planned, the teams would wait for members that never come.
      const bool isComplete = members == threads;
      const Team team = isComplete ? Team{&barrier, firstTeam, thread} : kAlone;
      if (thread < team.members) {
        FactorPanel(0, team);
        team.Wait();
        if (team.IsLeader()) graph_.BeginWithPanel();
      }
      Work(thread, isComplete ? teams_ : TeamPartition{members});
    });
    return info_;
  }

 private:
  /// What each thread does.
  void Work(int thread, const TeamPartition& teams) {
    LuWorker worker(graph_, teams, shared_.get(), thread);
    WorkOn(worker, [this](const LuTask& task) {
      const auto& [k, j, team, last] = task;
      if (k == j) {
        FactorPanel(k, team);
      } else if (k < j) {
        for (int panel = k; panel <= last; ++panel) Update(panel, j, team);
      } else {
        Interchange(k, last, j);
      }
    });
  }

  void FactorPanel(int k, const Team& team) {
    const LuPanel<T> panel = Panel(k);
    const int info = FactorOnTeam(panel, team, candidates_.get());
    // One panel is factored at a time, from the left: the first zero pivot stays.
    if (team.IsLeader() && info_ == 0 && info > 0) info_ = k * nb_ + info;
    team.Wait();
    for (int i = 0; team.IsLeader() && i < panel.Pivots(); ++i) panel.ipiv[i] += k * nb_;
    if (packed_ && k < panels_ - 1) Pack(k, team);
  }

  void Update(int k, int j, const Team& team) const {
    const View<T> u = Block(k, j);
    if (team.IsLeader()) {
      Interchange(k, k, j);
      Solve(Triangle::Lower, Block(k, k), u, Diagonal::Unit);
    }
    team.Wait();
    const Range mine = RowsBelow(k, team);
    if (mine.Count() > 0) SubtractProduct(FactorL(k, mine), u, Rows(k, mine, j));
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
    return TeamSliceRule(std::max(0, RowsFrom(k + 1)), GemmRegisterBlockM<T>(), team.members,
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

  /// The largest team that factors a panel is that for the first one.
  int LargestTeam() const {
    return std::max(teams_.panelTeam, TeamForTall<T>(a_.rows, nb_, teams_.threads));
  }

  const View<T> a_;
  int* const ipiv_;
  const int nb_;
  const int panels_;
  const TeamPartition teams_;
  const Buffer<PivotCandidate<T>> candidates_;
  LuTaskDag graph_;
  const Buffer<LuTeam> shared_;
  const Buffer<T> packed_;
  int info_ = 0;
};

/// Whether other threads would gain little or nothing, as with eight on x86-64 cores.
template <class T>
bool IsForOne(std::int64_t m, std::int64_t n) {
  constexpr int kOrder = PerPrecision<T>(380, 390, 260, 200);
  return m * n <= kOrder * kOrder;
}

/// How to factor an m x n matrix by block columns; none where one thread serves better.
template <class T>
std::optional<GetrfPlan> PlanGetrf(int m, int n, ThreadBudget budget) {
  if (budget.threads <= 1 || IsForOne<T>(m, n)) return std::nullopt;
  const GetrfTuning tuned = GetrfTune<T>(m, n, budget.threads);
  if (tuned.threads == 1 || n <= tuned.blockSize) return std::nullopt;
  return GetrfPlan{budget,
                   {tuned.threads, tuned.panelTeam, tuned.updateTeam},
                   tuned.blockSize,
                   tuned.packsPanels};
}

template <class T>
int Factor(const LuPanel<T>& matrix);

/// The square part of a wide matrix has all pivots. The columns behind it wait for nothing else.
template <class T>
int FactorWide(const LuPanel<T>& matrix, int threads) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  const int info = Factor(LuPanel<T>{m, m, a, lda, ipiv});
  const View<T> whole = {a, m, n, lda};
  OnWorkers(threads, [&](int member, int members) {
    const Range mine = Share(n - m, members, member);
    const View<T> u = whole.Block(0, m + mine.begin, m, mine.Count());
    InterchangeRows({0, m}, ipiv, u.columns, u.data, u.ld);
    Solve(Triangle::Lower, whole.Block(0, 0, m, m), u, Diagonal::Unit);
  });
  return info;
}

template <class T>
int Factor(const LuPanel<T>& matrix) {
  const int m = matrix.rows;
  const int n = matrix.columns;
  if (m == 0 || n == 0) return 0;
  const bool isTall = m > 999 && 8 * std::int64_t{n} <= m;
  if (!isTall && IsForOne<T>(m, n) && OrvGetThreadUsingPolicy() != ThreadPolicyAll) {
    return Getrf2Alone(matrix, {1, ThreadPolicyTuned});
  }
  const ThreadBudget budget = AskThreadBudget();
  if (isTall) return Getrf2TeamThread(matrix, budget);
  if (budget.threads > 1 && n / 2 > m) return FactorWide(matrix, budget.threads);
  if (const auto plan = PlanGetrf<T>(m, n, budget)) return GetrfThreaded(matrix, *plan);
  return Getrf2Alone(matrix, budget);
}

template <class T>
void Getrf(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  const bool isValid = CheckArguments<T>("GETRF", info, {m, n, a, lda, ipiv}, [&] {
    return *m < 0 ? 1 : *n < 0 ? 2 : *lda < std::max(1, *m) ? 4 : 0;
  });
  if (isValid) *info = Factor(LuPanel<T>{*m, *n, a, *lda, ipiv});
}

}  // namespace

template <class T>
int GetrfThreaded(const LuPanel<T>& matrix, const GetrfPlan& plan) {
  Factorization<T> factorization(matrix, plan);
  if (const char* const fault = factorization.Fault()) {
    OrvInform(fault);
    return GetrfByReference(matrix);
  }
  return factorization.Run();
}

}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                               \
  template int qlapack::GetrfThreaded(const LuPanel<T>&, const GetrfPlan&);                     \
  void letter##getrf_(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) { \
    qlapack::Getrf(m, n, a, lda, ipiv, info);                                                   \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
