// The reduction Q^H A Q = T by a team. Rows and columns are counted as packed_triangle.h tells, so
// each step takes the last column of what is left of the matrix. For c = n-1, n-2, ..., 1:
//
//     x = column c of what is left
//     H = I - tau v v^H, the reflector that leaves of x only the elements c and c-1
//     w = tau A v - (|tau|^2 v^H A v / 2) v, with which H^H A H = A - v w^H - w v^H
//
// A is updated only after a panel of columns, by a matrix product. Till then, with the vectors so
// far as the columns of V and W, what is left is A - V W^H - W V^H.
//
// Twice in a column the threads wait for each other: for the product A v, of which each has
// computed a part, and for the next x. All else each does for rows of its own, or for itself.
//
// Processors seldom read equally fast. So of a large matrix, each thread has to compute only the
// products with the longer half of its columns. The shorter half, a quarter of the work, is cut
// into pieces, and who is done takes the next one, be it of its own columns or of another's. Each
// piece has a sum of its own, so the result doesn't depend on who computes it.

#include "lapack/reduction/sytrd_team.h"

#include <algorithm>
#include <cstdint>

#include "frame/buffer.h"
#include "householder/reflector.h"
#include "lapack/reduction/sytrd_alone.h"
#include "threads/shared_steps.h"

namespace qlapack {
namespace {

/// So many pieces of each thread's work in a column may be taken over by others.
constexpr int kPieces = 4;

/// Vectors have as many elements as make whole units: cache lines that no two threads write to.
template <class T>
constexpr int kUnit = 128 / sizeof(T);

/// The vectors of a reduction, and its copy of the matrix.
template <class T>
class Workspace {
 public:
  Workspace(int n, const SytrdPlan& plan)
      : width_(plan.panelWidth),
        threads_(plan.threads),
        length_(RoundUp(n, kUnit<T>)),
        scalars_(RoundUp(2 * width_ + 2, kUnit<T>)),
        pieces_(n > plan.orderOfOwnWork ? threads_ * kPieces : 0),
        matrix_(AllocateBuffer<T>(PackedTriangle<T>::RoomFor(n))),
        vectors_(AllocateZeroed<T>((2 * width_ + 1 + 2 * threads_ + pieces_) * length_ +
                                   (2 * threads_ + 1) * scalars_)),
        piecesTaken_(AllocateZeroed<SharedCounter>(threads_)) {}

  bool IsAllocated() const { return matrix_ && vectors_ && piecesTaken_; }

  T* Matrix() const { return matrix_.get(); }

  /// The columns of V and W in turns.
  PackedVectors<T> VW() const { return {vectors_.get(), 2 * width_}; }
  T* X() const { return Vector(0); }

  // Of each part: its copy of v, its part of A v, and of (V W)^H v and v^H A v, and tau.
  T* OwnV(int rank) const { return Vector(1 + rank); }
  T* Product(int rank) const { return Vector(1 + threads_ + rank); }
  T* Scalars(int rank) const { return Vector(1 + 2 * threads_ + pieces_) + rank * scalars_; }

  // Of each piece of a part's work: its part of A v, and of v^H A v.
  T* PieceProduct(int rank, int piece) const {
    return Vector(1 + 2 * threads_ + rank * kPieces + piece);
  }
  T& PieceScalar(int rank, int piece) const { return Scalars(threads_ + 1 + rank)[piece]; }
  /// How many of these pieces have been taken since the reduction began.
  SharedCounter& PiecesTaken(int rank) const { return piecesTaken_[rank]; }

  /// A row of VW.
  T* Row() const { return Scalars(threads_); }
  /// What 1 stands for in the packed matrix.
  T& Unit() const { return Row()[2 * width_]; }

 private:
  T* Vector(int i) const { return vectors_.get() + (2 * width_ + i) * length_; }

  const int width_;
  const int threads_;
  const std::int64_t length_;
  const std::int64_t scalars_;
  const int pieces_;
  const Buffer<T> matrix_;
  const Buffer<T> vectors_;
  const Buffer<SharedCounter> piecesTaken_;
};

/// One thread's part of each step.
template <class T>
class Part {
 public:
  Part(const TridiagonalForm<T>& result, const SytrdPlan& plan, const Workspace<T>& shared,
       int number)
      : result_(result),
        plan_(plan),
        shared_(shared),
        team_{plan.threads, number},
        a_(plan.stripeWidth, team_, shared.Matrix()),
        vw_(shared.VW()),
        v_(shared.OwnV(number)),
        product_(shared.Product(number)),
        scalars_(shared.Scalars(number)) {}

  void Pack() const { *scalars_ = a_.Pack(result_.stored); }

  void Scale() const {
    Real<T> largest = 0;
    for (int i = 0; i < team_.members; ++i) {
      largest = std::max(largest, std::real(*shared_.Scalars(i)));
    }
    const Real<T> unit = UnitFor(largest);
    if (unit != 1) a_.Scale(result_.stored.n, 1 / unit);
    if (team_.IsLeader()) shared_.Unit() = unit;
  }

