// The innermost loop of a panel: one pass over some neighbouring columns applies a reflector and
// prepares the next one.
#pragma once

#include <cstdint>

#include "vectors/simd.h"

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

/// Numbers of a column as they lie in memory, complex ones in pairs.
template <class T>
class PassRows {
  using R = Real<T>;

 public:
  static constexpr int kCount = kLanes<R> * sizeof(R) / sizeof(T);

  static PassRows From(const T* x) { return PassRows(Load(reinterpret_cast<const R*>(x))); }
  void To(T* x) const { Store(reinterpret_cast<R*>(x), values_); }

  PassRows Times(T factor) const {
    PassRows result(values_ * Broadcast(std::real(factor)));
    if constexpr (kIsComplex<T>) result.AddTurned(factor.imag(), *this);
    return result;
  }
  void Subtract(T factor, const PassRows& x) {
    values_ = Fma(Broadcast(-std::real(factor)), x.values_, values_);
    if constexpr (kIsComplex<T>) AddTurned(-factor.imag(), x);
  }

  /// Adds up a^H x, which stays in vectors until the end.
  class Sum {
   public:
    void Add(const PassRows& a, const PassRows& x) {
      straight_ = Fma(a.values_, x.values_, straight_);
      if constexpr (kIsComplex<T>) crossed_ = Fma(a.values_, x.Swapped(), crossed_);
    }
    T Total() const {
      R real = 0, imaginary = 0;
      for (int i = 0; i < kLanes<R>; ++i) real += straight_[i];
      if constexpr (kIsComplex<T>) {
        for (int i = 0; i < kLanes<R>; i += 2) imaginary += crossed_[i] - crossed_[i + 1];
        return {real, imaginary};
      } else {
        return real;
      }
    }

   private:
    Wide<R> straight_ = {};
    Wide<R> crossed_ = {};
  };

 private:
  explicit PassRows(Wide<R> values) : values_(values) {}

  Wide<R> Swapped() const {
    return Shuffle<R>(values_, values_, [](int i) { return i ^ 1; });
  }
  /// Adds i factor x: the pairs (-factor Im x, factor Re x).
  void AddTurned(R factor, const PassRows& x) {
    Wide<R> factors = Broadcast(factor);
    for (int i = 0; i < kLanes<R>; i += 2) factors[i] = -factor;
    values_ = Fma(x.Swapped(), factors, values_);
  }

  Wide<R> values_;
};

/// Applies `reflector`, if there is one, in some rows of `count` columns. Then products[j] =
/// a(j)^H x for the column x = a(next), as it is by then.
template <class T>
void PassOverColumns(const PassReflector<T>* reflector, int next, int count, std::int64_t rows,
                     T* a, std::int64_t ld, T* products) {
  using Rows = PassRows<T>;
  const int last = reflector != nullptr ? reflector->column : kPassWidth;
  typename Rows::Sum sums[kPassWidth];
  std::int64_t i = 0;
  for (; i + Rows::kCount <= rows; i += Rows::kCount) {
    T* const row = a + i;
    Rows x = Rows::From(row + next * ld);
    Rows v = x;
    if (reflector != nullptr) {
      v = Rows::From(row + last * ld).Times(reflector->scale);
      v.To(row + last * ld);
      x.Subtract(reflector->factors[next], v);
      x.To(row + next * ld);
    }
    Unroll<kPassWidth>([&](auto j) {
      if (j >= count) return;
      Rows column = x;
      if (j != next) column = Rows::From(row + j * ld);
      if (j > last && j != next) {
        column.Subtract(reflector->factors[j], v);
        column.To(row + j * ld);
      }
      sums[j].Add(column, x);
    });
  }
  for (int j = 0; j < count; ++j) products[j] = sums[j].Total();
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
