// Q R of a few neighbouring columns, and its reflectors applied to others: what all factorizations
// with reflectors consist of.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "frame/units.h"
#include "householder/column_pass.h"
#include "householder/reflector.h"

namespace qlapack {

/// H = H(1) H(2) ... = I - V T V^H, made column by column.
template <class T>
class Leaf {
  using R = Real<T>;

 public:
  static constexpr int kWidth = kPassWidth<T>;
  static constexpr int kRoom = kPassRoom<T>;

  /// Only the reflectors that will be applied to other columns need T.
  void Begin(bool needsT) {
    needsT_ = needsT;
    if (!needsT) return;
    std::fill_n(t_[0], kWidth * kRoom, T(0));
    std::fill_n(minusAdjointOfT_, kWidth * kRoom, T(0));
  }

  /// Makes the reflector for column i, of which `row` holds the diagonal element, and adds it to T.
  /// `products` are those of x, the elements below, with all `count` columns, and `row` the
  /// elements beside the diagonal one. Only where x = 0 and the latter is real, nothing is
  /// reflected; squares of x may vanish before.
  T MakeReflector(int i, int count, bool isReflected, const T* products, const T* row,
                  PassReflector<T>& reflector) {
    reflector.beta = std::real(row[i]);
    reflector.scale = 1;
    T tau = 0;
    if (isReflected) {
      const ReflectorScalars<T> scalars = ReflectorFromSquares(row[i], std::real(products[i]));
      reflector.beta = scalars.beta;
      reflector.scale = scalars.scale;
      tau = scalars.tau;
    }
    T couplings[kWidth];  // a(j)^H v with v = (1, scale x)
    for (int j = 0; j < count; ++j) {
      couplings[j] = Conj(row[j]) + reflector.scale * products[j];
      reflector.factors[j] = -Conj(tau * couplings[j]);
    }
    if (needsT_) CoupleInT(i, tau, couplings);
    return tau;
  }

  /// Where the vector of V is that begins with V(i,j): those of the same rows lie side by side.
  static constexpr std::int64_t PlaceInV(std::int64_t i, int j) {
    return i * kWidth + j * kElements<T>;
  }

  /// W := V^H C for some rows of V and of `Others` columns.
  template <int Others>
  [[gnu::flatten]] static void Multiply(std::int64_t rows, const T* v, const T* c, std::int64_t ldc,
                                        T* w) {
    if (rows > 2 * kElementsOfSum<T>) return MultiplyInParts<Others>(rows, v, c, ldc, w);
    DotProducts<T, kWidth> sums[Others];
    AddProducts<Others>({0, rows}, v, c, ldc, sums);
    Unroll<Others>([&](auto j) __attribute__((always_inline)) { sums[j].StoreTo(w + j * kRoom); });
  }

  /// C := C - V T^H W for the same.
  template <int Others>
  [[gnu::flatten]] void Subtract(std::int64_t rows, const T* v, const T* w, T* c,
                                 std::int64_t ldc) const {
    alignas(64) T z[Others * kRoom] = {};
    AddProduct<Others>(kRoom, minusAdjointOfT_, w, z, kRoom);
    AddProduct<Others>(rows, v, z, c, ldc);
  }

 private:
  /// Multiply with short sums. On few rows, the totals would take too long.
  template <int Others>
  [[gnu::flatten, gnu::noinline]] static void MultiplyInParts(std::int64_t rows, const T* v,
                                                              const T* c, std::int64_t ldc, T* w) {
    DotProducts<T, kWidth> totals[Others];
    for (std::int64_t i = 0; i < rows; i += kElementsOfSum<T>) {
      DotProducts<T, kWidth> sums[Others];
      AddProducts<Others>({i, std::min(i + kElementsOfSum<T>, rows)}, v, c, ldc, sums);
      Unroll<Others>([&](auto j) __attribute__((always_inline)) { totals[j].Add(sums[j]); });
    }
    Unroll<Others>([&](auto j)
                       __attribute__((always_inline)) { totals[j].StoreTo(w + j * kRoom); });
  }

  /// Adds V^H c for some rows of each column c.
  template <int Others>
  [[gnu::always_inline]] static void AddProducts(Range rows, const T* v, const T* c,
                                                 std::int64_t ldc,
                                                 DotProducts<T, kWidth> (&sums)[Others]) {
    for (std::int64_t i = rows.begin; i < rows.end; i += kElements<T>) {
      const auto partners = [&]<int... J>(std::integer_sequence<int, J...>) {
        return std::array{
            typename DotProducts<T, kWidth>::Partner(LoadElements(c + i + J * ldc))...};
      }
      (std::make_integer_sequence<int, Others>());
      Unroll<kWidth>([&](auto k) __attribute__((always_inline)) {
        const Wide<R> x = LoadElements(v + PlaceInV(i, k));
        Unroll<Others>([&](auto j) __attribute__((always_inline)) {
          sums[j].template Add<k>(x, partners[j]);
        });
      });
    }
  }

  /// C := C + V Z.
  template <int Others>
  [[gnu::always_inline]] static void AddProduct(std::int64_t rows, const T* v, const T* z, T* c,
                                                std::int64_t ldc) {
    const auto factors = [&]<int... I>(std::integer_sequence<int, I...>) {
      return std::array{Factor<T>(z[I % kWidth + I / kWidth * kRoom])...};
    }
    (std::make_integer_sequence<int, kWidth * Others>());
    for (std::int64_t i = 0; i < rows; i += kElements<T>) {
      Wide<R> sums[Others];
      Unroll<Others>([&](auto j) __attribute__((always_inline)) {
        sums[j] = LoadElements(c + i + j * ldc);
      });
      Unroll<kWidth>([&](auto k) __attribute__((always_inline)) {
        const Addend<T> x(v + PlaceInV(i, k));
        Unroll<Others>([&](auto j) __attribute__((always_inline)) {
          sums[j] = x.AddTo(sums[j], factors[j * kWidth + k]);
        });
      });
      Unroll<Others>([&](auto j) __attribute__((always_inline)) {
        StoreElements(c + i + j * ldc, sums[j]);
      });
    }
  }

  /// T(0:i, i) = -tau T(0:i, 0:i) V^H v.
  void CoupleInT(int i, T tau, const T* couplings) {
    for (int part = 0; part < kRoom; part += kElements<T>) {
      Wide<R> sum = {};
      for (int l = 0; l < i; ++l) {
        sum = Addend<T>(t_[l] + part).AddTo(sum, Factor<T>(couplings[l]));
      }
      const Indices<T> place = ElementNumbers<T>() + Index<T>(part - i);
      StoreElements(t_[i] + part,
                    place == 0 ? AllElements<T>(tau) : Addend<T>(sum).Times(Factor<T>(-tau)));
    }
    const int lane = i % kElements<T>;
    for (int j = 0; j <= i; ++j) minusAdjointOfT_[PlaceInV(i - lane, j) + lane] = -Conj(t_[i][j]);
  }

  bool needsT_ = false;
  alignas(64) T t_[kWidth][kRoom];                 ///< by columns
  alignas(64) T minusAdjointOfT_[kWidth * kRoom];  ///< like V
};

}  // namespace qlapack
