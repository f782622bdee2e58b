#include "householder/panel.h"

#include <cmath>
#include <limits>
#include <new>
#include <type_traits>

#include "frame/units.h"
#include "householder/block_reflector.h"
#include "householder/leaf.h"
#include "householder/member_rows.h"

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

/// Sums of squares of numbers up to 2 to this power don't overflow.
template <class R>
constexpr int kModerate = std::is_same_v<R, float> ? 46 : 494;

/// A sum of products that is smaller may have lost some of its terms.
template <class T>
bool IsTiny(T sum) {
  using Limits = std::numeric_limits<Real<T>>;
  return Abs1(sum) < Limits::min() / Limits::epsilon() / Limits::epsilon();
}

/// The power of two that brings a small number near 1. Its inverse is one, too.
template <class R>
R Enlargement(R size) {
  constexpr int kMost = std::numeric_limits<R>::max_exponent - 2;
  return std::ldexp(R(1), std::min(-std::ilogb(size), kMost));
}

/// The power of two for a column of that size. A large one is made no smaller than it has to be,
/// for that may flush its small elements.
template <class R>
R Equalizer(R size) {
  if (size == 0 || !std::isfinite(size)) return 1;
  if (size < std::ldexp(R(1), -kModerate<R>)) return Enlargement(size);
  if (size < std::ldexp(R(2), kModerate<R>)) return 1;
  return std::ldexp(R(1), kModerate<R> - std::ilogb(size));
}

}  // namespace

/// What a share of the rows remembers from one step to the next. Sums over all rows are made of one
/// part from each share. What follows from them is small: each computes it for itself.
template <class T>
class PanelShare {
  using R = Real<T>;
  static constexpr int kLeafWidth = Leaf<T>::kWidth;
  static constexpr int kLeafRoom = Leaf<T>::kRoom;
  static constexpr int kPlaces = 2;  ///< for pieces of V

 public:
  /// What a pass gives: the products of a column x, below its diagonal, with each column of the
  /// leaf; the elements beside its diagonal one; and something that is 0 if x is.
  static constexpr int kMessage = kLeafRoom + kLeafWidth + 1;

  /// The panel has so many rows in all.
  static std::int64_t Room(std::int64_t rows, int columns) {
    return RoomForV(rows) + RoundUp(columns, kElements<T>) * (1 + kElements<T>);
  }

  PanelShare(const View<T>& a, Range mine, std::int64_t rows, bool hasR, T* room)
      : hasR_(hasR),
        v_(room),
        scales_(v_ + RoomForV(rows)),
        rows_(a, mine, scales_ + RoundUp(a.columns, kElements<T>)) {}

  // ---- the size of columns -------------------------------------------------------------------

  R LargestPart(int j) const { return rows_.LargestPart(j); }

  /// Multiplies a column that is very large or very small by a power of two: that changes nothing
  /// but the size of its part of R.
  void Equalize(int j, int columns, R size) {
    const R factor = Equalizer(size);
    if (factor == 1) return;
    if (!isEqualized_) std::fill_n(scales_, columns, T(1));
    isEqualized_ = true;
    scales_[j] = 1 / factor;
    rows_.Multiply(0, j, factor);
  }

  void Finish(int columns, int reflectors) const {
    for (int j = 0; isEqualized_ && j < columns; ++j) {
      if (j >= reflectors) {
        rows_.Multiply(0, j, std::real(scales_[j]));
      } else if (hasR_) {
        for (int i = 0; i <= j; ++i) *rows_.At(i, j) *= scales_[j];
      }
    }
    rows_.Finish();
  }

  // ---- the columns of a leaf -----------------------------------------------------------------

  void BeginLeaf(bool needsT) {
    leaf_.Begin(needsT);
    reflector_ = {};
  }

  /// Applies the last reflector to the leaf, and gives what the next one follows from: column i.
  void Pass(int first, int count, int i, T* message) {
    std::fill_n(message, kMessage, T(0));  // all of it is added up, though the leaf may be narrow
    rows_.AddUp(first, count, message, [&](const RowPiece<T>& rows, T* sums) {
      kPasses<T>[count - 1][i](reflector_, first + i - rows.begin, {0, rows.Count()},
                               rows.At(first), rows.ld, sums);
    });
    for (int j = 0; j < count; ++j) {
      message[kLeafRoom + j] = hasR_ ? *rows_.At(first + i, first + j) : T(0);
    }
    const bool mayBeZero = IsTiny(std::real(message[i]));
    message[kMessage - 1] = mayBeZero ? rows_.LargestPart(first + i + 1, first + i) : R(1);
  }

