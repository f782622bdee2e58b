// The reduction Q^H A Q = T to tridiagonal form by a team of threads.
//
// Rows and columns are counted as stored_triangle.h tells, so each step takes the last column of
// what is left of the matrix. For c = n-1, n-2, ..., 1:
//
//     x = column c of what is left
//     H = I - tau v v^H, the reflector that leaves of x only the elements c and c-1
//     w = tau A v - (|tau|^2 v^H A v / 2) v, with which H^H A H = A - v w^H - w v^H
//
// A is updated only after a panel of columns, by a matrix product. Till then, with the vectors so
// far as the columns of V and W, what is left is A - V W^H - W V^H.
//
// Twice in a column the members of the team wait for each other: for the product A v, of which each
// has computed a part, and for the next x. All else each does for rows of its own, or for itself.

#include "lapack/reduction/sytrd_team.h"

#include <algorithm>

#include "frame/buffer.h"
#include "householder/reflector.h"
#include "lapack/reduction/stored_triangle.h"
#include "threads/waiting_team.h"

namespace qlapack {
namespace {

constexpr int kWidestPanel = 32;

/// The vectors of a reduction.
template <class T>
class Workspace {
 public:
  Workspace(const StoredTriangle<T>& matrix, const SytrdPlan& plan)
      : width_(plan.panelWidth),
        threads_(plan.threads),
        length_(matrix.VectorLength()),
        scalars_(RoundUp(2 * width_ + 1, kUnit<T>)),
        room_(AllocateZeroed<T>((3 * width_ + 1 + 2 * threads_) * length_ +
                                (threads_ + 1) * scalars_ + OwnStripes<T>::RoomFor(matrix))) {}

  bool IsAllocated() const { return room_ != nullptr; }

  // V stands before W and behind it, so both (V W) and (W V) are matrices.
  T* V(int j) const { return Vector(j); }
  T* W(int j) const { return Vector(width_ + j); }
  T* SecondV(int j) const { return Vector(2 * width_ + j); }
  T* X() const { return Vector(3 * width_); }

  // Of each member: its copy of v, its part of A v, and of V^H v, W^H v and v^H A v.
  T* OwnV(int rank) const { return Vector(3 * width_ + 1 + rank); }
  T* Product(int rank) const { return Vector(3 * width_ + 1 + threads_ + rank); }
  T* Scalars(int rank) const { return Vector(3 * width_ + 1 + 2 * threads_) + rank * scalars_; }

  /// A row of V and one of W.
  T* Row() const { return Scalars(threads_); }
  T* DiagonalGroups() const { return Row() + scalars_; }

 private:
  T* Vector(int i) const { return room_.get() + i * length_; }

  const int width_;
  const int threads_;
  const std::int64_t length_;
  const std::int64_t scalars_;
  const Buffer<T> room_;
};

/// Where the results go.
template <class T>
struct Tridiagonal {
  Real<T>* d;
  Real<T>* e;
  T* tau;
};

template <class T>
class Member {
 public:
  Member(const StoredTriangle<T>& a, const Tridiagonal<T>& result, const SytrdPlan& plan,
         const Workspace<T>& shared, const Team& team)
      : a_(a),
        result_(result),
        width_(plan.panelWidth),
        shared_(shared),
        team_(team),
        stripes_(a, plan.stripeWidth, team, shared.DiagonalGroups()),
        v_(shared.OwnV(team.rank)),
        product_(shared.Product(team.rank)),
        scalars_(shared.Scalars(team.rank)) {}

  /// Goes on with the leading part of order `from` until one of order `to` is left. x is there, and
  /// what is left is A.
  void Reduce(int from, int to) {
    for (int order = from; order > to;) {
      const int columns = std::min(width_, order);
      units_ = Share(RoundUp(order, kUnit<T>) / kUnit<T>, team_.members, team_.rank);
      stripes_.Prepare(order);
      for (int j = 0; j < columns; ++j) ReduceColumn(order - 1 - j, j);
      order -= columns;
      StoreReflectors(order, columns);
      if (order > 1) stripes_.Subtract(order - 1, shared_.V(0), shared_.W(0), 2 * width_);
      team_.Wait();
    }
  }

