#include "lapack/lu/getrf2.h"

#include <algorithm>

#include "lapack/lu/getrf_tuning.h"
#include "lapack/lu/lu_by_rows.h"
#include "lapack/lu/small_lu.h"
#include "lapack/lu/tiny.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// Splits the columns in two, factors the left part, brings the right one up to date and factors
/// that. All parts begin on the diagonal. Each member of the team solves for columns of its own,
/// and multiplies rows of its own.
template <class T>
class Recursion {
 public:
  Recursion(const LuPanel<T>& matrix, const Team& team, PivotCandidate<T>* candidates)
      : matrix_(matrix),
        a_{matrix.a, matrix.rows, matrix.columns, matrix.lda},
        team_(team),
        candidates_(candidates) {}

  /// Factors the columns first, ..., end - 1. Returns INFO.
  int Factor(int first, int end) const {
    if (end - first <= kPanelWidth) return FactorLeaf(first, end);
    const int middle = first + (end - first) / 2 / kColumnUnit<T> * kColumnUnit<T>;
    const int infoOfLeft = Factor(first, middle);
    BringUpToDate(first, middle, end);
    const int infoOfRight = Factor(middle, end);
    team_.Wait();  // for the interchanges
    Interchange({middle, end}, MyColumns(first, middle));
    return infoOfLeft != 0 ? infoOfLeft : infoOfRight;
  }

  /// The columns middle, ..., end - 1, for the pivots first, ..., middle - 1.
  void BringUpToDate(int first, int middle, int end) const {
    const int known = middle - first;
    const Range columns = MyColumns(middle, end);
    team_.Wait();  // for the others' rows of L, and for the interchanges
    Interchange({first, middle}, columns);
    Solve(Triangle::Lower, a_.Block(first, first, known, known),
          a_.Block(first, columns.begin, known, columns.Count()), Diagonal::Unit);
    team_.Wait();  // for the others' columns of U
    const Range rows = TeamSlice(matrix_.rows - middle, GemmRegisterBlockM<T>(), team_);
    if (rows.Count() == 0) return;
    SubtractProduct(a_.Block(middle + rows.begin, first, rows.Count(), known),
                    a_.Block(first, middle, known, end - middle),
                    a_.Block(middle + rows.begin, middle, rows.Count(), end - middle));
  }

 private:
  static constexpr int kPanelWidth = 48;

  int FactorLeaf(int first, int end) const {
    int* const ipiv = matrix_.ipiv + first;
    const int info = FactorLuPanel<T>(
        {matrix_.rows - first, end - first, a_.Block(first, first, 0, 0).data, a_.ld, ipiv}, team_,
        candidates_);
    // The others have read what they need.
    for (int i = 0; team_.IsLeader() && i < end - first; ++i) ipiv[i] += first;
    return info == 0 ? 0 : first + info;
  }

  Range MyColumns(int first, int end) const {
    const Range mine = Share(end - first, team_.members, team_.rank);
    return {first + mine.begin, first + mine.end};
  }

  /// Moves rows in some columns as the pivots ask for.
  void Interchange(Range pivots, Range columns) const {
    InterchangeRows(pivots, matrix_.ipiv + pivots.begin, columns.Count(),
                    a_.Block(0, columns.begin, 0, 0).data, a_.ld);
  }

  const LuPanel<T>& matrix_;
  const View<T> a_;
  const Team& team_;
  PivotCandidate<T>* const candidates_;
};

/// Whether a copy pays in which rows lie in one piece: where a thread's caches hold the matrix.
template <class T>
bool IsForRows(const LuPanel<T>& matrix) {
  constexpr std::int64_t kMostBytes = 3'000'000;
  const std::int64_t elements = std::int64_t{matrix.rows} * matrix.columns;
  return elements <= kMostBytes / static_cast<int>(sizeof(T)) && matrix.rows < 2 * matrix.columns;
}

template <class T>
int FactorWithRoom(const LuPanel<T>& matrix) {
  const int order = std::max(matrix.rows, matrix.columns);
  if (order <= kTinyOrder<T>) return FactorTiny(matrix);
  if (order <= kSmallOrder<T>) return FactorSmall(matrix);
  if (IsForRows(matrix)) {
    if (const auto info = FactorByRows(matrix)) return *info;
  }
  return FactorOnTeam<T>(matrix, kAlone, nullptr);
}

}  // namespace

template <class T>
int FactorOnTeam(const LuPanel<T>& matrix, const Team& team, PivotCandidate<T>* candidates) {
  const int pivots = std::min(matrix.rows, matrix.columns);
  const Recursion<T> recursion(matrix, team, candidates);
  const int info = recursion.Factor(0, pivots);
  if (pivots < matrix.columns) recursion.BringUpToDate(0, pivots, matrix.columns);
  return info;
}

template <class T>
int Getrf2Alone(const LuPanel<T>& matrix, ThreadBudget budget) {
  int info = 0;
  OnWorkers(budget.policy == ThreadPolicyAll ? budget.threads : 1, [&](int member, int) {
    if (member == 0) info = FactorWithRoom(matrix);
  });
  return info;
}

template <class T>
int Getrf2TeamThread(const LuPanel<T>& matrix, ThreadBudget budget) {
  const int members = TeamForTall<T>(matrix.rows, matrix.columns, budget.threads);
  if (members <= 1 || matrix.rows <= matrix.columns) return Getrf2Alone(matrix, budget);
  const auto candidates = AllocateCandidates<T>(members);
  if (!candidates) {
    OrvInform(
        "GETRF2_TEAM_THREAD: memory allocation error for work arrays, getrf netlib will be used");
    return GetrfByReference(matrix);
  }
  TeamBarrierArea barrier;
  BarrierInit(&barrier, members);
  int info = 0;
  OnWorkers(members, [&](int thread, int threads) {
    const Team team = threads < members ? kAlone : Team{&barrier, members, thread};
    if (thread >= team.members) return;
    const int infoOfMember = FactorOnTeam(matrix, team, candidates.get());
    if (team.IsLeader()) info = infoOfMember;
  });
  return info;
}

template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  *info = Getrf2TeamThread(LuPanel<T>{*m, *n, a, *lda, ipiv}, AskThreadBudget());
}

#define QLAPACK_DEFINE(letter, T)                                                \
  template int FactorOnTeam(const LuPanel<T>&, const Team&, PivotCandidate<T>*); \
  template int Getrf2Alone(const LuPanel<T>&, ThreadBudget);                     \
  template int Getrf2TeamThread(const LuPanel<T>&, ThreadBudget);                \
  template void Getrf2TeamEntry(const int*, const int*, T*, const int*, int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
