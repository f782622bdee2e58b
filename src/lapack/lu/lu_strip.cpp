#include "lapack/lu/lu_strip.h"

#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "lapack/lu/pivot.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

/// sum - l u, rounded as in the columns.
template <class T>
T Subtract(T sum, T l, T u) {
  if constexpr (kIsComplex<T>) {
    const Wide<Real<T>> result =
        Addend<T>(AllElements(l)).SubtractFrom(AllElements(sum), Factor<T>(u));
    return {result[0], result[1]};
  } else {
    return Fma(-l, u, sum);
  }
}

}  // namespace

/// Works from the left. Long columns come from far away, so a pass over them does all that can be
/// done before the next pivot is known, and writes no more than it has finished:
///
///     L(:,j-1) = A(:,j-1) / U(j-1,j-1)
///     A(:,j) = A(:,j) - L(:,0) U(0,j) - ... - L(:,j-1) U(j-1,j)
///     the largest element of A(:,j) is the next pivot
template <class T>
void LuStrip<T>::Do(int j, int share, Range mine) const {
  LuShare<T>& its = shares_[share];
  T scale = 1;
  if (j > 0) {
    Choose(j - 1, its, mine);
    if (share == 0) ipiv_[j - 1] = its.partners[j - 1];
    const T pivot = its.u[j - 1][j - 1];
    if (!DivideByTiny(j - 1, mine, pivot)) scale = ReciprocalOfPivot(pivot, Abs1(pivot));
  }
  const Largest largest = Pass(j, its, mine, scale);
  if (j < width_) Offer(j, share, mine, largest);
}

// ---- passes over the rows of a share

/// Turns column known - 1 into one of L, and brings the next one up to date if that has a pivot.
template <class T>
auto LuStrip<T>::Pass(int known, LuShare<T>& its, Range mine, T scale) const -> Largest {
  static constexpr auto kPasses = []<int... I>(std::integer_sequence<int, I...>) {
    return std::array{&LuStrip::Pass<I, true>..., &LuStrip::Pass<I + 1, false>...};
  }
  (std::make_integer_sequence<int, kWidth>());
  return (this->*kPasses[known < width_ ? known : kWidth + known - 1])(its, mine, scale);
}

template <class T>
template <int Known, bool HasNext>
auto LuStrip<T>::Pass(LuShare<T>& its, Range mine, T scale) const -> Largest {
  constexpr std::int64_t kRows = 512, kBytesAhead = 2048;
  constexpr int kNewest = HasNext ? Known : Known - 1;  // the column that is farthest away
  const std::int64_t ldx = ldx_;
  const Factor<T> scaling(scale);
  Factor<T> u[kWidth];
  if constexpr (HasNext) Unroll<Known>([&](auto k) { u[k] = Factor<T>(its.u[k][Known]); });
  Wide<R> sizes;
  const auto workOn = [&](T * x, auto load, auto store) __attribute__((always_inline)) {
    Wide<R> l;
    if constexpr (Known > 0) {
      T* const column = x + (Known - 1) * ldx;
      l = Addend<T>(load(column)).Times(scaling);
      store(column, l);
    }
    if constexpr (HasNext) {
      T* const column = x + Known * ldx;
      Wide<R> next = load(column);
      if constexpr (Known > 0) {
        Unroll<Known - 1>(
            [&](auto k) { next = Addend<T>(load(x + k * ldx)).SubtractFrom(next, u[k]); });
        next = Addend<T>(l).SubtractFrom(next, u[Known - 1]);
        store(column, next);
      }
      sizes = Larger<R>(SizesOf<T>(next), sizes);
    }
  };
  Largest largest;
  for (std::int64_t i = FirstBelow(Known, mine), end; i < mine.end; i = end) {
    const std::int64_t begin = i;
    end = i + kRows;
    end -= reinterpret_cast<std::uintptr_t>(At(end, kNewest)) % 64 / sizeof(T);  // whole lines
    end = std::min(end, mine.end);
    sizes = Broadcast(R(-1));
#pragma GCC unroll 4
    for (; i + kEach <= end; i += kEach) {
      __builtin_prefetch(At(i, kNewest) + kBytesAhead / sizeof(T));
      workOn(
          x_ + i, [](const T* x) { return LoadElements(x); },
          [](T* x, Wide<R> y) { StoreElements(x, y); });
    }
    if (const int count = end - i; count > 0) {
      workOn(
          x_ + i, [=](const T* x) { return LoadElements(x, count); },
          [=](T* x, Wide<R> y) { StoreElements(x, count, y); });
    }
    if constexpr (HasNext) {
      const R size = LargestLane<R>(sizes)[0];
      if (size > largest.size) largest = {size, {begin, end}};
    }
  }
  return largest;
}

/// Divides a column by a pivot whose reciprocal may overflow; by 0 there is nothing to divide.
template <class T>
bool LuStrip<T>::DivideByTiny(int j, Range mine, T pivot) const {
  if (!(Abs1(pivot) < std::numeric_limits<R>::min())) return false;
  for (std::int64_t i = FirstBelow(j + 1, mine); i < mine.end && pivot != T(0); ++i) {
    *At(i, j) /= pivot;
  }
  return true;
}

// ---- pivots

/// Tells the others what could be the next row of U, and what stands in its place.
template <class T>
void LuStrip<T>::Offer(int j, int share, Range mine, const Largest& largest) const {
  const auto offer = [&](int place, std::int64_t row, R size) {
    auto& candidate = shares_[place].candidates[j % 2];
    candidate.size = size;
    candidate.row = row;
    for (int c = 0; c < width_; ++c) candidate.values[c] = *At(row, c);
  };
  const std::int64_t diagonal = first_ + j, row = FirstOfSize(At(0, j), largest.rows, largest.size);
  // Beside nothing but NaN the largest may be one of the zeros that fill the last vector.
  if (row < largest.rows.end) {
    offer(share, row, largest.size);
  } else {
    shares_[share].candidates[j % 2].size = -1;
  }
  if (mine.begin <= diagonal && diagonal < mine.end) {
    const bool isNumber = !std::isnan(Abs1(*At(diagonal, j)));
    offer(shareCount_, diagonal, isNumber ? -1 : std::numeric_limits<R>::infinity());
  }
}

/// Puts the row with the pivot of column j onto the diagonal, as one of U.
template <class T>
void LuStrip<T>::Choose(int j, LuShare<T>& its, Range mine) const {
  const auto& onDiagonal = shares_[shareCount_].candidates[j % 2];
  const auto* best = &onDiagonal;
  for (int share = 0; share < shareCount_; ++share) {
    const auto& candidate = shares_[share].candidates[j % 2];
    if (candidate.size > best->size) best = &candidate;
  }
  its.partners[j] = best->row + 1;
  T* const u = its.u[j];
  std::copy_n(best->values, width_, u);
  for (int k = 0; k < j; ++k) {
    for (int c = j + 1; c < width_; ++c) u[c] = Subtract(u[c], u[k], its.u[k][c]);
  }
  const auto put = [&](std::int64_t row, const T* values) {
    if (row < mine.begin || row >= mine.end) return;
    for (int c = 0; c < width_; ++c) *At(row, c) = values[c];
  };
  put(best->row, onDiagonal.values);
  put(first_ + j, u);
}

#define QLAPACK_DEFINE(letter, T) template class LuStrip<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