 private:
  void ReduceColumn(int c, int j) {
    if (team_.IsLeader()) result_.d[a_.Place(a_.n, c)] = std::real(a_.Row(shared_.X(), c));
    if (c == 0) return;
    const T tau = MakeReflector(c, j);
    MultiplyByReflector(c, j);
    team_.Wait();
    CompleteColumn(c, j, tau);
    team_.Wait();
  }

  /// The member's rows of vectors that are zero from row `count` on, in whole units.
  Range OwnRows(std::int64_t count) const {
    const std::int64_t all = RoundUp(count, kUnit<T>);
    return {std::min(units_.begin * kUnit<T>, all), std::min(units_.end * kUnit<T>, all)};
  }

  /// v and tau from x. Every member has the same numbers, and comes to the same results.
  T MakeReflector(int c, int j) {
    std::copy_n(a_.Rows(shared_.X(), {0, c}), c, a_.Rows(v_, {0, c}));
    a_.Row(v_, c) = 0;
    T& pivot = a_.Row(v_, c - 1);
    const T tau = Larfg(c, pivot, a_.Rows(v_, {0, c - 1}), 1);
    if (team_.IsLeader()) {
      const std::int64_t place = a_.Place(a_.n - 1, c - 1);
      result_.e[place] = std::real(pivot);
      result_.tau[place] = tau;
    }
    pivot = 1;

    const Range rows = OwnRows(c);
    for (T* const v : {shared_.V(j), shared_.SecondV(j)}) {
      std::copy_n(a_.Rows(v_, rows), rows.Count(), a_.Rows(v, rows));
    }
    return tau;
  }

  /// The member's parts of A v, V^H v, W^H v and v^H A v.
  void MultiplyByReflector(int c, int j) {
    const Range all = {0, RoundUp(c, kUnit<T>)};
    std::fill_n(a_.Rows(product_, all), all.end, T(0));
    stripes_.AddProduct(c, v_, product_);

    const Range own = OwnRows(c);
    const T* const v = a_.Rows(v_, own);
    std::fill_n(scalars_, 2 * width_ + 1, T(0));
    const auto ld = a_.VectorLength();
    AddDotProducts<8>(own.Count(), j, a_.Rows(shared_.V(0), own), ld, v, scalars_);
    AddDotProducts<8>(own.Count(), j, a_.Rows(shared_.W(0), own), ld, v, scalars_ + width_);
    AddDotProducts<1>(all.Count(), 1, a_.Rows(v_, all), ld, a_.Rows(product_, all),
                      scalars_ + 2 * width_);

    if (own.begin < c && c <= own.end) {
      for (int i = 0; i < j; ++i) {
        shared_.Row()[i] = a_.Row(shared_.V(i), c - 1);
        shared_.Row()[width_ + i] = a_.Row(shared_.W(i), c - 1);
      }
    }
  }

