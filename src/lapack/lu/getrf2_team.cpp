#include "lapack/lu/getrf2_team.h"

#include <algorithm>

#include "gemm/gemm_team.h"
#include "lapack/lu/getrf2_tuning.h"
#include "lapack/lu/getrf_reference.h"
#include "tiles/trsm.h"

namespace qlapack {
namespace {

/// Splits the columns in two, factors the left part, brings the right one up to date and factors
/// that. All parts begin on the diagonal of the panel.
template <class T>
class Recursion {
 public:
  Recursion(const LuPanel<T>& panel, int leafWidth, const Team& team, const PivotSlots<T>* slots)
      : panel_(panel),
        leafWidth_(std::clamp(leafWidth, 1, kWidestLeaf)),
        team_(team),
        slots_(slots) {}

  /// Factors the columns first, ..., end - 1. Returns INFO.
  int Factor(int first, int end) const {
    if (end - first <= leafWidth_) return Getf2Team(panel_, first, end, team_, slots_);

    const int middle = first + (end - first + 1) / 2;
    const int infoOfLeft = Factor(first, middle);
    team_.Wait();  // for the others' rows of L, and for the interchanges
    SolveForRowsOfU(first, middle, end);
    team_.Wait();  // for the others' columns of U
    GemmSliceTeam(team_, Op::None, Op::None, panel_.rows - middle, end - middle, middle - first,
                  T(-1), At(middle, first), panel_.lda, At(first, middle), panel_.lda, T(1),
                  At(middle, middle), panel_.lda);
    const int infoOfRight = Factor(middle, end);
    team_.Wait();  // for the interchanges
    Interchange(middle, end, MyColumns(first, middle));
    return infoOfLeft != 0 ? infoOfLeft : infoOfRight;
  }

  /// Rows first, ..., middle - 1 of U in the columns middle, ..., end - 1.
  void SolveForRowsOfU(int first, int middle, int end) const {
    const Range mine = MyColumns(middle, end);
    Interchange(first, middle, mine);
    TileTrsm(Side::Left, Triangle::Lower, Op::None, Diagonal::Unit, middle - first, mine.Count(),
             At(first, first), panel_.lda, At(first, mine.begin), panel_.lda);
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return panel_.a + i + j * panel_.lda; }

  /// The part of the columns first, ..., end - 1 that this member works on.
  Range MyColumns(int first, int end) const {
    const Range mine = Share(end - first, team_.members, team_.rank);
    return {first + mine.begin, first + mine.end};
  }

  /// Moves rows in some columns as the pivots first, ..., end - 1 ask for.
  void Interchange(int first, int end, Range columns) const {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) {
      T* const column = At(0, j);
      for (int i = first; i < end; ++i) std::swap(column[i], column[panel_.ipiv[i] - 1]);
    }
  }

  const LuPanel<T>& panel_;
  const int leafWidth_;
  const Team& team_;
  const PivotSlots<T>* const slots_;
};

}  // namespace

template <class T>
int Getrf2Alone(const LuPanel<T>& panel) {
  constexpr int kLeafWidth = 8;
  const Recursion<T> recursion(panel, kLeafWidth, kAlone, nullptr);
  const int pivots = std::min(panel.rows, panel.columns);
  const int info = recursion.Factor(0, pivots);
  recursion.SolveForRowsOfU(0, pivots, panel.columns);
  return info;
}

template <class T>
int Getrf2TeamRecursive(const LuPanel<T>& panel, int leafWidth, const Team& team,
                        const PivotSlots<T>& slots) {
  if (panel.rows > panel.columns && panel.rows >= team.members) {
    return Recursion<T>(panel, leafWidth, team, &slots).Factor(0, panel.columns);
  }
  team.Wait();
  return team.IsLeader() ? Getrf2Alone(panel) : 0;
}

template <class T>
int Getrf2TeamThread(const LuPanel<T>& panel, ThreadBudget budget) {
  const int members = Getrf2Tune<T>(panel.rows, panel.columns, budget.threads, kGetrf2TeamSize);
  if (members < 1 || panel.rows <= panel.columns || panel.rows < members) {
    return GetrfReference(panel, budget);
  }
  const PivotSlots<T> slots(members);
  if (!slots.IsAllocated()) {
    OrvInform(
        "GETRF2_TEAM_THREAD: memory allocation error for work arrays, getrf netlib will be used");
    return GetrfReference(panel, budget);
  }
  const int leafWidth =
      Getrf2Tune<T>(panel.rows, panel.columns, TunedThreadRule(budget, members), kGetrf2LeafWidth);
  TeamBarrierArea barrier;
  BarrierInit(&barrier, members);
  int info = 0;
  // One thread alone also works in a region: outside of one, the BLAS would share out products that
  // are too small for that.
  OnWorkers(std::max(members, std::min(budget.threads, 2)), [&](int thread, int threads) {
    if (threads < members) {
      if (thread == 0) info = Getrf2Alone(panel);
    } else if (thread < members) {
      const Team team = {&barrier, members, thread};
      const int infoOfMember = Getrf2TeamRecursive(panel, leafWidth, team, slots);
      if (team.IsLeader()) info = infoOfMember;
    }
  });
  return info;
}

template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  *info = Getrf2TeamThread(LuPanel<T>{*m, *n, a, *lda, ipiv}, AskThreadBudget());
}

#define QLAPACK_DEFINE(letter, T)                                                              \
  template int Getrf2Alone(const LuPanel<T>&);                                                 \
  template int Getrf2TeamRecursive(const LuPanel<T>&, int, const Team&, const PivotSlots<T>&); \
  template int Getrf2TeamThread(const LuPanel<T>&, ThreadBudget);                              \
  template void Getrf2TeamEntry(const int*, const int*, T*, const int*, int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