  /// Makes the reflector of column i from all of that. Returns false where the column is too small
  /// for its products to be exact: then it is larger now, and they have to be made again.
  bool MakeReflector(int first, int count, int i, const T* message, T& tau) {
    const T* const row = message + kLeafRoom;
    const R largest = std::real(message[kMessage - 1]);
    const bool isReflected = largest != 0 || std::imag(row[i]) != 0;
    // The products are those with x, not with v = x / (alpha - beta). Where x is the smaller one,
    // they may underflow though those with v don't.
    if (isReflected && enlargement_ == 1 && std::any_of(message, message + count, IsTiny<T>)) {
      const R squares = std::real(message[i]);
      const R size = (IsTiny(squares) ? largest : std::sqrt(squares)) + Abs1(row[i]);
      if (size < 1) {
        enlargement_ = Enlargement(size);
        rows_.Multiply(first + i, first + i, enlargement_);
        reflector_ = {reflector_.beta, 1, {}};
        return false;
      }
    }
    tau = leaf_.MakeReflector(i, count, isReflected, message, row, reflector_);
    reflector_.beta /= enlargement_;
    enlargement_ = 1;
    return true;
  }

  /// Applies the last reflector of a leaf.
  void FinishLeaf(int first, int count) const {
    rows_.ForPieces(first, [&](const RowPiece<T>& rows) {
      kPasses<T>[count - 1][count](reflector_, first + count - rows.begin, {0, rows.Count()},
                                   rows.At(first), rows.ld, nullptr);
    });
  }

  // ---- the columns C behind a leaf -----------------------------------------------------------

  /// W := V^H C
  void Multiply(int first, int count, Range columns, T* w) {
    rows_.AddUp(first, columns.Count() * kLeafRoom, w, [&](const RowPiece<T>& rows, T* sums) {
      const T* const v = WriteOutV(first, count, rows);
      ForEachTile(columns.Count(), [&](int l, auto width) {
        Leaf<T>::template Multiply<width>(rows.Count(), v, rows.At(columns.begin + l), rows.ld,
                                          sums + l * kLeafRoom);
      });
    });
  }

  /// C := C - V T^H W
  void Subtract(int first, int count, Range columns, const T* w) {
    rows_.ForPieces(first, [&](const RowPiece<T>& rows) {
      const T* const v = WriteOutV(first, count, rows);
      ForEachTile(columns.Count(), [&](int l, auto width) {
        leaf_.template Subtract<width>(rows.Count(), v, w + l * kLeafRoom,
                                       rows.At(columns.begin + l), rows.ld);
      });
    });
  }

 private:
  static std::int64_t RoomForV(std::int64_t rows) {
    return kLeafWidth * std::min<std::int64_t>(RoundUp(rows, kElements<T>), kPlaces * kRowsAtOnce);
  }

  /// Some rows of V, with its unit diagonal and the zeros above, unless they are there already.
  const T* WriteOutV(int first, int count, const RowPiece<T>& rows) {
    const int place = rows.begin / kRowsAtOnce % kPlaces;
    T* const v = v_ + place * kLeafWidth * kRowsAtOnce;
    auto& [writtenFirst, writtenBegin] = written_[place];
    if (writtenFirst == first && writtenBegin == rows.begin) return v;
    writtenFirst = first;
    writtenBegin = rows.begin;
    for (int j = 0; j < kLeafWidth; ++j) {
      const T* const from = rows.At(first + std::min(j, count - 1));
      const std::int64_t diagonal = j < count ? first + j - rows.begin : rows.end;
      std::int64_t i = 0;
      for (; i <= diagonal && i < rows.Count(); i += kElements<T>) {
        const Indices<T> below = ElementNumbers<T>() + Index<T>(i - diagonal);
        StoreElements(v + Leaf<T>::PlaceInV(i, j), below > 0    ? LoadElements(from + i)
                                                   : below == 0 ? AllElements<T>(1)
                                                                : Wide<R>{});
      }
      for (; i < rows.Count(); i += kElements<T>) {
        StoreElements(v + Leaf<T>::PlaceInV(i, j), LoadElements(from + i));
      }
    }
    return v;
  }

  const bool hasR_;
  T* const v_;  ///< the last pieces of a leaf's reflectors that were written out
  struct {
    int first = -1;  ///< column
    std::int64_t begin = -1;
  } written_[kPlaces];
  T* const scales_;
  const MemberRows<T, kSums<T>> rows_;
  bool isEqualized_ = false;
  R enlargement_ = 1;  ///< of the column that the next reflector is made for
  PassReflector<T> reflector_;
  Leaf<T> leaf_;
};

