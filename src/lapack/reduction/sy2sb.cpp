// For each panel P of `band` columns, below its square on the diagonal:
//
//     P = (I - V T V^H) R
//     X = V T
//     W = A X - V (X^H A X) / 2
//     A = A - V W^H - W V^H           for the rest of the matrix, right of the panel
//
// The next panel gets its part of the last step first. One thread factors it then, while the others
// go on with the rest.

#include "lapack/reduction/sy2sb.h"

#include <array>
#include <limits>

#include "frame/lapack.h"
#include "frame/workspace.h"
#include "householder/panel.h"
#include "threads/one_region.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// The rest of the matrix is worked on by so many rows at a time.
constexpr int kRowsAtOnce = 128;

/// C := C + A B by sums of some terms, added up afterwards. Where the elements of a matrix are
/// alike, so are the roundings, and the error of a long running sum grows with its square.
template <class T>
void AddProductInParts(const Operand<T>& a, const Operand<T>& b, const View<T>& c) {
  constexpr int kTerms = std::is_same_v<Real<T>, float> ? 64 : 240;
  for (int i = 0; i < a.columns; i += kTerms) {
    const int count = std::min(kTerms, a.columns - i);
    Multiply(1, a.Block(0, i, a.rows, count), b.Block(i, 0, count, b.columns), 1, c);
  }
}

bool IsBandAlready(int n, int band) { return n <= band + 1; }

/// Copies some columns of A, from the diagonal to the row before `endRow`. The diagonal is real.
template <class T>
void CopyToBand(const View<T>& a, Range columns, int endRow, const View<T>& b) {
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    T* const column = b.Block(0, j, 1, 1).data;
    T& diagonal = *a.Block(j, j, 1, 1).data;
    column[j] = diagonal = std::real(diagonal);
    for (std::int64_t i = j + 1; i < endRow; ++i) {
      const T element = *a.Block(i, j, 1, 1).data;
      column[i] = a.isAdjoint ? Conj(element) : element;
    }
  }
}

/// Where the parts of the work memory begin.
template <class T>
struct Layout {
  Layout(std::int64_t n, std::int64_t band, int shares)
      : r(2 * 3 * n * band),
        t(r + band * band),
        panel(t + band * band),
        sums(panel + QrPanelRoom<T>(n, band)),
        squares(sums + 3 * shares * band * band),
        end(squares + shares * kRowsAtOnce * std::min<std::int64_t>(kRowsAtOnce, n)) {}

  static constexpr std::int64_t vectors = 0;  ///< V, W and V again, of two panels in turns
  std::int64_t r;
  std::int64_t t;
  std::int64_t panel;
  std::int64_t sums;     ///< squares of the band's width, three for each share
  std::int64_t squares;  ///< on the diagonal, one for each share
  std::int64_t end;
};

/// The work on the panel that begins with column i, cut into shares.
template <class T>
class ToBand {
 public:
  ToBand(const View<T>& a, int band, const View<T>& b, T* tau, int shares, T* room)
      : a_(a),
        n_(a.rows),
        band_(band),
        b_(b),
        tau_(tau),
        shares_(shares),
        layout_(n_, band_, shares),
        room_(room) {}

  /// Panels that have rows below their square on the diagonal.
  bool IsPanel(int i) const { return i < n_ - band_; }

  /// For one thread: the panel's columns of the band, and its reflectors. What is left behind the
  /// last panel belongs to the band.
  void Factor(int i) {
    if (!IsPanel(i)) return CopyToBand(a_, {i, n_}, n_, b_);
    const View<T> v = V(i), panel = a_.Block(i + band_, i, v.rows, v.columns);
    Copy<T>(panel, v);
    FactorWithT(v, ROfPanel(), TOfPanel(), room_ + layout_.panel);
    FinishColumns(i, v);
  }

