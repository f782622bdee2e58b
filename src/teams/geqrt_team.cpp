#include "teams/geqrt_team.h"

#include <limits>
#include <mutex>

#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/tuning.h"
#include "frame/workspace.h"
#include "householder/block_reflector.h"
#include "householder/panel.h"
#include "householder/plain_elements.h"
#include "householder/reflector.h"
#include "teams/gemm_team.h"

namespace qlapack {
namespace {

/// The threads that pay for so many rows.
constexpr UpTo<int> kThreadsOfNarrowPanel[] = {{5000, 4}, {20000, 8}, {50000, 12}, {kAnySize, 16}};
constexpr UpTo<int> kThreadsOfPanel[] = {{1000, 4}, {10000, 16}, {kAnySize, 32}};

int ThreadsFor(int m, int n, ThreadBudget budget) {
  const int most = n <= 10 ? SettingFor(kThreadsOfNarrowPanel, m) : SettingFor(kThreadsOfPanel, m);
  return TunedThreadRule(budget, std::min(budget.threads, most));
}

/// Runs together(barrier, team) on as many of the threads as come.
template <class Together>
void OnAnyTeam(int threads, const Together& together) {
  TeamBarrierArea barrier;
  std::once_flag once;
  OnWorkersAtOnce(threads, [&](int member, int members) {
    std::call_once(once, BarrierInit, &barrier, members);
    together(&barrier, Team{members, member});
  });
}

/// Ends with a wait. `room` takes a mark for each column, and SharedPanel's work memory.
template <class T>
void FactorTogether(TeamBarrierArea* barrier, const Team& team, const View<T>& a, T* tau, T* room) {
  const int n = a.columns, shares = SharesOfRows<T>(a.rows, n, team.members);
  SharedPanel<T> panel(shares, a.rows, n, std::min(a.rows, n), tau, room, room + n);
  const Range mine = ShareOfRows<T>(a.rows, shares, team.rank);
  if (mine.Count() > 0) panel.Begin(team.rank, a.Block(mine.begin, 0, mine.Count(), n), mine.begin);
  BarrierWait(barrier, team.rank);
  panel.Factor(barrier, team);
}

/// Column by column, without any memory.
template <class T>
void FactorInPlace(const View<T>& a, T* tau) {
  const PlainElements<T> at(a, false);
  for (int i = 0; i < std::min(a.rows, a.columns); ++i) {
    tau[i] = Larfg(a.rows - i, at(i, i), &at(i, i) + 1, 1);
    const auto v = [&](int l) { return at(l, i); };
    for (int j = i + 1; j < a.columns && tau[i] != T(0); ++j) {
      AddReflection(-Conj(tau[i]), i, a.rows, v, at, j);
    }
  }
}

/// T follows from V^H V = V2^H V2 + V1^H V1, where V1 is the triangle in the first rows of the
/// factors. `work` takes a block like T for each member, unless there is only one.
template <class T>
void FormTOfFactors(TeamBarrierArea* barrier, const Team& team, const View<T>& factors,
                    const T* tau, const View<T>& t, T* work) {
  const int k = t.rows;
  const View<T> v2 = factors.Block(k, 0, factors.rows - k, k);
  if (team.members == 1) {
    Multiply(1, v2.Adjoint(), v2, 0, t);  // A BLAS might start threads here.
  } else {
    GemmSplitKTeam(barrier, team, kAdjoint<T>, Op::None, k, k, v2.rows, T(1), v2.data, v2.ld,
                   v2.data, v2.ld, T(0), t.data, t.ld, work, k);
    BarrierWait(barrier, team.rank);
  }
  if (!team.IsLeader()) return;

  const PlainElements<T> v(factors, false), products(t, false);
  for (int j = 0; j < k; ++j) {
    for (int i = 0; i < j; ++i) {
      T sum = Conj(v(j, i));
      for (int l = j + 1; l < k; ++l) sum = Fma(Conj(v(l, i)), v(l, j), sum);
      products(i, j) += sum;
    }
  }
  FormT(tau, false, t);
}

}  // namespace

template <class T>
int GeqrtTeam(const char* flag, int m, int n, T* a, int lda, T* tau, T* t, int ldt, T* work,
              int lwork, ThreadBudget budget) {
  const double needed = 1.0 * n * n * budget.threads;
  if (lwork == -1) {
    const bool fits = needed <= std::numeric_limits<int>::max();
    *work = WorkspaceAnswer<T>(fits ? needed : n);
    return fits ? 0 : -1;
  }
  const int k = std::min(m, n);
  if (k == 0) return 0;
  const bool needsT = IsOneOf(flag, "R");
  const View<T> matrix = {a, m, n, lda}, square = {t, k, k, ldt};

  const int threads = SharesOfRows<T>(m, n, ThreadsFor(m, n, budget));
  const Buffer<T> room =
      lwork < needed ? nullptr : AllocateBuffer<T>(n + SharedPanel<T>::Room(m, n, threads));
  if (room) {
    OnAnyTeam(threads, [&](TeamBarrierArea* barrier, const Team& team) {
      FactorTogether(barrier, team, matrix, tau, room.get());
      if (needsT) FormTOfFactors(barrier, team, matrix, tau, square, work);
    });
  } else if (!needsT && lwork >= n) {  // with less, the reference would refuse
    int info = 0;
    fortran::geqrf_reference<T>(&m, &n, a, &lda, tau, work, &lwork, &info);
  } else {
    FactorInPlace(matrix, tau);
    if (needsT) FormTOfFactors<T>(nullptr, kAlone, matrix, tau, square, nullptr);
  }
  return 0;
}

#define QLAPACK_DEFINE(letter, T) template decltype(GeqrtTeam<T>) GeqrtTeam<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
