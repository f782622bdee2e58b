/*
 * Factors by recursion over the columns: the left half, then the right half brought up to date
 * with it, then the right half itself. Pieces of at most 48 columns go to FactorLuPanel. The
 * threads of a team walk through the same recursion and divide the work only inside the functions
 * given to `next_`. INFO is read from the diagonal at the end, so a zero pivot does not stop the
 * recursion.
 */
#include "lapack/lu/lu_in_halves.h"

#include <algorithm>

#include "lapack/lu/getrf_tuning.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// Splits the columns in two, factors the left part, brings the right one up to date and factors
/// that. All parts begin on the diagonal. In a step, each share has columns or rows of its own.
template <class T>
class LuInHalves {
 public:
  LuInHalves(const LuPanel<T>& matrix, const Steps& next, LuShare<T>* shares)
      : matrix_(matrix),
        a_{matrix.a, matrix.rows, matrix.columns, matrix.lda},
        next_(next),
        shares_(shares) {}

  /// Factors the columns first, ..., end - 1.
  void Factor(int first, int end) const {
    if (end - first <= kPanelWidth) {
      return FactorLuPanel(matrix_, {first, end}, next_, shares_);
    }
    // Half of the columns, rounded down to whole units: with a unit of 8, 100 columns from 0 split
    // at 50 / 8 * 8 = 48, and the other 52 at 48 + 24 = 72.
    const int middle = first + (end - first) / 2 / kColumnUnit<T> * kColumnUnit<T>;
    Factor(first, middle);
    BringUpToDate(first, middle, end);
    Factor(middle, end);
    // The right half moved rows only in its own columns, so L on the left has yet to follow.
    next_([&](int share) { Interchange({middle, end}, ColumnsOf(share, first, middle)); });
  }

  /// The columns middle, ..., end - 1, for the pivots first, ..., middle - 1.
  void BringUpToDate(int first, int middle, int end) const {
    const int known = middle - first;
    next_([&](int share) {
      const Range columns = ColumnsOf(share, middle, end);
      // Rows move before the solve, which needs them in pivoted order. Both write only this
      // share's columns, so one step is enough.
      Interchange({first, middle}, columns);
      Solve(Triangle::Lower, a_.Block(first, first, known, known),
            a_.Block(first, columns.begin, known, columns.Count()), Diagonal::Unit);
    });
    // This is a step of its own because each share of the rows reads U in all the columns, which
    // the step before divided among the shares.
    next_([&](int share) {
      const Range rows =
          ShareInUnits(matrix_.rows - middle, GemmRegisterBlockM<T>(), next_.Shares(), share);
      if (rows.Count() == 0) return;
      SubtractProduct(a_.Block(middle + rows.begin, first, rows.Count(), known),
                      a_.Block(first, middle, known, end - middle),
                      a_.Block(middle + rows.begin, middle, rows.Count(), end - middle));
    });
  }

 private:
  static constexpr int kPanelWidth = 48;

  Range ColumnsOf(int share, int first, int end) const {
    const Range mine = Share(end - first, next_.Shares(), share);
    return {first + mine.begin, first + mine.end};
  }

  /// Moves rows in some columns as the pivots ask for.
  void Interchange(Range pivots, Range columns) const {
    // Pivots count rows from the top of the matrix, so the columns are passed from row 0, while
    // `ipiv` begins at the first pivot of the range.
    InterchangeRows(pivots, matrix_.ipiv + pivots.begin, columns.Count(),
                    a_.Block(0, columns.begin, 0, 0).data, a_.ld);
  }

  const LuPanel<T>& matrix_;
  const View<T> a_;
  const Steps& next_;
  LuShare<T>* const shares_;
};

}  // namespace

template <class T>
void FactorInHalves(const LuPanel<T>& matrix, const Steps& next, LuShare<T>* shares) {
  LuShare<T> own[2];  // near the thread that uses it
  const int pivots = matrix.Pivots();
  // With a single share `shares` is not used and may be null.
  const LuInHalves<T> halves(matrix, next, next.Shares() == 1 ? own : shares);
  halves.Factor(0, pivots);
  // A matrix of 100 by 250 has 100 pivots: columns 100 to 249 get the interchanges and the solve,
  // and no rows are left for the product.
  if (pivots < matrix.columns) halves.BringUpToDate(0, pivots, matrix.columns);
}

template <class T>
int FactorInHalvesAlone(const LuPanel<T>& matrix) {
  FactorInHalves<T>(matrix, Steps(), nullptr);
  return FirstZeroOnDiagonal(matrix.Pivots(), matrix.a, matrix.lda);
}

template <class T>
int FactorByTeam(const LuPanel<T>& matrix, int members) {
  const auto shares = AllocateLuShares<T>(members);
  SharedSteps steps(members);
  if (!shares || !steps.IsAllocated()) {
    OrvInform(
        "GETRF2_TEAM_THREAD: memory allocation error for work arrays, getrf netlib will be used");
    return FactorInHalvesAlone(matrix);
  }
  OnWorkers(members, [&](int thread, int threads) {
    auto next = steps.For(thread, threads);
    // Work is cut by `members`, for which the room was made, and not by `threads`.
    FactorInHalves(matrix, Steps(next, members), shares.get());
  });
  return FirstZeroOnDiagonal(matrix.Pivots(), matrix.a, matrix.lda);
}

template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  const ThreadBudget budget = AskThreadBudget();
  const int members = TunedThreadRule(budget, TeamForTall<T>(*m, *n, budget.threads));
  *info = FactorByTeam(LuPanel<T>{*m, *n, a, *lda, ipiv}, std::max(members, 1));
}

#define QLAPACK_DEFINE(letter, T)                                             \
  template void FactorInHalves(const LuPanel<T>&, const Steps&, LuShare<T>*); \
  template int FactorInHalvesAlone(const LuPanel<T>&);                        \
  template int FactorByTeam(const LuPanel<T>&, int);                          \
  template void Getrf2TeamEntry(const int*, const int*, T*, const int*, int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