  /// The member's rows of w, and of the next x.
  void CompleteColumn(int c, int j, T tau) {
    T sums[2 * kWidestPanel + 1] = {};
    T pivotOfW = 0;
    for (int rank = 0; rank < team_.members; ++rank) {
      for (int i = 0; i <= 2 * width_; ++i) sums[i] += shared_.Scalars(rank)[i];
      pivotOfW += a_.Row(shared_.Product(rank), c - 1);
    }
    const T* const vhv = sums;
    const T* const whv = sums + width_;
    const T* const rowOfV = shared_.Row();
    const T* const rowOfW = rowOfV + width_;
    Real<T> vhAv = std::real(sums[2 * width_]);
    for (int i = 0; i < j; ++i) {
      vhAv -= 2 * std::real(Conj(vhv[i]) * whv[i]);
      pivotOfW -= rowOfV[i] * whv[i] + rowOfW[i] * vhv[i];
    }
    const T alpha = -std::norm(tau) * vhAv / 2;
    pivotOfW = tau * pivotOfW + alpha;

    const Range own = OwnRows(c);
    const Range stored = {own.begin, std::min<std::int64_t>(own.end, c)};
    if (stored.Count() > 0) {
      std::copy_n(a_.Block(stored, {c - 1, c}), stored.Count(), a_.Rows(shared_.X(), stored));
    }
    for (std::int64_t i = 0; i < own.Count(); i += kElements<T>) {
      const auto at = [&](T* vector) { return a_.Rows(vector, own) + i; };
      SumOfMultiples<T> ofW, ofX;
      for (int k = 0; k < j; ++k) {
        const auto v = LoadElements(at(shared_.V(k)));
        const auto w = LoadElements(at(shared_.W(k)));
        ofW.Add(v, Factor<T>(whv[k]));
        ofW.Add(w, Factor<T>(vhv[k]));
        ofX.Add(v, Factor<T>(Conj(rowOfW[k])));
        ofX.Add(w, Factor<T>(Conj(rowOfV[k])));
      }
      auto product = -ofW.Total();
      for (int rank = 0; rank < team_.members; ++rank) {
        product += LoadElements(at(shared_.Product(rank)));
      }
      const auto v = LoadElements(at(v_));
      SumOfMultiples<T> w;
      w.Add(product, Factor<T>(tau));
      w.Add(v, Factor<T>(alpha));
      StoreElements(at(shared_.W(j)), w.Total());
      ofX.Add(v, Factor<T>(Conj(pivotOfW)));
      StoreElements(at(shared_.X()), LoadElements(at(shared_.X())) - ofX.Total() - w.Total());
    }
  }

  /// Puts the panel's columns in their places in A, which nobody reads now.
  void StoreReflectors(int order, int columns) const {
    for (int j = 0; j < columns; ++j) {
      const int c = order + columns - 1 - j;
      const Range column = {c, c + 1};
      if (j % team_.members == team_.rank && c > 1) {
        const Range tail = {0, c - 1};
        std::copy_n(a_.Rows(shared_.V(j), tail), c - 1, a_.Block(tail, column));
      }
      if (!team_.IsLeader()) continue;
      *a_.Block(column, column) = result_.d[a_.Place(a_.n, c)];
      if (c > 0) *a_.Block({c - 1, c}, column) = result_.e[a_.Place(a_.n - 1, c - 1)];
    }
  }

  const StoredTriangle<T> a_;
  const Tridiagonal<T> result_;
  const int width_;
  const Workspace<T>& shared_;
  const Team team_;
  const OwnStripes<T> stripes_;
  T* const v_;
  T* const product_;
  T* const scalars_;
  Range units_ = {0, 0};
};

}  // namespace

template <class T>
bool SytrdByTeam(Triangle triangle, int n, T* a, int lda, Real<T>* d, Real<T>* e, T* tau,
                 const SytrdPlan& plan) {
  const StoredTriangle<T> matrix = {triangle, n, a, lda};
  const Workspace<T> workspace(matrix, plan);
  if (!workspace.IsAllocated()) return false;

  const Range all = {0, n};
  std::copy_n(matrix.Block(all, {n - 1, n}), n, matrix.Rows(workspace.X(), all));
  const int panels = std::max(n - plan.orderAlone, 0) / plan.panelWidth;
  const int rest = n - panels * plan.panelWidth;
  const Tridiagonal<T> result = {d, e, tau};
  OnWaitingTeam(plan.threads, [&](const Team& team) {
    Member<T>(matrix, result, plan, workspace, team).Reduce(n, rest);
    if (team.IsLeader()) Member<T>(matrix, result, plan, workspace, kAlone).Reduce(rest, 0);
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T) \
  template bool SytrdByTeam(Triangle, int, T*, int, Real<T>*, Real<T>*, T*, const SytrdPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
