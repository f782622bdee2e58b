#include "lapack/orthogonal/by_rows.h"

#include <algorithm>
#include <cmath>

#include "frame/buffer.h"
#include "householder/plain_elements.h"
#include "lapack/orthogonal/one_by_one.h"
#include "lapack/orthogonal/rows_of_member.h"
#include "threads/shared_steps.h"

namespace qlapack {
namespace {

/// The reflectors of a panel, where speed doesn't matter.
constexpr int kWidthBesideNaN = 32;

/// A single row without gaps is a column of the same numbers, but for conjugates.
template <class T>
View<T> Straightened(const View<T>& a) {
  const bool isStraight = !kIsComplex<std::remove_const_t<T>> && a.columns == 1 && a.ld == 1;
  return a.isAdjoint && isStraight ? View<T>{a.data, a.rows, 1, a.rows} : a;
}

/// Calls work(team, room, next) on every member of a team, where next(step) returns when all shares
/// of a step are done. Returns false, with nothing done, when memory is short.
template <class T, class Work>
bool InSteps(int threads, std::int64_t size, Work work) {
  return WithRoom<T>(size, [&](T* room) {
    if (room == nullptr) return false;
    if (threads == 1) {
      work(kAlone, room, [](auto step) { step(0); });
      return true;
    }
    SharedSteps steps(threads);
    if (!steps.IsAllocated()) return false;
    OnWorkers(threads, [&](int member, int members) {
      work({nullptr, threads, member}, room, steps.For(member, members));
    });
    return true;
  });
}

/// Equal panels, none of which has more than `most` reflectors. Few reflectors come in fours.
int WidthOfPanels(int reflectors, int most) {
  if (most <= kFewReflectors) return std::min(most, reflectors);
  const int panels = (reflectors + most - 1) / most;
  return (reflectors + panels - 1) / panels;
}

}  // namespace

template <class T>
bool ApplyByRows(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                 const View<T>& lines, const PanelPlan& plan) {
  const View<const T> reflectors = Straightened(stored);
  const View<T> c = Straightened(lines);
  if (plan.threads == 1 && OneByOne<T>::IsFor(reflectors, c)) {
    OneByOne<T>(reflectors, isBackward, tau).Apply(op, c);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors.columns, plan.width);
  const typename RowsOfMember<T>::Lines met = {c.columns, c.columns};
  return InSteps<T>(
      threads, RowsOfMember<T>::Room(width, met, threads),
      [&](const Team& team, T* room, auto next) {
        RowsOfMember<T>(team, reflectors, isBackward, tau, width, met, room).Apply(next, op, c);
      });
}

template <class T>
bool FormByRows(const View<T>& lines, int reflectors, bool isBackward, const T* tau,
                const PanelPlan& plan) {
  if (lines.isAdjoint && lines.columns == 1 && lines.ld == 1) {
    // Where it is stored, the row is a column made of the conjugate reflector.
    const T factor = reflectors == 1 ? Conj(*tau) : T(0);
    return FormByRows({lines.data, lines.rows, 1, lines.rows}, reflectors, isBackward, &factor,
                      plan);
  }
  const View<T>& q = lines;
  const View<T> v = q.Block(0, isBackward ? q.columns - reflectors : 0, q.rows, reflectors);
  if (plan.threads == 1 && OneByOne<T>::IsFor(v, q)) {
    OneByOne<T>(v, isBackward, tau).Form(q);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors, plan.width);
  const typename RowsOfMember<T>::Lines met = {width < reflectors ? q.columns - width : 0,
                                               q.columns};
  return InSteps<T>(threads, RowsOfMember<T>::Room(width, met, threads),
                    [&](const Team& team, T* room, auto next) {
                      RowsOfMember<T>(team, v, isBackward, tau, width, met, room).Form(next, q);
                    });
}

template <class T>
void FormBesideNaN(const View<T>& q, int before, int reflectors, bool isBackward, const T* tau) {
  const PlainElements<T> at(q, isBackward);
  const auto isFinite = [&](int j) {
    Real<T> sum = Abs1(tau[isBackward ? reflectors - 1 - j : j]);
    for (std::int64_t i = std::int64_t{before} + j + 1; i < q.rows; ++i) sum += Abs1(at(i, j));
    return std::isfinite(sum);
  };
  int clean = 0;
  while (clean < reflectors && isFinite(clean)) ++clean;

  const int rows = q.rows - before;
  const View<T> part =
      isBackward ? q.Block(0, q.columns - clean, rows, clean) : q.Block(before, 0, rows, clean);
  const T* const tauOfPart = tau + (isBackward ? reflectors - clean : 0);
  const PanelPlan plan = {1, kWidthBesideNaN, 1, PanelWay::ByRows};
  if (clean > 0 && !FormByRows(part, clean, isBackward, tauOfPart, plan)) clean = 0;
  for (int j = 0; j < q.columns; ++j) {
    for (int i = 0; i < (j < clean ? before : q.rows); ++i) at(i, j) = j < clean ? T(0) : NaN<T>();
  }
}

#define QLAPACK_DEFINE(letter, T)                                                     \
  template bool ApplyByRows(Op, const View<const T>&, bool, const T*, const View<T>&, \
                            const PanelPlan&);                                        \
  template bool FormByRows(const View<T>&, int, bool, const T*, const PanelPlan&);    \
  template void FormBesideNaN(const View<T>&, int, int, bool, const T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
