#include "lapack/qr/tall.h"

#include <algorithm>

#include "frame/buffer.h"
#include "frame/units.h"
#include "householder/block_reflector.h"
#include "householder/panel.h"
#include "lapack/qr/column_copy.h"
#include "lapack/qr/qrf_tuning.h"

namespace qlapack {
namespace {

/// The factorization in steps, in each of which every share of the rows has its part:
///
///     for k = 0, 1, ...
///       Q(k) R(k,k) = A(k:,k)           the panel, on a copy
///       Y = T^H V^H C                   with Q(k) = I - V T V^H, for the columns C behind it
///       C = C - V Y
///
/// The last line waits for the next panel, for which only its own columns are needed. So C comes
/// from memory once for each panel: what is left of the one before is subtracted, and the result
/// multiplied by V^H.
///
/// Rows and columns are counted from where the panels begin: backward from the last ones.
template <class T>
class TallFactorization {
 public:
  static std::int64_t Room(const View<T>& a, int width, int shares) {
    return Places(a, width, shares).end;
  }

  TallFactorization(const View<T>& a, bool isBackward, T* tau, int width, int shares, T* room)
      : a_(a),
        isBackward_(isBackward),
        tau_(tau),
        width_(width),
        shares_(shares),
        at_(a, width, shares),
        room_(room) {}

  void Run(SharedSteps::Member& next) const {
    for (int first = 0; first < a_.columns; first += width_) {
      const Panel its = PanelAt(first);
      SharedPanel<T> panel(its.shares, a_.rows - first, its.columns, its.columns, its.tau,
                           room_ + at_.marks + first, room_ + at_.panel);
      if (first > 0) next([&](int share) { FinishLast(its, share); });
      next([&](int share) {
        if (share >= its.shares) return;
        panel.Begin(share, CopyOf(its, share).Make(), RowsOf(its, share).begin - first);
      });
      panel.Factor(next);
      next([&](int share) { FinishPanel(its, share); });
      if (its.end < a_.columns) next([&](int share) { MakeY(its, share); });
    }
  }

 private:
  struct Panel {
    int first;
    int end;
    int columns;
    int shares;  ///< of the rows from the first one of the panel on
    T* tau;
  };
  Panel PanelAt(int first) const {
    const int end = std::min<int>(first + width_, a_.columns);
    return {first, end, end - first, SharesOfRows<T>(a_.rows - first, end - first, shares_),
            tau_ + (isBackward_ ? a_.columns - end : first)};
  }

  /// Where the parts of the work memory begin.
  struct Places {
    Places(const View<T>& a, std::int64_t width, int shares)
        : sizeOfV(width * (a.rows + shares * kGap)),
          products((a.columns > 2 * width ? 2 : 1) * sizeOfV),
          couplings(products + shares * width * a.columns),
          y(couplings + shares * width * width),
          panel(y + width * a.columns),
          marks(panel + SharedPanel<T>::Room(a.rows, width, shares)),
          end(marks + a.columns) {}

    std::int64_t sizeOfV;   ///< of a panel; that of the one before stays, unless there are only two
    std::int64_t products;  ///< V^H V and V^H C with the rows of each share
    std::int64_t couplings;  ///< V^H V with all rows, for each share
    std::int64_t y;
    std::int64_t panel;
    std::int64_t marks;
    std::int64_t end;
  };

  Range RowsOf(const Panel& panel, int share) const {
    const Range rows = ShareOfRows<T>(a_.rows - panel.first, panel.shares, share);
    return {panel.first + rows.begin, panel.first + rows.end};
  }
  View<T> Block(Range rows, Range columns) const {
    const auto i = isBackward_ ? a_.rows - rows.end : rows.begin;
    const auto j = isBackward_ ? a_.columns - columns.end : columns.begin;
    return a_.Block(i, j, rows.Count(), columns.Count());
  }

  ColumnCopy<T> CopyOf(const Panel& panel, int share) const {
    const Range rows = RowsOf(panel, share);
    T* const v = room_ + (at_.products > at_.sizeOfV ? panel.first / width_ % 2 * at_.sizeOfV : 0);
    return {Block(rows, {panel.first, panel.end}), isBackward_,
            v + width_ * (rows.begin - panel.first + share * kGap)};
  }
  T* ProductsOf(int share) const { return room_ + at_.products + share * width_ * a_.columns; }