  void TakeFirstColumn() const {
    const int n = result_.stored.n;
    CopyColumn(n - 1, OwnRows(n, n));
  }

  /// The reflector for column c, which is number j of a panel that began with that order, and the
  /// part's share of the products with it.
  void MultiplyByReflector(int c, int j, int order) const {
    if (team_.IsLeader()) result_.SetDiagonal(c, shared_.X()[c], std::real(shared_.Unit()));
    const Range own = OwnRows(c, order);
    MakeReflector(c, j, own);
    Multiply(c, j, own);
  }

  /// The part's rows of w, and of the next x.
  void CompleteColumn(int c, int j, int order) const {
    const Range own = OwnRows(c, order);
    const T tau = Tau();
    T sums[PackedVectors<T>::kMost] = {};
    T vhAvSum = AddPieces(c, own);
    T pivotOfW = 0;
    for (int rank = 0; rank < team_.members; ++rank) {
      for (int i = 0; i < 2 * j; ++i) sums[i] += shared_.Scalars(rank)[i];
      vhAvSum += shared_.Scalars(rank)[2 * plan_.panelWidth];
      pivotOfW += shared_.Product(rank)[c - 1];
    }
    // V meets what belongs to W, and W what belongs to V.
    const T* const row = shared_.Row();
    Real<T> vhAv = std::real(vhAvSum);
    for (int i = 0; i < 2 * j; ++i) {
      vhAv -= std::real(Conj(sums[i]) * sums[i ^ 1]);
      pivotOfW -= row[i] * sums[i ^ 1];
    }
    const T alpha = -std::norm(tau) * vhAv / 2;
    pivotOfW = tau * pivotOfW + alpha;

    CopyColumn(c - 1, own);
    for (std::int64_t i = own.begin; i < own.end; i += kElements<T>) {
      SumOfMultiples<T> ofW, ofX;
      const T* const rows = vw_.Rows(i, 0);
      for (int k = 0; k < 2 * j; ++k) {
        const auto vectors = LoadElements(rows + k * kElements<T>);
        ofW.Add(vectors, Factor<T>(sums[k ^ 1]));
        ofX.Add(vectors, Factor<T>(Conj(row[k ^ 1])));
      }
      auto product = -ofW.Total();
      for (int rank = 0; rank < team_.members; ++rank) {
        product += LoadElements(shared_.Product(rank) + i);
      }
      const auto v = LoadElements(v_ + i);
      SumOfMultiples<T> w;
      w.Add(product, Factor<T>(tau));
      w.Add(v, Factor<T>(alpha));
      StoreElements(vw_.Rows(i, 2 * j + 1), w.Total());
      ofX.Add(v, Factor<T>(Conj(pivotOfW)));
      T* const x = shared_.X() + i;
      StoreElements(x, LoadElements(x) - ofX.Total() - w.Total());
    }
  }

  void SubtractPanel(int order) const { a_.Subtract(order, vw_, 2 * plan_.panelWidth); }

 private:
  /// The part's rows of vectors that are zero from row `count` on, in whole units. They are the
  /// same for all columns of a panel, which begins with this order.
  Range OwnRows(std::int64_t count, std::int64_t order) const {
    const std::int64_t end = RoundUp(count, kUnit<T>);
    const Range own = Share(RoundUp(order, kUnit<T>) / kUnit<T>, team_.members, team_.rank);
    return {std::min(own.begin * kUnit<T>, end), std::min(own.end * kUnit<T>, end)};
  }

  /// v and tau from x. Everyone has the same numbers, and comes to the same results.
  void MakeReflector(int c, int j, Range own) const {
    std::copy_n(shared_.X(), c, v_);
    v_[c] = 0;
    T& pivot = v_[c - 1];
    Tau() = Larfg(c, pivot, v_, 1);
    if (team_.IsLeader()) result_.SetBeside(c, pivot, Tau(), std::real(shared_.Unit()));
    pivot = 1;

    for (std::int64_t i = own.begin; i < own.end; i += kElements<T>) {
      StoreElements(vw_.Rows(i, 2 * j), LoadElements(v_ + i));
    }
    // Nobody reads the stored matrix any more.
    result_.stored.SetColumn(c, {own.begin, std::min<std::int64_t>(own.end, c - 1)}, v_);
  }

  /// The part's parts of A v, (V W)^H v and v^H A v.
  void Multiply(int c, int j, Range own) const {
    const std::int64_t length = RoundUp(c, kUnit<T>);
    std::fill_n(product_, length, T(0));
    a_.AddProduct(team_.rank, {Border(c, kPieces), c}, v_, product_);
    scalars_[2 * plan_.panelWidth] = DotProduct(length, v_, product_);

    std::fill_n(scalars_, 2 * plan_.panelWidth, T(0));
    AddProductsWithVW(own, 2 * j);
    if (own.begin < c && c <= own.end) {
      for (int i = 0; i < 2 * j; ++i) shared_.Row()[i] = vw_.At(c - 1, i);
    }

    for (int i = 0; i < team_.members && IsShared(c); ++i) {
      const int owner = (team_.rank + i) % team_.members;
      for (int piece; (piece = TakePiece(owner, c)) >= 0;) MultiplyPiece(owner, piece, c);
    }
  }

