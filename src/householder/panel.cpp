#include "householder/panel.h"

#include <cmath>
#include <limits>
#include <type_traits>

#include "frame/units.h"
#include "householder/leaf.h"
#include "householder/member_rows.h"
#include "householder/team_sums.h"

namespace qlapack {
namespace {

/// The most columns that a leaf's reflectors are applied to at a time.
constexpr int kColumnsAtOnce = 48;

/// The most numbers that are added up at a time.
template <class T>
constexpr int kSums = kColumnsAtOnce* Leaf<T>::kRoom;

/// Calls work(j, width) for tiles of neighbouring columns, with the width as a constant of the
/// compiler: three columns fit the registers, beside a leaf's.
template <class Work>
void ForEachTile(int columns, Work work) {
  int j = 0;
  for (; j + 3 <= columns; j += 3) work(j, std::integral_constant<int, 3>());
  if (columns - j == 2) work(j, std::integral_constant<int, 2>());
  if (columns - j == 1) work(j, std::integral_constant<int, 1>());
}

/// Squares of such numbers, and products with others that are as moderate, neither overflow nor
/// vanish.
template <class R>
bool IsModerate(R size) {
  constexpr R kLargest = std::is_same_v<R, float> ? 0x1p48 : 0x1p496;
  return size >= 1 / kLargest && size <= kLargest;
}
/// A sum of squares that is smaller may have lost some of them.
template <class R>
constexpr R kLeastSquare = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon() /
                           std::numeric_limits<R>::epsilon();

/// The power of two that brings a number near 1. Its inverse is one, too.
template <class R>
R Equalizer(R size) {
  constexpr int kMost = std::numeric_limits<R>::max_exponent - 2;
  return std::ldexp(R(1), std::clamp(-std::ilogb(size), -kMost, kMost));
}

/// One member's part of the work. V^H C and the like are sums over all rows, to which each member
/// adds those over its own ones. What follows from them is small: everyone computes it for itself.
template <class T>
class Factorization {
  using R = Real<T>;
  static constexpr int kLeafWidth = Leaf<T>::kWidth;
  static constexpr int kLeafRoom = Leaf<T>::kRoom;

 public:
  Factorization(const Team& team, int working, const View<T>& a, int reflectors, T* tau, T* t,
                T* room)
      : isLeader_(team.IsLeader()),
        a_(a),
        reflectors_(reflectors),
        tau_(tau),
        t_(t),
        mine_(working == 1          ? Range{0, a.rows}
              : team.rank < working ? TeamSliceRule(a.rows, 64 / sizeof(T), working, team.rank)
                                    : Range{a.rows, a.rows}),
        sums_(team, working, kSums<T>, room),
        own_(room + TeamSums<T>::Room(kSums<T>, team.members) + team.rank * OwnRoom(a.columns) +
             kLeafWidth * mine_.begin),
        rows_(a, mine_, own_),
        v_(own_ + kElements<T> * std::int64_t{a.columns}),
        scales_(v_ + kLeafWidth * RoundUp(mine_.Count(), kElements<T>)) {}

  static std::int64_t Room(std::int64_t rows, int columns, int members) {
    return TeamSums<T>::Room(kSums<T>, members) + members * OwnRoom(columns) + kLeafWidth * rows;
  }

  Range MyRows() const { return mine_; }

  void Run() {
    EqualizeColumns();
    for (int first = 0; first < reflectors_; first += kLeafWidth) {
      const int count = std::min(kLeafWidth, reflectors_ - first);
      const bool isLast = first + count == a_.columns;
      Leaf<T> leaf(!isLast || t_ != nullptr);
      FactorLeaf(first, count, leaf);
      if (!isLast) ApplyToRight(first, count, leaf);
    }
    RestoreColumns();
    rows_.Finish();
  }

 private:
  /// Column by column. One pass over all of them applies a reflector and gives the products for the
  /// next one: those of its column x, below the diagonal, with each column.
  void FactorLeaf(int first, int count, Leaf<T>& leaf) {
    PassReflector<T> reflector = {};
    for (int i = 0; i < count; ++i) {
      const T* products = PassOverLeaf(first, count, i, reflector);
      const T* row = products + kLeafRoom;
      R enlargement = 1;
      if (std::real(products[i]) + std::norm(row[i]) < kLeastSquare<R>) {
        enlargement = Enlarge(first + i);
        reflector = {reflector.beta, 1, {}};
        products = PassOverLeaf(first, count, i, reflector);
        row = products + kLeafRoom;
      }
      const T tau = leaf.MakeReflector(i, count, products, row, reflector);
      if (enlargement != 1) reflector.beta /= enlargement;
      if (isLeader_ && tau_ != nullptr) tau_[first + i] = tau;
    }
    rows_.ForPieces(first, [&](const RowPiece<T>& rows) {
      kPasses<T>[count - 1][count](reflector, first + count - rows.begin, {0, rows.Count()},
                                   rows.At(first), rows.ld, nullptr);
    });
    if (t_ != nullptr && isLeader_) {
      for (int j = 0; j < count; ++j) {
        std::copy_n(leaf.ColumnOfT(j), count, t_ + first + (first + j) * std::int64_t{reflectors_});
      }
    }
  }