  /// What belongs to some columns behind the panel, in Y and in a share's V^H C.
  View<T> Y(const Panel& panel, Range columns) const {
    return ColumnsOf(panel, columns, room_ + at_.y);
  }
  View<T> Products(const Panel& panel, int share, Range columns) const {
    return ColumnsOf(panel, columns, ProductsOf(share) + panel.columns * panel.columns);
  }
  View<T> ColumnsOf(const Panel& panel, Range columns, T* data) const {
    const int k = panel.columns;
    const auto j = isBackward_ ? a_.columns - columns.end : columns.begin - panel.end;
    return {data + j * k, k, static_cast<int>(columns.Count()), k};
  }

  /// C := C - V Y for some of the rows and of the columns behind a panel, whoever has made V.
  void Subtract(const Panel& panel, Range rows, Range columns) const {
    for (int share = 0; share < panel.shares; ++share) {
      const Range its = RowsOf(panel, share);
      const Range common = {std::max(rows.begin, its.begin), std::min(rows.end, its.end)};
      if (common.begin >= common.end) continue;
      const View<T> v = CopyOf(panel, share).InOrder();
      SubtractProduct(v.Block(RowsAbove(its, common), 0, common.Count(), v.columns),
                      Y(panel, columns), Block(common, columns));
    }
  }
  /// How many of the rows lie above those within, where the matrix is stored.
  std::int64_t RowsAbove(Range rows, Range within) const {
    return isBackward_ ? rows.end - within.end : within.begin - rows.begin;
  }

  /// Brings the panel's columns up to date, and the rows of R above it.
  void FinishLast(const Panel& panel, int share) const {
    const Activity updating(activity::kUpdate);
    const Panel last = PanelAt(panel.first - width_);
    const Range above = {last.first, last.end}, columns = {panel.first, panel.end};
    const Range behind = Share(a_.columns - panel.end, shares_, share);
    Subtract(last, RowsOf(panel, share), columns);
    if (share == 0) Subtract(last, above, columns);
    if (behind.Count() == 0) return;
    Subtract(last, above, {panel.end + behind.begin, panel.end + behind.end});
  }

  /// A share's rows of the factors go to the matrix. Then they are V, which is multiplied with
  /// itself and with the columns behind it.
  void FinishPanel(const Panel& panel, int share) const {
    const Activity updating(activity::kUpdate);
    if (share >= panel.shares) return;
    const int k = panel.columns;
    const View<T> v = CopyOf(panel, share).BringBack();
    if (share == 0) {
      if (isBackward_) std::reverse(panel.tau, panel.tau + k);
      WriteOutUnits(v.Block(isBackward_ ? v.rows - k : 0, 0, k, k), panel.tau);
    }
    const Range behind = {panel.end, a_.columns};
    if (behind.Count() == 0) return;
    const View<T> coupling = {ProductsOf(share), k, k, k};
    std::fill_n(coupling.data, k * k, T(0));  // both triangles are added up
    const Range mine = RowsOf(panel, share);
    // The rows of R come alone: where they are large, small terms would be lost beside theirs.
    for (auto i = mine.begin, end = i; i < mine.end; i = end) {
      end = std::min(i + (i == panel.first ? k : kRowsOfPiece), mine.end);
      const Range rows = {i, end};
      const View<T> some = v.Block(RowsAbove(mine, rows), 0, rows.Count(), k);
      const int beta = i > mine.begin;
      MultiplyToTriangle(Triangle::Upper, 1, some.Adjoint(), some, beta, coupling);
      for (auto j = behind.begin; j < behind.end; j += kColumnsOfPiece) {
        const Range columns = {j, std::min(j + kColumnsOfPiece, behind.end)};
        if (panel.first > 0) Subtract(PanelAt(panel.first - width_), rows, columns);
        Multiply(1, some.Adjoint(), Block(rows, columns), beta, Products(panel, share, columns));
      }
    }
  }

  /// The unit elements of V and the zeros beside them. Where H(i) = I, its column is all zero.
  void WriteOutUnits(const View<T>& square, const T* tau) const {
    const int k = square.columns;
    for (std::int64_t j = 0; j < k; ++j) {
      T* const column = square.data + j * square.ld;
      std::fill(isBackward_ ? column + j : column, isBackward_ ? column + k : column + j, T(0));
      column[j] = T(tau[j] != T(0));
    }
  }

  /// Some columns of Y.
  void MakeY(const Panel& panel, int share) const {
    const Activity solving(activity::kSolve);
    const int k = panel.columns;
    const Range columns = Share(a_.columns - panel.end, shares_, share);
    const View<T> y = {room_ + at_.y + columns.begin * k, k, static_cast<int>(columns.Count()), k};
    if (y.columns == 0) return;
    const View<T> coupling = {room_ + at_.couplings + share * width_ * width_, k, k, k};
    AddUp(panel, {0, k * k}, coupling.data);
    AddUp(panel, {k * (k + columns.begin), k * (k + columns.end)}, y.data);
    ApplyT<T>(Op::ConjTranspose, isBackward_, coupling, panel.tau, y);
  }

