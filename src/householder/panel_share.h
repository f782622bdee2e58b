// What one share of the rows does in the factorization of a panel.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "frame/units.h"
#include "householder/leaf.h"
#include "householder/member_rows.h"

namespace qlapack {

/// The most columns that a leaf's reflectors are applied to at a time.
inline constexpr int kColumnsAtOnce = 48;

/// The most numbers that are added up at a time.
template <class T>
inline constexpr int kSums = kColumnsAtOnce* Leaf<T>::kRoom;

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
/// The power of two that brings a number near 1. Its inverse is one, too.
template <class R>
R Equalizer(R size) {
  constexpr int kMost = std::numeric_limits<R>::max_exponent - 2;
  return std::ldexp(R(1), std::clamp(-std::ilogb(size), -kMost, kMost));
}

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
    if (IsModerate(size) || size == 0 || !std::isfinite(size)) return;
    if (!isEqualized_) std::fill_n(scales_, columns, T(1));
    isEqualized_ = true;
    scales_[j] = 1 / Equalizer(size);
    rows_.Multiply(0, j, Equalizer(size));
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
    rows_.AddUp(first, kLeafRoom, message, [&](const RowPiece<T>& rows, T* sums) {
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
    if (isReflected && enlargement_ == 1 && IsTiny(std::real(message[i]) + std::norm(row[i]))) {
      enlargement_ = Equalizer(largest + Abs1(row[i]));
      rows_.Multiply(first + i, first + i, enlargement_);
      reflector_ = {reflector_.beta, 1, {}};
      return false;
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

  const T* ColumnOfT(int j) const { return leaf_.ColumnOfT(j); }

  // ---- all columns of a leaf at once ---------------------------------------------------------

  static constexpr int kLeafSums = sizeof(LeafSums<T>) / sizeof(T);

  /// What they follow from.
  void MultiplyLeaf(int first, int count, T* message) const {
    constexpr int kProducts = kLeafWidth * kLeafRoom;
    rows_.AddUp(first + count, kProducts, message, [&](const RowPiece<T>& rows, T* sums) {
      std::fill_n(sums, kProducts, T(0));
      kMultiplyLeaf<T>[count - 1](first + count - 1 - rows.begin, rows.Count(), rows.At(first),
                                  rows.ld, reinterpret_cast<T(*)[kLeafRoom]>(sums));
    });
    std::fill_n(message + kProducts, kProducts, T(0));
    if (hasR_) {
      ForSquare(first, count,
                [&](int i, int j, T& x) { message[kProducts + i * kLeafRoom + j] = x; });
    }
  }

  /// Returns false, with nothing done, if they have to be factored one by one.
  bool ReflectLeaf(int first, int count, const T* message, T* tau) {
    LeafSums<T> sums;
    std::copy_n(message, kLeafSums, &sums.products[0][0]);
    LeafReflectors<T> reflectors;
    if (!leaf_.MakeReflectors(count, sums, reflectors, tau)) return false;
    rows_.ForPieces(first + count, [&](const RowPiece<T>& rows) {
      kReflectLeaf<T>[count - 1](reflectors, first + count - 1 - rows.begin, rows.Count(),
                                 rows.At(first), rows.ld);
    });
    if (hasR_) ForSquare(first, count, [&](int i, int j, T& x) { x = sums.square[i][j]; });
    return true;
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
  template <class Work>
  void ForSquare(int first, int count, Work work) const {
    for (int j = 0; j < count; ++j) {
      for (int i = 0; i < count; ++i) work(i, j, *rows_.At(first + i, first + j));
    }
  }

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

}  // namespace qlapack