  void AddProductsWithVW(Range own, int count) const {
    constexpr int kAtOnce = 8;
    for (int k = 0; k < count; k += kAtOnce) {
      DotProducts<T, kAtOnce> products;
      for (std::int64_t i = own.begin; i < own.end; i += kElements<T>) {
        const typename DotProducts<T, kAtOnce>::Partner partner(LoadElements(v_ + i));
        const T* const rows = vw_.Rows(i, k);
        Unroll<kAtOnce>([&](auto l) {
          products.template Add<l>(LoadElements(rows + l * kElements<T>), partner);
        });
      }
      products.AddTo(scalars_ + k);
    }
  }

  bool IsShared(int c) const { return team_.members > 1 && c > plan_.orderOfOwnWork; }

  /// Piece k of a part's work are its columns from border k to border k + 1.
  std::int64_t Border(std::int64_t c, int k) const {
    return IsShared(c) ? c * k / (2 * kPieces) / plan_.stripeWidth * plan_.stripeWidth : 0;
  }

  /// The largest piece of a part's work that nobody has taken, or -1.
  int TakePiece(int owner, int c) const {
    SharedCounter& taken = shared_.PiecesTaken(owner);
    const int end = (result_.stored.n - c) * kPieces;
    for (int count; (count = taken.Load()) < end;) {
      if (taken.Exchange(count, count + 1)) return end - 1 - count;
    }
    return -1;
  }

  void MultiplyPiece(int owner, int piece, int c) const {
    const Range columns = {Border(c, piece), Border(c, piece + 1)};
    T* const product = shared_.PieceProduct(owner, piece);
    std::fill_n(product, columns.end, T(0));
    a_.AddProduct(owner, columns, v_, product);
    shared_.PieceScalar(owner, piece) = DotProduct(columns.end, v_, product);
  }

  /// Adds all pieces to the part's rows of its own product, and returns their part of v^H A v.
  T AddPieces(int c, Range own) const {
    T vhAv = 0;
    for (int owner = 0; owner < team_.members && IsShared(c); ++owner) {
      for (int piece = 0; piece < kPieces; ++piece) {
        vhAv += shared_.PieceScalar(owner, piece);
        const T* const product = shared_.PieceProduct(owner, piece);
        const std::int64_t end = std::min(own.end, Border(c, piece + 1));
        for (std::int64_t i = own.begin; i < end; i += kElements<T>) {
          StoreElements(product_ + i, LoadElements(product_ + i) + LoadElements(product + i));
        }
      }
    }
    return vhAv;
  }

  T& Tau() const { return scalars_[2 * plan_.panelWidth + 1]; }

  /// The part's rows of x := a column of A.
  void CopyColumn(int c, Range own) const {
    const std::int64_t end = std::min<std::int64_t>(own.end, c + 1);
    for (std::int64_t i = own.begin; i < end; i += kElements<T>) {
      StoreElements(shared_.X() + i, a_.Elements(i, c));
    }
  }

  const TridiagonalForm<T>& result_;
  const SytrdPlan plan_;
  const Workspace<T>& shared_;
  const Team team_;
  const PackedTriangle<T> a_;
  const PackedVectors<T> vw_;
  T* const v_;
  T* const product_;
  T* const scalars_;
};

}  // namespace

template <class T>
bool ReduceByTeam(const TridiagonalForm<T>& result, const SytrdPlan& plan) {
  const int n = result.stored.n, width = plan.panelWidth;
  const Workspace<T> workspace(n, plan);
  SharedSteps steps(plan.threads);
  if (!workspace.IsAllocated() || !steps.IsAllocated()) return false;

  const int panels = std::min((n - plan.orderAlone + width - 1) / width, (n - 1) / width);
  const int rest = n - panels * width;
  OnWorkers(plan.threads, [&](int member, int members) {
    const auto part = [&](int share) { return Part<T>(result, plan, workspace, share); };
    auto next = steps.For(member, members);
    next([&](int share) { part(share).Pack(); });
    next([&](int share) { part(share).Scale(); });
    next([&](int share) { part(share).TakeFirstColumn(); });
    for (int order = n; order > rest; order -= width) {
      for (int j = 0; j < width; ++j) {
        const int c = order - 1 - j;
        next([&](int share) { part(share).MultiplyByReflector(c, j, order); });
        next([&](int share) { part(share).CompleteColumn(c, j, order); });
      }
      next([&](int share) { part(share).SubtractPanel(order - width); });
    }
  });
  const PackedTriangle<T> a(n, kAlone, workspace.Matrix());
  ReduceAlone(a, rest, std::real(workspace.Unit()), result, workspace.VW().data);
  return true;
}

#define QLAPACK_DEFINE(letter, T) \
  template bool ReduceByTeam(const TridiagonalForm<T>&, const SytrdPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
