// The innermost loop of a panel: one pass over some neighbouring columns applies a reflector and
// prepares the next one.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "frame/units.h"
#include "threads/threads.h"
#include "vectors/products.h"

namespace qlapack {

/// The most columns that one pass works on: so many that its sums and factors stay in registers.
template <class T>
inline constexpr int kPassWidth = kPartsApart<T> == 2 ? 4 : 8;

/// The elements of the whole vectors that hold so many.
template <class T>
inline constexpr int kPassRoom = RoundUp(kPassWidth<T>, kElements<T>);

/// A reflector as one pass applies it: its column, (alpha, x) from the diagonal on, becomes (beta,
/// scale x). With v = (1, scale x), each column behind it becomes a(j) + factors[j] v.
template <class T>
struct PassReflector {
  Real<T> beta;
  T scale;
  T factors[kPassWidth<T>];
};

/// Applies the reflector of column Next - 1 of `Count`, if there is one. Then adds products[j] =
/// a(j)^H x for the column x = a(Next) below its diagonal, as it is by then, if there is one. Rows
/// are whole vectors, and `diagonal` is the row where column Next has its diagonal element.
template <class T, int Count, int Next>
[[gnu::flatten]] void PassOverColumns(const PassReflector<T>& reflector, std::int64_t diagonal,
                                      Range rows, T* a, std::int64_t ld, T* products) {
  using R = Real<T>;
  using Products = DotProducts<T, Count>;
  constexpr bool hasReflector = Next > 0, hasX = Next < Count;

  const Factor<T> scale(reflector.scale);
  const auto factors = [&]<int... J>(std::integer_sequence<int, J...>) {
    return std::array{Factor<T>(reflector.factors[J])...};
  }
  (std::make_integer_sequence<int, Count>());
  // Where a vector of rows takes few multiply-adds, it would wait for the sums of the one before.
  // So neighbours have sums of their own, if there are registers for them.
  constexpr int kWork = kParts<T> * (Count + (hasReflector ? Count - Next + 1 : 0));
  constexpr int kTurns = !hasX || kWork > 10 || kVectorBytes == 32 ? 1 : kWork > 5 ? 2 : 4;
  const auto addRows = [&](T* const row, Products& sums, auto isAtDiagonal, Indices<T> below) {
    // `below` tells how far the rows lie below the diagonal.
    Addend<T> v(Wide<R>{});
    if constexpr (hasReflector) {
      const Wide<R> x = LoadElements(row + (Next - 1) * ld);
      Wide<R> scaled = Addend<T>(x).Times(scale);
      if constexpr (isAtDiagonal) {
        const auto withDiagonal = [&](R element, Wide<R> above) {
          return below >= 0 ? scaled : below == -1 ? AllElements<T>(element) : above;
        };
        StoreElements(row + (Next - 1) * ld, withDiagonal(reflector.beta, x));
        scaled = withDiagonal(1, Wide<R>{});
      } else {
        StoreElements(row + (Next - 1) * ld, scaled);
      }
      v = Addend<T>(scaled);
    }
    if constexpr (hasX) {
      Wide<R> x = LoadElements(row + Next * ld);
      if constexpr (hasReflector) {
        x = v.AddTo(x, factors[Next]);
        StoreElements(row + Next * ld, x);
      }
      if constexpr (isAtDiagonal) x = below > 0 ? x : Wide<R>{};
      const typename Products::Partner partner(x);
      Unroll<Count>([&](auto j) {
        Wide<R> column = j == Next ? x : v.Elements();
        if constexpr (j != Next && j != Next - 1) column = LoadElements(row + j * ld);
        if constexpr (hasReflector && j > Next) {
          column = v.AddTo(column, factors[j]);
          StoreElements(row + j * ld, column);
        }
        sums.template Add<j>(column, partner);
      });
    }
  };
  Products total;
  for (std::int64_t i = rows.begin; i < rows.end;) {
    const std::int64_t end = std::min<std::int64_t>(i + kElementsOfSum<T>, rows.end);
    Products sums[kTurns];
    for (; i <= diagonal && i < end; i += kElements<T>) {
      addRows(a + i, sums[0], std::true_type(), ElementNumbers<T>() + Index<T>(i - diagonal));
    }
    for (; i + kTurns * kElements<T> <= end; i += kTurns * kElements<T>) {
      Unroll<kTurns>([&](auto turn) {
        addRows(a + i + turn * kElements<T>, sums[turn], std::false_type(), Indices<T>{});
      });
    }
    for (; kTurns > 1 && i < end; i += kElements<T>) {
      addRows(a + i, sums[0], std::false_type(), Indices<T>{});
    }
    if constexpr (hasX) Unroll<kTurns>([&](auto turn) { total.Add(sums[turn]); });
  }
  if constexpr (hasX) total.StoreTo(products);
}

/// The passes over `Count` columns, by the number of the column they prepare.
template <class T>
using Pass = void (*)(const PassReflector<T>& reflector, std::int64_t diagonal, Range rows, T* a,
                      std::int64_t ld, T* products);
template <class T, int Count>
constexpr auto kPassesOver = []<int... Next>(std::integer_sequence<int, Next...>) {
  return std::array<Pass<T>, kPassWidth<T> + 1>{&PassOverColumns<T, Count, Next>...};
}
(std::make_integer_sequence<int, Count + 1>());

/// All passes: kPasses<T>[count - 1][next].
template <class T>
constexpr auto kPasses = []<int... Before>(std::integer_sequence<int, Before...>) {
  return std::array{kPassesOver<T, Before + 1>...};
}
(std::make_integer_sequence<int, kPassWidth<T>>());

}  // namespace qlapack
