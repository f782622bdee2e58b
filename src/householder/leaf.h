// Q R of a few neighbouring columns, and its reflectors applied to others: what all factorizations
// with reflectors consist of.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "frame/units.h"
#include "householder/column_pass.h"
#include "householder/leaf_pass.h"
#include "householder/reflector.h"

namespace qlapack {

/// A sum of squares that is smaller may have lost some of its terms.
template <class R>
bool IsTiny(R sumOfSquares) {
  using Limits = std::numeric_limits<R>;
  return sumOfSquares < Limits::min() / Limits::epsilon() / Limits::epsilon();
}

/// H = H(1) H(2) ... = I - V T V^H, made column by column or at once.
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

  /// Makes the reflectors of all columns, and what becomes of the square. Each takes its part from
  /// the products of the columns behind it. Returns false where too little would be left of a
  /// column for its products to be exact: then the sums are useless, and the columns have to be
  /// factored one after the other.
  ///
  /// What rounding does to the products stays in them, however small the columns become. That is
  /// about a unit of rounding of sizes[j], the square of a column's size at the beginning, and of
  /// all that reflectors have added since: one with a large element above can make a column much
  /// larger, before the next one takes that away again. H is as far from orthogonal as this is
  /// large beside the column that it is made for.
  bool MakeReflectors(int count, LeafSums<T>& sums, LeafReflectors<T>& reflectors, T* tau) {
    constexpr R kMostLost = 12;  // as much as columns of positive random numbers lose
    auto& [products, square] = sums;
    R sizes[kWidth];
    for (int j = 0; j < count; ++j) {
      sizes[j] = std::real(products[j][j]);
      for (int k = 0; k < j; ++k) products[k][j] = Conj(products[j][k]);
    }
    for (int i = 0; i < count; ++i) {
      // The products a(j)^H x with the elements of column i below its diagonal.
      Row ofX;
      std::copy_n(products[i], kRoom, ofX);
      for (int r = i + 1; r < count; ++r) AddMultiple<true>(square[r][i], square[r], ofX);
      const R size = std::real(ofX[i]);
      if (IsTiny(size) || !(size + std::norm(square[i][i]) >= sizes[i] / kMostLost)) return false;

      PassReflector<T> reflector;
      tau[i] = MakeReflector(i, count, true, ofX, square[i], reflector);
      const T scale = reflector.scale;
      Row factors = {};
      std::copy(reflector.factors + i + 1, reflector.factors + count, factors + i + 1);
      reflectors.scales[i] = scale;
      std::copy_n(factors, kWidth, reflectors.factors[i]);

      AddMultiple(1, factors, square[i]);
      square[i][i] = reflector.beta;
      for (int r = i + 1; r < count; ++r) {
        const T v = square[r][i] * scale;
        AddMultiple(v, factors, square[r]);
        square[r][i] = v;
      }

      Row ofV = {};  // a(j)^H v without the square
      AddMultiple(scale, products[i], ofV);
      ofV[i] *= Conj(scale);
      for (int l = i + 1; l < count; ++l) {
        sizes[l] += std::norm(factors[l] * scale) * sizes[i];
        products[l][i] *= Conj(scale);
        AddMultiple(factors[l], ofV, products[l]);
        AddMultiple<true>(products[l][i], factors, products[l]);
      }
    }
    return true;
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
  using Row = T alignas(64)[kRoom];

  /// y := y + factor x, or that of the conjugate.
  template <bool IsConjugate = false>
  [[gnu::always_inline]] static void AddMultiple(T factor, const T* x, T* y) {
    for (int i = 0; i < kRoom; i += kElements<T>) {
      const Wide<R> elements = LoadElements(x + i);
      const Addend<T> addend(IsConjugate ? Conjugated<T>(elements) : elements);
      StoreElements(y + i, addend.AddTo(LoadElements(y + i), Factor<T>(factor)));
    }
  }

  /// The same with short sums. On few rows, the totals would take too long.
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