  /// In order of the shares, for the bits to be the same each time.
  void AddUp(const Panel& panel, Range elements, T* totals) const {
    std::copy_n(ProductsOf(0) + elements.begin, elements.Count(), totals);
    for (int share = 1; share < panel.shares; ++share) {
      const T* const part = ProductsOf(share) + elements.begin;
      for (std::int64_t i = 0; i < elements.Count(); ++i) totals[i] += part[i];
    }
  }

  /// The columns of a share's copy are that much longer at the most than its rows.
  static constexpr int kGap = 2 * 64 / sizeof(T);
  /// A piece of C stays in the cache from one product to the next. So few rows also keep rounding
  /// errors of sums small.
  static constexpr int kRowsOfPiece = 128;
  static constexpr int kColumnsOfPiece = 512 * 1024 / sizeof(T) / kRowsOfPiece;

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const std::int64_t width_;
  const int shares_;
  const Places at_;
  T* const room_;
};

/// A matrix of few columns, where it is stored. The rows below R may come in any order. So Q L is
/// the Q R of a copy of the last rows, in the opposite order, above all others as they are.
template <class T>
class FactorizationInPlace {
 public:
  static std::int64_t Room(const View<T>& a, bool isBackward, int shares) {
    return a.columns + SharedPanel<T>::Room(a.rows, a.columns, shares + isBackward) +
           (isBackward ? ColumnCopy<T>::Room(RowsOfCopy(a), a.columns) : 0);
  }

  /// `shares` of the rows that are worked on where they are.
  FactorizationInPlace(const View<T>& a, bool isBackward, T* tau, int shares, T* room)
      : a_(a),
        isBackward_(isBackward),
        tau_(tau),
        shares_(shares),
        copied_(isBackward ? RowsOfCopy(a) : 0),
        marks_(room),
        panel_(room + a.columns),
        copy_(a.Block(a.rows - copied_, 0, copied_, a.columns), isBackward,
              panel_ + SharedPanel<T>::Room(a.rows, a.columns, shares + isBackward)) {}

  void Run(SharedSteps::Member& next) const {
    const int n = a_.columns;
    SharedPanel<T> panel(shares_ + isBackward_, a_.rows, n, n, tau_, marks_, panel_);
    next([&](int share) {
      if (isBackward_ && share == 0) return panel.Begin(0, copy_.Make(), 0);
      const Range rows = ShareOfRows<T>(a_.rows - copied_, shares_, share - isBackward_);
      const View<T> mine = a_.Block(rows.begin, 0, rows.Count(), n);
      const View<T> turned = {mine.data + (n - 1) * std::int64_t{mine.ld}, mine.rows, n, -mine.ld};
      panel.Begin(share, isBackward_ ? turned : mine, copied_ + rows.begin);
    });
    panel.Factor(next);
    next([&](int share) {
      if (!isBackward_ || share > 0) return;
      copy_.BringBack();
      std::reverse(tau_, tau_ + n);
    });
  }

 private:
  /// Whole lines of the cache, where there are so many rows.
  static int RowsOfCopy(const View<T>& a) {
    return std::min<int>(a.rows, RoundUp(a.columns, 64 / sizeof(T)));
  }

  const View<T> a_;
  const bool isBackward_;
  T* const tau_;
  const int shares_;
  const int copied_;  ///< rows
  T* const marks_;
  T* const panel_;
  const ColumnCopy<T> copy_;
};

}  // namespace

template <class T>
bool FactorByRows(const View<T>& a, bool isBackward, T* tau, int threads) {
  const bool isInPlace = !a.isAdjoint && IsFactoredInPlace<T>(a.rows, a.columns);
  const int width = isInPlace ? a.columns : WidthOfTallPanel<T>(a.rows, a.columns);
  const int shares = SharesOfRows<T>(a.rows, width, threads);
  const Buffer<T> room =
      AllocateBuffer<T>(isInPlace ? FactorizationInPlace<T>::Room(a, isBackward, shares)
                                  : TallFactorization<T>::Room(a, width, shares));
  SharedSteps steps(shares + (isInPlace && isBackward));
  if (!room || !steps.IsAllocated()) return false;
  OnWorkers(shares, [&](int member, int members) {
    auto next = steps.For(member, members);
    if (isInPlace) {
      FactorizationInPlace<T>(a, isBackward, tau, shares, room.get()).Run(next);
    } else {
      TallFactorization<T>(a, isBackward, tau, width, shares, room.get()).Run(next);
    }
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool FactorByRows(const View<T>&, bool, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