  /// W := A V T, and the share's part of V^H W. The reflectors take their places.
  void MultiplyByPanel(int i, int share) {
    const View<T> v = V(i), w = W(i), product = CopyOfV(i), sum = Square(share, 0, v.columns);
    std::fill_n(sum.data, std::int64_t{sum.rows} * sum.rows, T(0));
    for (const Range& rows : Rows(share, v.rows)) {
      Copy<T>(RowsOf(v, rows), RowsOf(a_.Block(i + band_, i, v.rows, v.columns), rows));
      for (std::int64_t row = rows.begin; row < rows.end; row += kRowsAtOnce) {
        MultiplyRows(share, Rest(i), {row, std::min(row + kRowsAtOnce, rows.end)}, v, product);
      }
      Multiply(1, RowsOf(product, rows), FactorT(i), 0, RowsOf(w, rows));
      AddProductInParts(RowsOf(v, rows).Adjoint(), RowsOf(w, rows), sum);
    }
  }

  /// W := W - V (T^H V^H W) / 2.
  void CompleteW(int i, int share) {
    const View<T> v = V(i), w = W(i);
    const int k = v.columns;
    const View<T> total = Square(share, 1, k), product = Square(share, 2, k);
    std::copy_n(Square(0, 0, k).data, std::int64_t{k} * k, total.data);
    for (int other = 1; other < shares_; ++other) {
      const T* const part = Square(other, 0, k).data;
      for (std::int64_t j = 0; j < std::int64_t{k} * k; ++j) total.data[j] += part[j];
    }
    Multiply(1, FactorT(i).Adjoint(), total, 0, product);
    for (const Range& rows : Rows(share, v.rows)) {
      Multiply(T(-0.5), RowsOf(v, rows), product, 1, RowsOf(w, rows));
      Copy<T>(RowsOf(v, rows), RowsOf(CopyOfV(i), rows));
    }
  }

  /// A := A - V W^H - W V^H for the next panel.
  void UpdateNextPanel(int i, int share) {
    if (share == 0) piecesTaken_.Store(0);
    const View<T> a = Rest(i);
    const int k = std::min(band_, a.rows), below = a.rows - k;
    const View<T> r = RightFactor(i).Block(0, 0, k, 2 * V(i).columns);
    if (share == 0) {
      MultiplyToTriangle(Triangle::Lower, T(-1), LeftFactor(i).Block(0, 0, k, r.columns),
                         r.Adjoint(), T(1), a.Block(0, 0, k, k));
    }
    const Range rows = ShareInUnits(below, GemmRegisterBlockM<T>(), shares_, share);
    if (rows.Count() > 0) {
      const int begin = k + rows.begin, count = rows.Count();
      SubtractProduct(LeftFactor(i).Block(begin, 0, count, r.columns), r.Adjoint(),
                      a.Block(begin, 0, count, k));
    }
  }

  /// The same for all columns behind it. Rows are taken as they come, the longest first.
  void UpdateRest(int i) {
    const int first = std::min(band_, Rest(i).rows), m = Rest(i).rows - first;
    const View<T> a = Rest(i).Block(first, first, m, m);
    const View<T> l = LeftFactor(i).Block(first, 0, m, LeftFactor(i).columns);
    const View<T> r = RightFactor(i).Block(first, 0, m, l.columns);
    const int pieces = (m + kRowsAtOnce - 1) / kRowsAtOnce;
    for (int taken; (taken = piecesTaken_.Increment()) <= pieces;) {
      const int begin = (pieces - taken) * kRowsAtOnce, rows = std::min(kRowsAtOnce, m - begin);
      const View<T> left = l.Block(begin, 0, rows, l.columns);
      if (begin > 0) {
        SubtractProduct(left, r.Block(0, 0, begin, r.columns).Adjoint(),
                        a.Block(begin, 0, rows, begin));
      }
      MultiplyToTriangle(Triangle::Lower, T(-1), left, r.Block(begin, 0, rows, r.columns).Adjoint(),
                         T(1), a.Block(begin, begin, rows, rows));
    }
  }

