// For each panel P of `band` columns, below its square on the diagonal:
//
//     P = (I - V T V^H) R
//     X = V T
//     W = A X - V (X^H A X) / 2
//     A = A - V W^H - W V^H           for the rest of the matrix, right of the panel

#include "lapack/reduction/sy2sb.h"

#include <array>

#include "householder/panel.h"
#include "householder/team_sums.h"
#include "matcopy/matcopy.h"
#include "threads/waiting_team.h"

namespace qlapack {
namespace {

/// The rest of the matrix is worked on by so many rows at a time.
constexpr int kRowsAtOnce = 128;

/// to := from, some of the columns by each member.
template <class T>
void CopyByTeam(const Team& team, const View<const T>& from, const View<T>& to) {
  const int rows = from.isAdjoint ? from.columns : from.rows;
  const int columns = from.isAdjoint ? from.rows : from.columns;
  const T one = 1;
  OmatcopyTeam("C", from.isAdjoint == to.isAdjoint ? "N" : "C", &rows, &columns, &one, from.data,
               &from.ld, to.data, &to.ld, &team.members, &team.rank);
}

/// Where the parts of a team's memory begin.
template <class T>
struct Layout {
  Layout(std::int64_t n, std::int64_t band, int members)
      : r(3 * n * band),
        t(r + band * band),
        panel(t + band * band),
        sums(panel + QrPanelRoom<T>(band, members)),
        squares(sums + TeamSums<T>::Room(band * band, members)),
        end(squares + members * kRowsAtOnce * kRowsAtOnce) {}

  static constexpr std::int64_t vectors = 0;  ///< V, W and X side by side
  std::int64_t r;
  std::int64_t t;
  std::int64_t panel;
  std::int64_t sums;
  std::int64_t squares;  ///< on the diagonal, one for each member
  std::int64_t end;
};

/// One member's part of the work.
template <class T>
class ToBand {
 public:
  ToBand(const View<T>& a, const BandMatrix<T>& b, T* tau, T* q, const Team& team, T* room,
         SharedCounter& piecesTaken)
      : a_(a),
        n_(a.rows),
        band_(b.Band()),
        b_(b),
        tau_(tau),
        q_(q),
        team_(team),
        layout_(n_, band_, team.members),
        room_(room),
        sums_(team, team.members, std::int64_t{band_} * band_, room + layout_.sums),
        piecesTaken_(piecesTaken) {}

  void Run() {
    int i = 0;
    for (; i < n_ - band_; i += band_) {
      FactorPanel(i);
      UpdateRest(i + band_);
    }
    if (team_.IsLeader()) CopyToBand(i, n_, n_);
  }

 private:
  void FactorPanel(int i) {
    const int begin = i + band_, rows = n_ - begin, columns = std::min(band_, rows);
    const View<T> panel = a_.Block(begin, i, rows, columns);
    const View<T> v = {room_ + layout_.vectors, rows, columns, n_};
    CopyByTeam<T>(team_, panel, v);
    team_.Wait();
    GeqrtTeam(team_, {rows, columns, v.data, n_, ROfPanel(), TOfPanel()}, room_ + layout_.panel);
    team_.Wait();
    if (team_.IsLeader()) FinishColumns(i, v);
    CopyByTeam<T>(team_, v, panel);
    if (q_ != nullptr) {
      CopyByTeam<T>(team_, v, {q_ + begin * (n_ + std::int64_t{1}), rows, columns, n_});
    }
  }

  /// The band's columns from i on: the square on the diagonal, and R below. The last panel has
  /// fewer rows than the band is wide, and as many columns: those behind it are in the band
  /// already, and are multiplied by Q^H.
  void FinishColumns(int i, const View<T>& v) {
    const int begin = i + band_, k = v.columns;
    for (int j = 0; j < k; ++j) {
      const T* const r = ROfPanel() + std::int64_t{j} * k;
      std::copy_n(r, j + 1, b_.At(begin, i + j));
      tau_[i + j] = TOfPanel()[j * (k + std::int64_t{1})];
    }
    if (k < band_) {
      const View<T> behind = a_.Block(begin, i + k, k, band_ - k);
      const View<T> product = {room_ + layout_.panel, k, behind.columns, k};
      const View<T> factor = {product.data + k * behind.columns, k, behind.columns, k};
      Multiply(1, v.Adjoint(), behind, 0, product);
      Multiply(1, View<T>{TOfPanel(), k, k, k}.Adjoint(), product, 0, factor);
      SubtractProduct(v, factor, behind);
    }
    CopyToBand(i, i + k, begin);
    CopyToBand(i + k, begin, n_);
  }

  /// Copies the columns first, ..., end - 1, from the diagonal to the row before `endRow`.
  void CopyToBand(int first, int end, int endRow) {
    for (int j = first; j < end; ++j) {
      for (int i = j; i < endRow; ++i) {
        const T element = *a_.Block(i, j, 1, 1).data;
        *b_.At(i, j) = a_.isAdjoint ? Conj(element) : element;
      }
    }
  }

