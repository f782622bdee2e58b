// What a copy makes of each element: x, conj(x), alpha x or alpha conj(x).
#pragma once

#include "frame/element.h"

namespace qlapack {

/// A rule that doesn't multiply: tiles are moved by it as well.
template <class T, bool IsConjugated>
struct Move {
  T operator()(T x) const { return IsConjugated ? Conj(x) : x; }
};

/// Complex products are those of the C standard: four roundings, and an infinite factor gives an
/// infinite product.
template <class T, bool IsConjugated>
struct Scale {
  T alpha;
  T operator()(T x) const { return alpha * (IsConjugated ? Conj(x) : x); }
};

/// Calls work(rule) with the rule for an alpha that isn't 0.
template <class T, class Work>
void WithElementRule(bool isConjugated, T alpha, Work work) {
  const bool scales = !(alpha == T(1));
  if constexpr (kIsComplex<T>) {
    if (isConjugated) return scales ? work(Scale<T, true>{alpha}) : work(Move<T, true>{});
  }
  return scales ? work(Scale<T, false>{alpha}) : work(Move<T, false>{});
}

}  // namespace qlapack
