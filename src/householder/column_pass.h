// The innermost loop of a panel: one pass over some neighbouring columns applies a reflector and
// prepares the next one.
#pragma once

#include <algorithm>
#include <cstdint>

#include "vectors/elements.h"

namespace qlapack {

/// The most columns that one pass works on.
inline constexpr int kPassWidth = 8;

/// A reflector as one pass applies it: its column becomes v = scale x, and each column behind it
/// a(j) -= factors[j] v.
template <class T>
struct PassReflector {
  int column;
  T scale;
  T factors[kPassWidth];
};

/// Applies `reflector`, if there is one, in some rows of `count` columns. Then products[j] =
/// a(j)^H x for the column x = a(next), as it is by then.
template <class T>
void PassOverColumns(const PassReflector<T>* reflector, int next, int count, std::int64_t rows,
                     T* a, std::int64_t ld, T* products) {
  using Products = DotProducts<T, kPassWidth>;
  const int last = reflector != nullptr ? reflector->column : kPassWidth;
  Products sums;
  std::int64_t i = 0;
  for (; i + kElements<T> <= rows; i += kElements<T>) {
    T* const row = a + i;
    Wide<Real<T>> x = LoadElements(row + next * ld);
    Addend<T> v(x);
    if (reflector != nullptr) {
      v = Addend<T>(Addend<T>(row + last * ld).Times(Factor<T>(reflector->scale)));
      StoreElements(row + last * ld, v.Elements());
      x = v.AddTo(x, Factor<T>(-reflector->factors[next]));
      StoreElements(row + next * ld, x);
    }
    const typename Products::Partner partner(x);
    Unroll<kPassWidth>([&](auto j) {
      if (j >= count) return;
      Wide<Real<T>> column = x;
      if (j != next) column = LoadElements(row + j * ld);
      if (j > last && j != next) {
        column = v.AddTo(column, Factor<T>(-reflector->factors[j]));
        StoreElements(row + j * ld, column);
      }
      sums.template Add<j>(column, partner);
    });
  }
  T totals[kPassWidth] = {};
  sums.AddTo(totals);
  std::copy_n(totals, count, products);
  for (; i < rows; ++i) {
    T* const row = a + i;
    if (reflector != nullptr) {
      row[last * ld] *= reflector->scale;
      for (int j = last + 1; j < count; ++j) row[j * ld] -= reflector->factors[j] * row[last * ld];
    }
    for (int j = 0; j < count; ++j) products[j] += Conj(row[j * ld]) * row[next * ld];
  }
}

}  // namespace qlapack