  /// A := H^H A H for the reflectors H of the last panel, and the rows and columns from `begin` on.
  void UpdateRest(int begin) {
    const int m = n_ - begin, k = std::min(band_, m);
    const View<T> a = a_.Block(begin, begin, m, m);
    const View<T> v = {room_ + layout_.vectors, m, k, n_};
    const View<T> w = {v.data + n_ * std::int64_t{k}, m, k, n_};
    const View<T> x = {w.data + n_ * std::int64_t{k}, m, k, n_};
    const View<T> t = {TOfPanel(), k, k, k};

    for (const Range& rows : MyRows(m)) Multiply(1, RowsOf(v, rows), t, 0, RowsOf(x, rows));
    team_.Wait();
    T* const part = sums_.MyPart();
    std::fill_n(part, std::int64_t{k} * k, T(0));
    for (const Range& rows : MyRows(m)) {
      for (std::int64_t row = rows.begin; row < rows.end; row += kRowsAtOnce) {
        MultiplyRows(a, {row, std::min(row + kRowsAtOnce, rows.end)}, x, w);
      }
      Multiply(1, RowsOf(x, rows).Adjoint(), RowsOf(w, rows), 1, View<T>{part, k, k, k});
    }
    const View<T> product = {sums_.AddUp(std::int64_t{k} * k), k, k, k};
    for (const Range& rows : MyRows(m)) {
      Multiply(T(-0.5), RowsOf(v, rows), product, 1, RowsOf(w, rows));
      CopyByTeam<T>(kAlone, RowsOf(v, rows), RowsOf(x, rows));
    }
    team_.Wait();
    // [V W] [W V]^H
    SubtractFromTriangle({v.data, m, 2 * k, n_}, {w.data, m, 2 * k, n_}, a);
    team_.Wait();
  }

  /// A stretch from the top and one from the bottom: products with rows of the triangle take longer
  /// than those with columns.
  std::array<Range, 2> MyRows(int m) const {
    const int shares = 2 * team_.members;
    const auto share = [&](int i) { return ShareInUnits(m, GemmRegisterBlockM<T>(), shares, i); };
    return {share(team_.rank), share(shares - 1 - team_.rank)};
  }

  static View<T> RowsOf(const View<T>& x, const Range& rows) {
    return x.Block(rows.begin, 0, rows.Count(), x.columns);
  }

  /// W := A X for some rows, where A is Hermitian and its lower triangle is stored.
  void MultiplyRows(const View<T>& a, Range rows, const View<T>& x, const View<T>& w) {
    const int begin = rows.begin, count = rows.Count(), end = rows.end, rest = a.rows - end;
    const View<T> result = w.Block(begin, 0, count, w.columns);
    const View<T> square = WriteOut(a.Block(begin, begin, count, count));
    Multiply(1, square, x.Block(begin, 0, count, x.columns), 0, result);
    if (begin > 0) {
      Multiply(1, a.Block(begin, 0, count, begin), x.Block(0, 0, begin, x.columns), 1, result);
    }
    if (rest > 0) {
      Multiply(1, a.Block(end, begin, rest, count).Adjoint(), x.Block(end, 0, rest, x.columns), 1,
               result);
    }
  }

  /// Both triangles of a Hermitian square.
  View<T> WriteOut(const View<T>& square) {
    const int n = square.rows;
    T* const copy = room_ + layout_.squares + std::int64_t{team_.rank} * kRowsAtOnce * kRowsAtOnce;
    for (int j = 0; j < n; ++j) {
      const T* const column = square.data + j * std::int64_t{square.ld};
      copy[j + j * n] = std::real(column[j]);
      for (int i = square.isAdjoint ? 0 : j + 1; i < (square.isAdjoint ? j : n); ++i) {
        copy[i + j * n] = column[i];
        copy[j + i * n] = Conj(column[i]);
      }
    }
    return {copy, n, n, n};
  }

  /// A := A - L R^H on the lower triangle. The members take rows as they come, the longest first.
  void SubtractFromTriangle(const View<T>& l, const View<T>& r, const View<T>& a) {
    const int pieces = (a.rows + kRowsAtOnce - 1) / kRowsAtOnce;
    for (int piece; (piece = TakePiece(pieces)) >= 0;) {
      const int begin = piece * kRowsAtOnce, rows = std::min(kRowsAtOnce, a.rows - begin);
      const View<T> left = l.Block(begin, 0, rows, l.columns);
      if (begin > 0) {
        SubtractProduct(left, r.Block(0, 0, begin, r.columns).Adjoint(),
                        a.Block(begin, 0, rows, begin));
      }
      MultiplyToTriangle(Triangle::Lower, T(-1), left, r.Block(begin, 0, rows, r.columns).Adjoint(),
                         T(1), a.Block(begin, begin, rows, rows));
    }
    piecesBefore_ += pieces;
  }

  /// The last one of `pieces` that nobody has taken; -1 if there is none.
  int TakePiece(int pieces) {
    const int end = piecesBefore_ + pieces;
    for (int taken = piecesTaken_.Load(); taken < end; taken = piecesTaken_.Load()) {
      if (piecesTaken_.Exchange(taken, taken + 1)) return end - 1 - taken;
    }
    return -1;
  }

  T* ROfPanel() const { return room_ + layout_.r; }
  T* TOfPanel() const { return room_ + layout_.t; }

  const View<T> a_;
  const int n_;
  const int band_;
  const BandMatrix<T> b_;
  T* const tau_;
  T* const q_;
  const Team team_;
  const Layout<T> layout_;
  T* const room_;
  TeamSums<T> sums_;
  SharedCounter& piecesTaken_;  // by all members, in all panels
  int piecesBefore_ = 0;        // in the panels before
};

}  // namespace

template <class T>
std::int64_t RoomForBand(int n, int band, int members) {
  return Layout<T>(n, band, members).end;
}

template <class T>
void ReduceToBand(const View<T>& a, const BandMatrix<T>& b, T* tau, T* q, int threads, T* room) {
  SharedCounter piecesTaken;
  OnWaitingTeam(threads,
                [&](const Team& team) { ToBand<T>(a, b, tau, q, team, room, piecesTaken).Run(); });
}

#define QLAPACK_DEFINE(letter, T)                      \
  template std::int64_t RoomForBand<T>(int, int, int); \
  template void ReduceToBand(const View<T>&, const BandMatrix<T>&, T*, T*, int, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
