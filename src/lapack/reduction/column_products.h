// Products with several columns of a Hermitian matrix at once: each element is read once for all
// that it is needed for. Lengths are whole vectors.
#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/threads.h"
#include "vectors/products.h"

namespace qlapack {

/// Numbers that multiply neighbouring columns.
template <class T, int Count>
struct ColumnFactors {
  explicit ColumnFactors(const T* x) : ColumnFactors(x, std::make_integer_sequence<int, Count>()) {}
  const Factor<T>& operator[](int i) const { return each[i]; }

  const Factor<T> each[Count];

 private:
  template <int... I>
  ColumnFactors(const T* x, std::integer_sequence<int, I...>) : each{Factor<T>(x[I])...} {}
};

/// Leaves the elements of a matrix as they are.
template <class T>
struct NoChange {
  auto ForRows(std::int64_t) const {
    return [](const T* at, auto) { return LoadElements(at); };
  }
};

/// Where the columns of a block lie: how far apart, and how far it is to the next vector of each.
struct Strides {
  std::int64_t column;
  std::int64_t vector;
};

/// y := y + A x for some rows and neighbouring columns, whose elements of x are the `factors`. With
/// `products`, each element counts for its column, too: A^H x is added to them, with the elements
/// of x in these rows. `change` may alter the elements before.
template <class T, int Columns, class Change, class... Products>
[[gnu::always_inline]] inline void AddProductOfRows(Range rows, T* a, const Strides& strides,
                                                    const ColumnFactors<T, Columns>& factors,
                                                    const Change& change, const T* x, T* y,
                                                    Products&... products) {
  for (std::int64_t i = rows.begin; i < rows.end; i += kElements<T>, a += strides.vector) {
    const auto changeRows = change.ForRows(i);
    const typename DotProducts<T, Columns>::Partner partner(LoadElements(x + i));
    SumOfMultiples<T> sums[2] = {SumOfMultiples<T>(LoadElements(y + i)), {}};
    Unroll<Columns>([&](auto j) {
      const auto elements = changeRows(a + j * strides.column, j);
      sums[j % 2].Add(elements, factors[j]);
      (products.template Add<j>(elements, partner), ...);
    });
    sums[0].Add(sums[1]);
    StoreElements(y + i, sums[0].Total());
  }
}

/// A := A + x f^T + y g^T for some rows and neighbouring columns, with their factors f and g.
template <class T, int Columns>
[[gnu::always_inline]] inline void AddTwoProducts(std::int64_t rows, T* a, std::int64_t stride,
                                                  const T* x, const ColumnFactors<T, Columns>& f,
                                                  const T* y, const ColumnFactors<T, Columns>& g) {
  for (std::int64_t i = 0; i < rows; i += kElements<T>) {
    const Addend<T> ofX(x + i), ofY(y + i);
    Unroll<Columns>([&](auto j) {
      T* const at = a + i + j * stride;
      StoreElements(at, ofY.AddTo(ofX.AddTo(LoadElements(at), f[j]), g[j]));
    });
  }
}

/// The elements in the opposite order.
template <class T>
Wide<Real<T>> Reversed(Wide<Real<T>> x) {
  return Shuffle<Real<T>>(x, x, [](int lane) {
    return (kElements<T> - 1 - lane / kParts<T>)*kParts<T> + lane % kParts<T>;
  });
}

/// x with zeros from element `count` on.
template <class T>
Wide<Real<T>> FirstElements(Wide<Real<T>> x, std::int64_t count) {
  const Index<T> limit = std::clamp<std::int64_t>(count, 0, kElements<T>);
  return ElementNumbers<T>() < limit ? x : Wide<Real<T>>{};
}

/// 1 in the place of that element, if the vector has it, and zeros.
template <class T>
Wide<Real<T>> UnitVector(std::int64_t element) {
  const Index<T> place = std::clamp<std::int64_t>(element, -1, kElements<T>);
  return ElementNumbers<T>() == place ? AllElements<T>(1) : Wide<Real<T>>{};
}

}  // namespace qlapack