namespace {

/// The most numbers that a share adds to a sum.
template <class T>
std::int64_t SizeOfPart(int columns) {
  return std::max<std::int64_t>(kSums<T>, RoundUp(columns, kElements<T>));
}

/// A share's state, and the work memory behind it.
constexpr int kAlignment = 64;
template <class T>
std::int64_t RoomOfShare(std::int64_t rows, int columns) {
  return sizeof(PanelShare<T>) / sizeof(T) +
         RoundUp(PanelShare<T>::Room(rows, columns), kAlignment / sizeof(T));
}

}  // namespace

template <class T>
std::int64_t SharedPanel<T>::Room(std::int64_t rows, int columns, int shares) {
  return kAlignment / sizeof(T) +
         shares * (RoomOfShare<T>(rows, columns) + 3 * SizeOfPart<T>(columns));
}

template <class T>
SharedPanel<T>::SharedPanel(int shares, std::int64_t rows, int columns, int reflectors, T* tau,
                            T* marks, T* room)
    : shares_(shares),
      rows_(rows),
      columns_(columns),
      reflectors_(reflectors),
      tau_(tau),
      marks_(marks),
      room_(room + -reinterpret_cast<std::uintptr_t>(room) % kAlignment / sizeof(T)) {}

template <class T>
void SharedPanel<T>::Begin(int share, const View<T>& rows, std::int64_t first) const {
  T* const room = reinterpret_cast<T*>(&At(share) + 1);
  const View<T> a = {rows.data - first, rows.rows, rows.columns, rows.ld};
  new (&At(share)) PanelShare<T>(a, {first, first + rows.rows}, rows_, share == 0, room);
  for (int j = 0; j < columns_; ++j) Part(share, round_)[j] = At(share).LargestPart(j);
  if (share == 0) std::fill_n(marks_, columns_, T(0));
}

template <class T>
template <class Steps>
void SharedPanel<T>::FactorBySteps(Steps&& next) {
  const Activity factoring(activity::kPanel);
  round_ ^= 1;
  Together(next, [&](int share) {
    EqualizeColumns(share);
    BeginLeaf(share, 0);
  });
  for (int first = 0; first < reflectors_; first += Leaf<T>::kWidth) {
    FactorLeaf(next, first);
    ApplyToRight(next, first);
  }
  Together(next, [&](int share) { At(share).Finish(columns_, reflectors_); });
}

template <class T>
void SharedPanel<T>::Factor(SharedSteps::Member& next) {
  FactorBySteps(next);
}

template <class T>
void SharedPanel<T>::Factor(TeamBarrierArea* barrier, const Team& team) {
  FactorBySteps([&](auto work) {
    work(team.rank);
    BarrierWait(barrier, team.rank);
  });
}

/// Calls work(share) for all shares.
template <class T>
template <class Steps, class Work>
void SharedPanel<T>::Together(Steps& next, const Work& work) {
  next([&](int share) {
    if (share < shares_) work(share);
  });
  round_ ^= 1;
}

/// Makes the products that the first reflector follows from.
template <class T>
void SharedPanel<T>::BeginLeaf(int share, int first) const {
  if (first >= reflectors_) return;
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first);
  its.BeginLeaf(first + count < columns_);
  its.Pass(first, count, 0, Part(share, round_));
}

/// One pass over all columns applies a reflector and gives what the next one follows from. Products
/// are made anew each time: updated ones would keep the errors of a column's former size.
template <class T>
template <class Steps>
void SharedPanel<T>::FactorLeaf(Steps& next, int first) {
  for (int i = 1; i <= WidthOfLeaf(first); ++i) {
    const auto pass = [&](int share) { PassOverLeaf(share, first, i); };
    Together(next, pass);
    if (marks_[first + i - 1] != T(0)) Together(next, pass);
  }
}

/// Applies the reflector of column i - 1, and prepares that of column i. After the last one, V is
/// multiplied with the columns behind it.
template <class T>
[[gnu::flatten]] void SharedPanel<T>::PassOverLeaf(int share, int first, int i) const {
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first);
  T tau;
  const bool isMade =
      its.MakeReflector(first, count, i - 1, Totals(share, PanelShare<T>::kMessage), tau);
  if (!isMade) {
    if (share == 0) marks_[first + i - 1] = 1;
    return its.Pass(first, count, i - 1, Part(share, round_));
  }
  if (share == 0) tau_[first + i - 1] = tau;
  if (i < count) return its.Pass(first, count, i, Part(share, round_));
  its.FinishLeaf(first, count);
  const int end = first + count;
  if (end < columns_) its.Multiply(first, count, ColumnsFrom(end), Part(share, round_));
}

