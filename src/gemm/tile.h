// One tile of C: the running sums of Rows x Columns elements, and their way into C.
#pragma once

#include <cstdint>

#include "frame/simd.h"

namespace qlapack {

/// `Conjugation` as GemmKernelDispatch takes it.
template <class T, int Rows, int Columns, int Conjugation>
struct Tile {
  static void Add(std::int64_t k, const T* a, const T* b, T* c, std::int64_t ldc, T alpha) {
    T sums[Columns][Rows];
    for (int j = 0; j < Columns; ++j) {
      for (int i = 0; i < Rows; ++i) sums[j][i] = First(a[i], b[j]);
    }
    for (std::int64_t p = 1; p < k; ++p) {
      a += Rows;
      b += Columns;
      for (int j = 0; j < Columns; ++j) {
        for (int i = 0; i < Rows; ++i) sums[j][i] = Next<kTurnsInLoop>(a[i], b[j], sums[j][i]);
      }
    }
    for (int j = 0; j < Columns; ++j) {
      for (int i = 0; i < Rows; ++i) {
        c[i + j * ldc] = Next<kTurnsInUpdate>(sums[j][i], alpha, c[i + j * ldc]);
      }
    }
  }

 private:
  // conj(A) conj(B) is the conjugate of A B, taken when C is updated.
  static constexpr bool kTurnsInLoop = Conjugation == 1 || Conjugation == 2;
  static constexpr bool kTurnsInUpdate = Conjugation >= 2;

  static T First(T a, T b) {
    if constexpr (kIsComplex<T>) {
      return Next<kTurnsInLoop>(a, b, T());
    } else {
      return static_cast<T>(a * b);
    }
  }

  /// sum + x y, or sum + conj(x) y: x's real part first, then its imaginary part.
  template <bool ConjugateX>
  static T Next(T x, T y, T sum) {
    if constexpr (kIsComplex<T>) {
      const auto imag = ConjugateX ? -x.imag() : x.imag();
      return T(Fma(-imag, y.imag(), Fma(x.real(), y.real(), sum.real())),
               Fma(imag, y.real(), Fma(x.real(), y.imag(), sum.imag())));
    } else {
      return Fma(x, y, sum);
    }
  }
};

}  // namespace qlapack
