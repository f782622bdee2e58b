#include "lapack/lu/getrf2.h"

#include <algorithm>

#include "lapack/lu/getrf_tuning.h"
#include "lapack/lu/tiny.h"
#include "tiles/matrix.h"
#include "tiles/trsm.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// Splits the columns in two, factors the left part, brings the right one up to date and factors
/// that. All parts begin on the diagonal.
template <class T>
class Recursion {
 public:
  Recursion(const LuPanel<T>& matrix, T* room)
      : matrix_(matrix), a_{matrix.a, matrix.rows, matrix.columns, matrix.lda}, room_(room) {}

  /// Factors the columns first, ..., end - 1. Returns INFO.
  int Factor(int first, int end) const {
    if (end - first <= kPanelWidth) return FactorLeaf(first, end);
    const int middle = first + (end - first) / 2 / kStripWidth<T> * kStripWidth<T>;
    const int infoOfLeft = Factor(first, middle);
    BringUpToDate(first, middle, end);
    const int infoOfRight = Factor(middle, end);
    Interchange(middle, end, first, middle);
    return infoOfLeft != 0 ? infoOfLeft : infoOfRight;
  }

  /// The columns middle, ..., end - 1, for the pivots first, ..., middle - 1.
  void BringUpToDate(int first, int middle, int end) const {
    const int known = middle - first, width = end - middle, below = matrix_.rows - middle;
    const View<T> u = a_.Block(first, middle, known, width);
    Interchange(first, middle, middle, end);
    Solve(Triangle::Lower, a_.Block(first, first, known, known), u, Diagonal::Unit);
    if (below > 0) {
      SubtractProduct(a_.Block(middle, first, below, known), u,
                      a_.Block(middle, middle, below, width));
    }
  }

 private:
  static constexpr int kPanelWidth = 64;

  int FactorLeaf(int first, int end) const {
    int* const ipiv = matrix_.ipiv + first;
    const int info = FactorPanel(
        {matrix_.rows - first, end - first, a_.Block(first, first, 0, 0).data, a_.ld, ipiv}, room_);
    for (int i = 0; i < end - first; ++i) ipiv[i] += first;
    return info == 0 ? 0 : first + info;
  }

  /// Moves rows in the columns begin, ..., end - 1 as the pivots from `first` on ask for.
  void Interchange(int first, int endOfPivots, int begin, int end) const {
    InterchangeRows({first, endOfPivots}, matrix_.ipiv + first, end - begin,
                    a_.Block(0, begin, 0, 0).data, a_.ld);
  }

  const LuPanel<T>& matrix_;
  const View<T> a_;
  T* const room_;
};

constexpr int kRowsOnStack = 1024;

/// Not inlined: its caller's frame would grow.
template <class T>
[[gnu::noinline]] int FactorOnStack(const LuPanel<T>& matrix) {
  alignas(64) unsigned char room[StripSize<T>(kRowsOnStack) * sizeof(T)];
  return Getrf2Alone(matrix, reinterpret_cast<T*>(room));
}

template <class T>
int FactorWithRoom(const LuPanel<T>& matrix) {
  if (std::max(matrix.rows, matrix.columns) <= kTinyOrder) return FactorTiny(matrix);
  if (matrix.rows <= kRowsOnStack) return FactorOnStack(matrix);
  const auto room = AllocateBuffer<T>(StripSize<T>(matrix.rows));
  if (!room) return GetrfByReference(matrix);
  return Getrf2Alone(matrix, room.get());
}

}  // namespace

template <class T>
int Getrf2Alone(const LuPanel<T>& matrix, T* room) {
  const int pivots = std::min(matrix.rows, matrix.columns);
  const Recursion<T> recursion(matrix, room);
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

/// A panel's strips pass by all columns behind them, which is too much where many are left. So a
/// wide matrix is split in two, and the right part brought up to date by products of all threads.
template <class T>
int FactorInHalves(const LuPanel<T>& matrix, ThreadBudget budget) {
  const View<T> a = {matrix.a, matrix.rows, matrix.columns, matrix.lda};
  const int head = a.columns / 2, tail = a.columns - head, below = a.rows - head;
  const View<T> corner = a.Block(0, 0, head, head), u = a.Block(0, head, head, tail);
  const View<T> rest = a.Block(head, head, below, tail);
  const int one = 1;

  const int infoOfHead =
      Getrf2TeamThread(LuPanel<T>{a.rows, head, a.data, a.ld, matrix.ipiv}, budget);
  Laswp(&tail, u.data, &a.ld, &one, &head, matrix.ipiv, &one);
  SolveTriangular(Triangle::Lower, Op::None, Diagonal::Unit, head, tail, corner.data, a.ld, u.data,
                  a.ld);
  MultiplyOnAllThreads(T(-1), a.Block(head, 0, below, head), u, T(1), rest);
  int* const ipiv = matrix.ipiv + head;
  const int infoOfTail = Getrf2TeamThread(LuPanel<T>{below, tail, rest.data, a.ld, ipiv}, budget);
  Laswp(&head, a.Block(head, 0, below, head).data, &a.ld, &one, &tail, ipiv, &one);
  for (int i = 0; i < tail; ++i) ipiv[i] += head;
  return infoOfHead != 0 || infoOfTail == 0 ? infoOfHead : head + infoOfTail;
}

template <class T>
int Getrf2TeamThread(const LuPanel<T>& matrix, ThreadBudget budget) {
  constexpr int kWidestPanel = 400;
  const int members = TeamForTall<T>(matrix.rows, matrix.columns, budget.threads);
  if (members <= 1 || matrix.rows <= matrix.columns) return Getrf2Alone(matrix, budget);
  if (matrix.columns > kWidestPanel) return FactorInHalves(matrix, budget);
  const LuRoom<T> room(members, matrix.rows, matrix.columns);
  if (!room.IsAllocated()) {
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
    const int infoOfMember = FactorPanel(matrix, team, room);
    if (team.IsLeader()) info = infoOfMember;
  });
  return info;
}

template <class T>
void Getrf2TeamEntry(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info) {
  *info = Getrf2TeamThread(LuPanel<T>{*m, *n, a, *lda, ipiv}, AskThreadBudget());
}

#define QLAPACK_DEFINE(letter, T)                                 \
  template int Getrf2Alone(const LuPanel<T>&, T*);                \
  template int Getrf2Alone(const LuPanel<T>&, ThreadBudget);      \
  template int Getrf2TeamThread(const LuPanel<T>&, ThreadBudget); \
  template void Getrf2TeamEntry(const int*, const int*, T*, const int*, int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