 private:
  /// The band's columns from i on: the square on the diagonal, and R below. The last panel has
  /// fewer rows than the band is wide, and as many columns: those behind it are in the band
  /// already, and are multiplied by Q^H.
  void FinishColumns(int i, const View<T>& v) {
    const int begin = i + band_, k = v.columns;
    for (int j = 0; j < k; ++j) {
      const T* const r = ROfPanel() + std::int64_t{j} * k;
      std::copy_n(r, j + 1, b_.Block(begin, i + j, j + 1, 1).data);
      tau_[i + j] = TOfPanel()[j * (k + std::int64_t{1})];
    }
    if (k < band_) {
      const View<T> behind = a_.Block(begin, i + k, k, band_ - k);
      const View<T> product = {room_ + layout_.sums, k, behind.columns, k};
      const View<T> factor = {product.data + k * behind.columns, k, behind.columns, k};
      Multiply(1, v.Adjoint(), behind, 0, product);
      Multiply(1, View<T>{TOfPanel(), k, k, k}.Adjoint(), product, 0, factor);
      SubtractProduct(v, factor, behind);
    }
    CopyToBand(a_, {i, i + k}, begin, b_);
    CopyToBand(a_, {i + k, begin}, n_, b_);
  }

  /// A stretch from the top and one from the bottom: products with rows of the triangle take longer
  /// than those with columns.
  std::array<Range, 2> Rows(int share, int m) const {
    const int parts = 2 * shares_;
    const auto part = [&](int i) { return ShareInUnits(m, GemmRegisterBlockM<T>(), parts, i); };
    return {part(share), part(parts - 1 - share)};
  }

  static View<T> RowsOf(const View<T>& x, const Range& rows) {
    return x.Block(rows.begin, 0, rows.Count(), x.columns);
  }

  /// W := A X for some rows, where A is Hermitian and its lower triangle is stored.
  void MultiplyRows(int share, const View<T>& a, Range rows, const View<T>& x, const View<T>& w) {
    const int begin = rows.begin, count = rows.Count(), end = rows.end, rest = a.rows - end;
    const View<T> result = w.Block(begin, 0, count, w.columns);
    const View<T> square = WriteOut(share, a.Block(begin, begin, count, count));
    Multiply(1, square, x.Block(begin, 0, count, x.columns), 0, result);
    if (begin > 0) {
      AddProductInParts(a.Block(begin, 0, count, begin), x.Block(0, 0, begin, x.columns), result);
    }
    if (rest > 0) {
      AddProductInParts(a.Block(end, begin, rest, count).Adjoint(),
                        x.Block(end, 0, rest, x.columns), result);
    }
  }

  /// Both triangles of a Hermitian square.
  View<T> WriteOut(int share, const View<T>& square) {
    const int n = square.rows;
    T* const copy =
        room_ + layout_.squares + std::int64_t{share} * kRowsAtOnce * std::min(kRowsAtOnce, n_);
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

  /// What is right of the panel and below its square.
  View<T> Rest(int i) const {
    const int begin = i + band_;
    return a_.Block(begin, begin, n_ - begin, n_ - begin);
  }

  // The panel's vectors stand side by side as V, W, V: so V W^H + W V^H is a single product.
  View<T> V(int i) const { return Vectors(i, 0, 1); }
  View<T> W(int i) const { return Vectors(i, 1, 1); }
  View<T> CopyOfV(int i) const { return Vectors(i, 2, 1); }
  View<T> LeftFactor(int i) const { return Vectors(i, 0, 2); }
  View<T> RightFactor(int i) const { return Vectors(i, 1, 2); }
  View<T> Vectors(int i, int first, int count) const {
    const int rows = n_ - band_ - i, columns = std::min(band_, rows);
    const std::int64_t n = n_;
    T* const panel = room_ + layout_.vectors + i / band_ % 2 * 3 * n * band_;
    return {panel + first * n * columns, rows, count * columns, n_};
  }

  T* ROfPanel() const { return room_ + layout_.r; }
  T* TOfPanel() const { return room_ + layout_.t; }
  View<T> FactorT(int i) const {
    const int k = V(i).columns;
    return {TOfPanel(), k, k, k};
  }
  View<T> Square(int share, int number, int k) const {
    return {room_ + layout_.sums + (3 * share + number) * std::int64_t{band_} * band_, k, k, k};
  }

  const View<T> a_;
  const int n_;
  const int band_;
  const View<T> b_;
  T* const tau_;
  const int shares_;
  const Layout<T> layout_;
  T* const room_;
  SharedCounter piecesTaken_;
};

}  // namespace

