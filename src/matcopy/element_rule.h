// What a copy makes of each element: x, conj(x), alpha x or alpha conj(x). A rule that doesn't
// multiply takes whole blocks as well.
#pragma once

#include <type_traits>

#include "frame/element.h"
#include "matcopy/block.h"

namespace qlapack {

template <class T>
struct Keep {
  T operator()(T x) const { return x; }
  Block<T> operator()(const Block<T>& x) const { return x; }
};

template <class T>
struct Conjugate {
  T operator()(T x) const { return Conj(x); }
  Block<T> operator()(const Block<T>& x) const { return x.Conjugated(); }
};

/// Complex products are those of the C standard: four roundings, and an infinite factor gives an
/// infinite product.
template <class T>
struct Scale {
  T alpha;
  T operator()(T x) const { return alpha * x; }
};

template <class T>
struct ScaleConjugate {
  T alpha;
  T operator()(T x) const { return alpha * Conj(x); }
};

template <class T, class Rule>
inline constexpr bool kTakesBlocks = std::is_invocable_v<Rule, const Block<T>&>;

/// Calls work(rule) with the rule for an alpha that isn't 0.
template <class T, class Work>
void WithElementRule(bool isConjugated, T alpha, Work work) {
  const bool scales = !(alpha == T(1));
  if constexpr (kIsComplex<T>) {
    if (isConjugated) return scales ? work(ScaleConjugate<T>{alpha}) : work(Conjugate<T>{});
  }
  return scales ? work(Scale<T>{alpha}) : work(Keep<T>{});
}

}  // namespace qlapack