/// C := C - V T^H V^H C for the columns C behind the leaf, whose first products are made.
template <class T>
template <class Steps>
void SharedPanel<T>::ApplyToRight(Steps& next, int first) {
  const int count = WidthOfLeaf(first), end = first + count;
  for (int j = end; j < columns_; j += kColumnsAtOnce) {
    if (j > end) {
      Together(next, [&](int share) {
        At(share).Multiply(first, count, ColumnsFrom(j), Part(share, round_));
      });
    }
    Together(next, [&](int share) {
      const Range columns = ColumnsFrom(j);
      const T* const w = Totals(share, columns.Count() * Leaf<T>::kRoom);
      At(share).Subtract(first, count, columns, w);
      if (columns.end == columns_) BeginLeaf(share, end);
    });
  }
}

template <class T>
int SharedPanel<T>::WidthOfLeaf(int first) const {
  return std::min(Leaf<T>::kWidth, reflectors_ - first);
}

/// The next ones that a leaf is applied to.
template <class T>
Range SharedPanel<T>::ColumnsFrom(int j) const {
  return {j, std::min(j + kColumnsAtOnce, columns_)};
}

template <class T>
void SharedPanel<T>::EqualizeColumns(int share) const {
  for (int j = 0; j < columns_; ++j) {
    Real<T> size = 0;
    for (int i = 0; i < shares_; ++i) size = std::max(size, std::real(Part(i, round_ ^ 1)[j]));
    At(share).Equalize(j, columns_, size);
  }
}

template <class T>
PanelShare<T>& SharedPanel<T>::At(int share) const {
  return *std::launder(
      reinterpret_cast<PanelShare<T>*>(room_ + share * RoomOfShare<T>(rows_, columns_)));
}

/// Where a share writes its part of a sum. What it wrote in the last step has a place of its own.
template <class T>
T* SharedPanel<T>::Part(int share, int round) const {
  return room_ + shares_ * RoomOfShare<T>(rows_, columns_) +
         (3 * share + round) * SizeOfPart<T>(columns_);
}

/// The sums of the last step, in order of the shares: so all see the same bits.
template <class T>
const T* SharedPanel<T>::Totals(int share, int count) const {
  if (shares_ == 1) return Part(0, round_ ^ 1);
  T* const totals = Part(share, 2);
  std::copy_n(Part(0, round_ ^ 1), count, totals);
  for (int i = 1; i < shares_; ++i) {
    const T* const part = Part(i, round_ ^ 1);
    for (int l = 0; l < count; ++l) totals[l] += part[l];
  }
  return totals;
}

template <class T>
Range ShareOfRows(std::int64_t rows, int shares, int share) {
  return share < shares ? ShareInUnits(rows, 64 / sizeof(T), shares, share) : Range{rows, rows};
}

template <class T>
int SharesOfRows(std::int64_t rows, int columns, int most) {
  return std::clamp<std::int64_t>(rows / (columns + 64 / sizeof(T)), 1, most);
}

/// In one function, the compiler sees that there is only one share.
template <class T>
[[gnu::flatten]] void FactorColumns(const View<T>& a, int reflectors, T* tau, T* room) {
  SharedPanel<T> panel(1, a.rows, a.columns, reflectors, tau, room, room + a.columns);
  panel.Begin(0, a, 0);
  panel.FactorAlone();
}

template <class T>
std::int64_t QrPanelRoom(std::int64_t rows, int columns) {
  return columns + RoomAlone<T>(rows, columns);
}

template <class T>
void FactorWithT(const View<T>& v, T* r, T* t, T* room) {
  const int n = v.columns;
  T* const tau = room;
  FactorColumns(v, n, tau, room + n);
  for (std::int64_t j = 0; j < n; ++j) {
    T* const column = v.data + j * v.ld;
    std::copy_n(column, j + 1, r + j * n);
    std::fill_n(r + j * n + j + 1, n - j - 1, T(0));
    std::fill_n(column, j, T(0));
    column[j] = 1;
  }
  const View<T> square = {t, n, n, n};
  constexpr int kRowsAtOnce = 256;  // longer sums of terms that are alike would be less exact
  for (int row = 0; row < v.rows; row += kRowsAtOnce) {
    const View<T> some = v.Block(row, 0, std::min(kRowsAtOnce, v.rows - row), n);
    MultiplyToTriangle(Triangle::Upper, 1, some.Adjoint(), some, row > 0, square);
  }
  FormT(tau, false, square);
}

#define QLAPACK_DEFINE(letter, T)                           \
  template int SharesOfRows<T>(std::int64_t, int, int);     \
  template Range ShareOfRows<T>(std::int64_t, int, int);    \
  template class SharedPanel<T>;                            \
  template void FactorColumns(const View<T>&, int, T*, T*); \
  template std::int64_t QrPanelRoom<T>(std::int64_t, int);  \
  template void FactorWithT(const View<T>&, T*, T*, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