template <class T>
std::int64_t RoomForBand(int n, int band, int threads) {
  return IsBandAlready(n, band) ? 0 : Layout<T>(n, band, threads).end;
}

template <class T>
void ReduceToBand(const View<T>& a, int band, const View<T>& b, T* tau, int threads,
                  SharedSteps& steps, T* room) {
  const int n = a.rows;
  if (IsBandAlready(n, band)) {
    if (n > 1 && n > band) *tau = 0;  // the only reflector has nothing to do
    return CopyToBand(a, {0, n}, n, b);
  }
  ToBand<T> panels(a, band, b, tau, threads, room);
  OnWorkers(threads, [&](int member, int members) {
    auto next = steps.For(member, members);
    next([&](int share) {
      if (share == 0) panels.Factor(0);
    });
    for (int i = 0; panels.IsPanel(i); i += band) {
      next([&](int share) { panels.MultiplyByPanel(i, share); });
      next([&](int share) { panels.CompleteW(i, share); });
      next([&](int share) { panels.UpdateNextPanel(i, share); });
      next([&](int share) {
        if (share == 0) panels.Factor(i + band);
        panels.UpdateRest(i);
      });
    }
  });
}

template <class T>
void FormFirstFactor(const View<T>& a, int band, const T* tau, const View<T>& q, int threads,
                     T* room) {
  const int n = a.rows, order = n - band;
  const auto set = [&](const View<T>& x, T diagonal) {
    LasetWithThreads("F", x.rows, x.columns, x.data, x.ld, threads, ThreadPolicyAll, T(0),
                     diagonal);
  };
  if (IsBandAlready(n, band)) return set(q, 1);

  // Each panel goes where ?GEQRF would have left it. In A, that is the place of the next one.
  for (int i = (order - 1) / band * band; i >= 0; i -= band) {
    const int rows = order - i, columns = std::min(band, rows);
    Copy<T>(a.Block(i + band, i, rows, columns), q.Block(i + band, i + band, rows, columns));
  }
  set(q.Block(0, 0, n, band), 1);
  set(q.Block(0, band, band, order), 0);
  const int length =
      std::min<std::int64_t>(RoomForBand<T>(n, band, threads), std::numeric_limits<int>::max());
  lapack::Orgqr(order, order, order, q.Block(band, band, order, order).data, q.ld, tau, room,
                length);
}

template <class T>
void Sy2sbEntry(const char* vect, const char* uplo, int n, int kd, T* a, int lda, T* ab, int ldab,
                T* tau, T* work, int lwork, T* qout, int ldqout, int* info) {
  const int threads = AskThreads();
  *info = 0;
  *work =
      WorkspaceAnswer<T>(lwork != -1 && IsBandAlready(n, kd) ? 1 : Sy2sbWorkspace(n, kd, threads));
  if (lwork == -1) return;

  SharedSteps steps(threads);
  const Buffer<T> room = AllocateBuffer<T>(RoomForBand<T>(n, kd, threads));
  if (!steps.IsAllocated() || !room) {
    *info = 1;
    return;
  }
  const VectCode code = VectCodeOf(vect);
  const View<T> stored = {a, n, n, lda};
  const View<T> lower = TriangleOf(uplo) == Triangle::Lower ? stored : stored.Adjoint();
  const View<T> q = code == VectCode::kInA ? stored : View<T>{qout, n, n, ldqout};
  InOneRegion(IsBandAlready(n, kd) ? 1 : threads, [&] {
    ReduceToBand(lower, kd, {ab, n, n, ldab - 1}, tau, threads, steps, room.get());
    if (code != VectCode::kNowhere) FormFirstFactor(lower, kd, tau, q, threads, room.get());
  });
}

#define QLAPACK_DEFINE(letter, T)                                                                 \
  template std::int64_t RoomForBand<T>(int, int, int);                                            \
  template void ReduceToBand(const View<T>&, int, const View<T>&, T*, int, SharedSteps&, T*);     \
  template void FormFirstFactor(const View<T>&, int, const T*, const View<T>&, int, T*);          \
  template void Sy2sbEntry(const char*, const char*, int, int, T*, int, T*, int, T*, T*, int, T*, \
                           int, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
