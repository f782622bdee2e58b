// The two passes over some neighbouring columns that factor them all at once, where there are many
// rows: the first one multiplies the columns with each other, the second one applies all reflectors
// that follow from that.
#pragma once

#include "householder/column_pass.h"

namespace qlapack {

/// What the reflectors of some columns follow from.
template <class T>
struct LeafSums {
  alignas(64) T products[kPassWidth<T>][kPassRoom<T>];  ///< a(k)^H a(j) in row j, below the square
  alignas(64) T square[kPassWidth<T>][kPassRoom<T>];    ///< the first rows, one by one
};

/// How a row of the columns becomes one of V, from the first column on:
///
///     v(l) = scales[l] (a(l) + factors[0][l] v(0) + ... + factors[l-1][l] v(l-1))
template <class T>
struct LeafReflectors {
  T scales[kPassWidth<T>];
  T factors[kPassWidth<T>][kPassWidth<T>];
};

/// Calls work(i, isCounted) for all vectors of rows. Those at the begin may hold rows that don't
/// count: up to `last`.
template <class T, class Work>
[[gnu::always_inline]] inline void ForRowsBelow(std::int64_t last, Range rows, Work work) {
  std::int64_t i = rows.begin;
  for (; i <= last && i < rows.end; i += kElements<T>) {
    const Indices<T> below = ElementNumbers<T>() + Index<T>(i - last);
    work(i, [below](Wide<Real<T>> x, Wide<Real<T>> other) { return below > 0 ? x : other; });
  }
  for (; i < rows.end; i += kElements<T>) {
    work(i, [](Wide<Real<T>> x, Wide<Real<T>>) { return x; });
  }
}

/// products[j][k] = a(k)^H a(j) for k <= j, from the rows behind `last` on.
template <class T, int Count>
[[gnu::flatten]] void MultiplyLeaf(std::int64_t last, std::int64_t rows, const T* a,
                                   std::int64_t ld, T (*products)[kPassRoom<T>]) {
  constexpr int kTogether = 3;  // their sums fit the registers
  Unroll<(Count + kTogether - 1) / kTogether>([&](auto tile) {
    constexpr int first = tile * kTogether, end = std::min(Count, first + kTogether);
    DotProducts<T, end> totals[end - first];
    for (std::int64_t begin = 0; begin < rows; begin += kElementsOfSum<T>) {
      DotProducts<T, end> sums[end - first];
      const Range some = {begin, std::min(begin + kElementsOfSum<T>, rows)};
      ForRowsBelow<T>(last, some, [&](std::int64_t i, auto counted) {
        using Partner = typename DotProducts<T, end>::Partner;
        const auto partners = [&]<int... J>(std::integer_sequence<int, J...>) {
          return std::array{
              Partner(counted(LoadElements(a + i + (first + J) * ld), Wide<Real<T>>{}))...};
        }
        (std::make_integer_sequence<int, end - first>());
        Unroll<end>([&](auto k) {
          const Wide<Real<T>> x = LoadElements(a + i + k * ld);
          Unroll<end - first>([&](auto j) { sums[j].template Add<k>(x, partners[j]); });
        });
      });
      Unroll<end - first>([&](auto j) { totals[j].Add(sums[j]); });
    }
    Unroll<end - first>([&](auto j) { totals[j].StoreTo(products[first + j]); });
  });
}

/// Turns the rows behind `last` into those of V.
template <class T, int Count>
[[gnu::flatten]] void ReflectLeaf(const LeafReflectors<T>& reflectors, std::int64_t last,
                                  std::int64_t rows, T* a, std::int64_t ld) {
  ForRowsBelow<T>(last, {0, rows}, [&](std::int64_t i, auto counted) {
    Addend<T> v[Count];
    Unroll<Count>([&](auto l) {
      const Wide<Real<T>> old = LoadElements(a + i + l * ld);
      Wide<Real<T>> x = old;
      Unroll<l>([&](auto k) { x = v[k].AddTo(x, Factor<T>(reflectors.factors[k][l])); });
      x = Addend<T>(x).Times(Factor<T>(reflectors.scales[l]));
      v[l] = Addend<T>(x);
      StoreElements(a + i + l * ld, counted(x, old));
    });
  });
}

/// Both for any number of columns: kMultiplyLeaf<T>[count - 1].
template <class T>
constexpr auto kMultiplyLeaf = []<int... Before>(std::integer_sequence<int, Before...>) {
  return std::array{&MultiplyLeaf<T, Before + 1>...};
}
(std::make_integer_sequence<int, kPassWidth<T>>());
template <class T>
constexpr auto kReflectLeaf = []<int... Before>(std::integer_sequence<int, Before...>) {
  return std::array{&ReflectLeaf<T, Before + 1>...};
}
(std::make_integer_sequence<int, kPassWidth<T>>());

}  // namespace qlapack
