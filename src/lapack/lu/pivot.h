// The search for pivots in vectors of rows.
#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "threads/threads.h"
#include "vectors/products.h"

namespace qlapack {

/// |Re x| + |Im x|, by which pivots are compared, in all lanes of each element.
template <class T>
Wide<Real<T>> SizesOf(Wide<Real<T>> x) {
  x = AbsoluteValues<Real<T>>(x);
  if constexpr (kIsComplex<T>) x += Swapped<Real<T>>(x);
  return x;
}

// What is no number counts as the largest where it stands on the diagonal, and as none elsewhere:
// so the reference routines choose.

/// The first of some rows of a column x in which an element has this size, else their end.
template <class T>
std::int64_t FirstOfSize(const T* x, Range rows, Real<T> size) {
  using R = Real<T>;
  auto [i, end] = rows;
  for (; i + kElements<T> <= end; i += kElements<T>) {
    const unsigned lanes = EqualLanes<R>(SizesOf<T>(LoadElements(x + i)), Broadcast<R>(size));
    if (lanes != 0) return i + __builtin_ctz(lanes) / kParts<T>;
  }
  while (i < end && Abs1(x[i]) != size) ++i;
  return i;
}

/// How many lanes LanesEqualTo can tell apart. With vectors of 64 bytes a comparison gives bits,
/// with others it gives vectors of integers, in which they are collected.
template <class T>
inline constexpr int kLaneBits = 8 *
                                 (kVectorBytes == 64 ? sizeof(std::uint64_t) : sizeof(Index<T>));

/// A bit for each lane of some vectors, set where it is equal to that of y.
template <class T, int Vectors>
std::uint64_t LanesEqualTo(Wide<Real<T>> y, const Wide<Real<T>> (&x)[Vectors]) {
  using R = Real<T>;
  static_assert(Vectors * kLanes<R> <= kLaneBits<T>);
  std::uint64_t bits = 0;
  if constexpr (kVectorBytes == 64) {
    Unroll<Vectors>(
        [&](auto v) { bits |= std::uint64_t{EqualLanes<R>(x[v], y)} << v * kLanes<R>; });
  } else {
    Indices<T> found = {};
    Unroll<Vectors>([&](auto v) {
      constexpr auto kBits = []<int... I>(std::integer_sequence<int, I...>) {
        return Indices<T>{
            static_cast<Index<T>>(std::uint64_t{1} << (decltype(v)::value * kLanes<R> + I))...};
      }
      (std::make_integer_sequence<int, kLanes<R>>());
      found |= (x[v] == y) & kBits;
    });
    using Word = std::make_unsigned_t<Index<T>>;
    Unroll<kLanes<R>>([&](auto lane) { bits |= static_cast<Word>(found[lane()]); });
  }
  return bits;
}

/// 1 / pivot, when its size is known before itself.
template <class T>
T ReciprocalOfPivot(T pivot, Real<T> size) {
  if constexpr (kIsComplex<T>) {
    return Reciprocal(pivot);
  } else {
    return std::copysign(1 / size, pivot);
  }
}

}  // namespace qlapack