  /// The pass for column i of a leaf: returns its products, and its row behind them.
  const T* PassOverLeaf(int first, int count, int i, const PassReflector<T>& reflector) {
    T* const part = sums_.MyPart();
    rows_.AddUp(first, kLeafRoom, part, [&](const RowPiece<T>& rows, T* sums) {
      kPasses<T>[count - 1][i](reflector, first + i - rows.begin, {0, rows.Count()}, rows.At(first),
                               rows.ld, sums);
    });
    for (int j = 0; j < count; ++j) {
      part[kLeafRoom + j] = isLeader_ ? *rows_.At(first + i, first + j) : T(0);
    }
    return sums_.AddUp(kLeafRoom + kLeafWidth);
  }

  /// C := C - V T^H V^H C for the columns C behind the leaf.
  void ApplyToRight(int first, int count, const Leaf<T>& leaf) {
    WriteOutV(first, count);
    for (int j = first + count; j < a_.columns; j += kColumnsAtOnce) {
      const int columns = std::min(kColumnsAtOnce, a_.columns - j);
      T* const part = sums_.MyPart();
      rows_.AddUp(first, columns * kLeafRoom, part, [&](const RowPiece<T>& rows, T* sums) {
        ForEachTile(columns, [&](int l, auto width) {
          Leaf<T>::template Multiply<width>(rows.Count(), VAt(rows), rows.At(j + l), rows.ld,
                                            sums + l * kLeafRoom);
        });
      });
      const T* const w = sums_.AddUp(columns * kLeafRoom);
      rows_.ForPieces(first, [&](const RowPiece<T>& rows) {
        ForEachTile(columns, [&](int l, auto width) {
          leaf.template Subtract<width>(rows.Count(), VAt(rows), w + l * kLeafRoom, rows.At(j + l),
                                        rows.ld);
        });
      });
    }
  }

  /// V of a leaf, with its unit diagonal and the zeros above.
  void WriteOutV(int first, int count) {
    rows_.ForPieces(first, [&](const RowPiece<T>& rows) {
      for (int j = 0; j < kLeafWidth; ++j) {
        T* const to = VAt(rows);
        const T* const from = rows.At(first + j);
        const std::int64_t diagonal = j < count ? first + j - rows.begin : rows.end;
        std::int64_t i = 0;
        for (; i <= diagonal && i < rows.Count(); i += kElements<T>) {
          const Wide<R> below = ElementNumbers<T>() + Broadcast(R(i - diagonal));
          StoreElements(to + Leaf<T>::PlaceInV(i, j), below > 0    ? LoadElements(from + i)
                                                      : below == 0 ? AllElements<T>(1)
                                                                   : Wide<R>{});
        }
        for (; i < rows.Count(); i += kElements<T>) {
          StoreElements(to + Leaf<T>::PlaceInV(i, j), LoadElements(from + i));
        }
      }
    });
  }
  T* VAt(const RowPiece<T>& rows) const { return v_ + (rows.begin - mine_.begin) * kLeafWidth; }

  /// Multiplies columns that are very large or very small by powers of two: that changes nothing
  /// but the size of their part of R.
  void EqualizeColumns() {
    for (int first = 0; first < a_.columns; first += kColumnsAtOnce) {
      const int columns = std::min(kColumnsAtOnce, a_.columns - first);
      T* const part = sums_.MyPart();
      for (int j = 0; j < columns; ++j) part[j] = rows_.LargestPart(first + j);
      const T* const sizes = sums_.AddUp(columns);
      for (int j = 0; j < columns; ++j) {
        const R size = std::real(sizes[j]);
        if (IsModerate(size) || size == 0 || !std::isfinite(size)) continue;
        if (!isEqualized_) std::fill_n(scales_, a_.columns, T(1));
        isEqualized_ = true;
        scales_[first + j] = 1 / Equalizer(size);
        rows_.Multiply(0, first + j, Equalizer(size));
      }
    }
  }
  void RestoreColumns() {
    if (!isEqualized_) return;
    for (int j = 0; j < a_.columns; ++j) {
      if (j >= reflectors_) {
        rows_.Multiply(0, j, std::real(scales_[j]));
      } else if (isLeader_) {
        for (int i = 0; i <= j; ++i) *rows_.At(i, j) *= scales_[j];
      }
    }
  }

  /// The same for what is left of column i from its diagonal on. Returns the factor.
  R Enlarge(int i) {
    *sums_.MyPart() = rows_.LargestPart(i, i);
    const R size = std::real(*sums_.AddUp(1));
    if (size == 0) return 1;
    rows_.Multiply(i, i, Equalizer(size));
    return Equalizer(size);
  }

