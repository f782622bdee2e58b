// Elements of a matrix in the processor's vectors. Complex numbers stay as they lie in memory, in
// pairs.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "vectors/simd.h"

namespace qlapack {

/// How many real numbers an element is made of.
template <class T>
inline constexpr int kParts = kIsComplex<T> ? 2 : 1;

/// How many elements a vector holds.
template <class T>
inline constexpr int kElements = kLanes<Real<T>> / kParts<T>;

/// An integer, or a mask, for each number of a vector.
template <class T>
using Index = std::conditional_t<sizeof(Real<T>) == 4, std::int32_t, std::int64_t>;
template <class T>
using Indices = Vector<Index<T>, sizeof(Wide<Real<T>>)>;

/// 0, 1, ... in all parts of a vector's elements.
template <class T>
Indices<T> ElementNumbers() {
  return []<int... I>(std::integer_sequence<int, I...>) { return Indices<T>{I / kParts<T>...}; }
  (std::make_integer_sequence<int, kLanes<Real<T>>>());
}

template <class T>
Wide<Real<T>> LoadElements(const T* from) {
  return Load(reinterpret_cast<const Real<T>*>(from));
}
template <class T>
void StoreElements(T* to, Wide<Real<T>> x) {
  Store(reinterpret_cast<Real<T>*>(to), x);
}

/// The same for the first `count` elements only, of which there are at most a vector.
template <class T>
Wide<Real<T>> LoadElements(const T* from, int count) {
  return LoadLanes(reinterpret_cast<const Real<T>*>(from), count * kParts<T>);
}
template <class T>
void StoreElements(T* to, int count, Wide<Real<T>> x) {
  StoreLanes(reinterpret_cast<Real<T>*>(to), count * kParts<T>, x);
}

/// x in the place of every element.
template <class T>
Wide<Real<T>> AllElements(T x) {
  if constexpr (!kIsComplex<T>) {
    return Broadcast(x);
  } else {
    return [&]<int... I>(std::integer_sequence<int, I...>) {
      return Wide<Real<T>>{(I % 2 == 0 ? x.real() : x.imag())...};
    }
    (std::make_integer_sequence<int, kLanes<Real<T>>>());
  }
}

/// y := x for few elements, for which a call of a library function would take longer.
template <class T>
void CopyElements(std::int64_t count, const T* x, T* y) {
  for (; count >= kElements<T>; count -= kElements<T>, x += kElements<T>, y += kElements<T>) {
    StoreElements(y, LoadElements(x));
  }
  if (const int left = static_cast<int>(count); left > 0) {  // else the next line would be fetched
    StoreElements(y, left, LoadElements(x, left));
  }
}

/// B := A for blocks with few rows.
template <class T>
void CopyBlock(std::int64_t rows, std::int64_t columns, const T* a, std::int64_t lda, T* b,
               std::int64_t ldb) {
  for (std::int64_t j = 0; j < columns; ++j) CopyElements(rows, a + j * lda, b + j * ldb);
}

/// a b + c for single complex numbers, each term rounded for itself.
template <class R>
std::complex<R> Fma(std::complex<R> a, std::complex<R> b, std::complex<R> c) {
  return {Fma(-a.imag(), b.imag(), Fma(a.real(), b.real(), c.real())),
          Fma(a.imag(), b.real(), Fma(a.real(), b.imag(), c.imag()))};
}

/// 1 / x for numbers whose reciprocal is no infinity.
inline float Reciprocal(float x) { return 1 / x; }
inline double Reciprocal(double x) { return 1 / x; }
/// The same where |x|^2 would overflow or be lost; 0 where x is infinite.
template <class R>
[[gnu::cold, gnu::noinline]] std::complex<R> ReciprocalOfExtreme(R real, R imag) {
  const R largest = std::max(std::abs(real), std::abs(imag));
  if (std::isinf(largest)) return 0;
  const R scale = 1 / largest;
  real *= scale, imag *= scale;  // one of them is 1
  const R rest = scale / (real * real + imag * imag);
  return {real * rest, -imag * rest};
}
template <class R>
[[gnu::always_inline]] inline std::complex<R> Reciprocal(std::complex<R> x) {
  constexpr R kLarge =
      sizeof(R) == 4 ? 0x1p50 : 0x1p480;  // its square has all digits, as 1 / kLarge
  const R size = Abs1(x);
  if (!(size > 1 / kLarge && size < kLarge)) return ReciprocalOfExtreme(x.real(), x.imag());
  const R scale = 1 / (x.real() * x.real() + x.imag() * x.imag());
  return {x.real() * scale, -x.imag() * scale};
}

/// The pairs (Im x, Re x).
template <class R>
Wide<R> Swapped(Wide<R> x) {
  return Shuffle<R>(x, x, [](int lane) { return lane ^ 1; });
}

/// i x for a vector of complex elements.
template <class R>
Wide<R> TimesI(Wide<R> x) {
  return Shuffle<R>(-x, x,
                    [](int lane) { return lane % 2 == 0 ? lane + 1 : kLanes<R> + lane - 1; });
}

/// The conjugates of a vector's elements.
template <class T>
Wide<Real<T>> Conjugated(Wide<Real<T>> x) {
  if constexpr (!kIsComplex<T>) return x;
  return Shuffle<Real<T>>(x, -x, [](int lane) { return lane % 2 * kLanes<Real<T>> + lane; });
}

}  // namespace qlapack