  /// What a member needs beside V of a leaf.
  static std::int64_t OwnRoom(std::int64_t columns) {
    return kElements<T> * (columns + 2 * kLeafWidth + columns / kElements<T> + 1);
  }

  const bool isLeader_;  ///< who has the rows of R
  const View<T> a_;
  const int reflectors_;
  T* const tau_;
  T* const t_;
  const Range mine_;
  TeamSums<T> sums_;
  T* const own_;  ///< what this member needs of the room
  const MemberRows<T, kSums<T>> rows_;
  T* const v_;
  T* const scales_;
  bool isEqualized_ = false;
};

/// The leader's rows hold all of R, and the other members have as many at least.
template <class T>
int WorkingMembers(const Team& team, int rows, int columns) {
  if (team.members == 1) return 1;
  return std::clamp<int>(rows / (columns + 64 / sizeof(T)), 1, team.members);
}

/// R leaves the panel, where V has its unit diagonal and zeros above.
template <class T>
void MoveR(const QrPanel<T>& panel) {
  const std::int64_t n = panel.columns;
  for (std::int64_t j = 0; j < n; ++j) {
    T* const v = panel.v + j * panel.ldv;
    T* const r = panel.r + j * n;
    std::copy_n(v, j + 1, r);
    std::fill(r + j + 1, r + n, T(0));
    std::fill_n(v, j, T(0));
    v[j] = 1;
  }
}

/// Couples the parts of T on its diagonal, which belong to single leaves: T12 = -T1 V1^H V2 T2.
/// `products` is V^H V.
template <class T>
void CoupleLeaves(const View<T>& t, const View<T>& products, T* room) {
  if (t.rows <= Leaf<T>::kWidth) return;
  const int k = RoundUp(t.rows / 2, Leaf<T>::kWidth);
  const int others = t.rows - k;
  const View<T> t1 = t.Block(0, 0, k, k), t2 = t.Block(k, k, others, others);
  CoupleLeaves(t1, products.Block(0, 0, k, k), room);
  CoupleLeaves(t2, products.Block(k, k, others, others), room);
  const View<T> product = {room, k, others, k};
  Multiply(1, products.Block(0, k, k, others), t2, 0, product);
  Multiply(-1, t1, product, 0, t.Block(0, k, k, others));
}

template <class T>
void FactorPanel(const Team& team, int working, const QrPanel<T>& panel, T* room) {
  const int n = panel.columns;
  const std::int64_t square = std::int64_t{n} * n;
  TeamSums<T> sums(team, working, square, room);
  T* const rest = room + TeamSums<T>::Room(square, team.members);
  if (team.IsLeader()) std::fill_n(panel.t, square, T(0));
  const View<T> v = {panel.v, panel.rows, n, panel.ldv};
  Factorization<T> factorization(team, working, v, n, nullptr, panel.t, rest + square);
  factorization.Run();
  if (team.IsLeader()) MoveR(panel);

  const Range mine = factorization.MyRows();
  const View<T> rows = v.Block(mine.begin, 0, mine.Count(), n);
  std::fill_n(sums.MyPart(), square, T(0));  // both triangles are added up
  MultiplyToTriangle(Triangle::Upper, 1, rows.Adjoint(), rows, 0, View<T>{sums.MyPart(), n, n, n});
  T* const products = sums.AddUp(square);
  if (team.IsLeader()) CoupleLeaves<T>({panel.t, n, n, n}, {products, n, n, n}, rest);
}

}  // namespace

template <class T>
std::int64_t QrRoom(std::int64_t rows, int columns, int members) {
  return Factorization<T>::Room(rows, columns, members);
}

template <class T>
void FactorByTeam(const Team& team, const View<T>& a, int reflectors, T* tau, T* room) {
  const int working = WorkingMembers<T>(team, a.rows, a.columns);
  if (working > 1) {
    Factorization<T>(team, working, a, reflectors, tau, nullptr, room).Run();
  } else if (team.IsLeader()) {
    Factorization<T>(kAlone, 1, a, reflectors, tau, nullptr, room).Run();
  }
}

template <class T>
std::int64_t QrPanelRoom(std::int64_t rows, int columns, int members) {
  const std::int64_t square = std::int64_t{columns} * columns;
  return TeamSums<T>::Room(square, members) + square + QrRoom<T>(rows, columns, members);
}

template <class T>
void GeqrtTeam(const Team& team, const QrPanel<T>& panel, T* room) {
  const int working = WorkingMembers<T>(team, panel.rows, panel.columns);
  if (working > 1) {
    FactorPanel(team, working, panel, room);
  } else if (team.IsLeader()) {
    FactorPanel(kAlone, 1, panel, room);
  }
}

#define QLAPACK_DEFINE(letter, T)                                       \
  template std::int64_t QrRoom<T>(std::int64_t, int, int);              \
  template void FactorByTeam(const Team&, const View<T>&, int, T*, T*); \
  template std::int64_t QrPanelRoom<T>(std::int64_t, int, int);         \
  template void GeqrtTeam(const Team&, const QrPanel<T>&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
