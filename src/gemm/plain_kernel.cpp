// The kernel's contract in plain loops.
#include <algorithm>

#include "gemm/kernel.h"

namespace qlapack {
namespace {

template <class T>
T FusedMultiplyAdd(T a, T b, T c) {
  // The product of two Half values has at most 22 significant bits and is therefore exact in
  // double, so nothing is rounded before the addition.
  if constexpr (sizeof(T) == 2) {
    return static_cast<T>(static_cast<double>(a) * static_cast<double>(b) + static_cast<double>(c));
  } else if constexpr (sizeof(T) == 4) {
    return __builtin_fmaf(a, b, c);
  } else {
    return __builtin_fma(a, b, c);
  }
}

/// c + a b by four fused steps; `flip` turns the sign of a's imaginary part.
template <class R>
std::complex<R> AddProduct(std::complex<R> c, std::complex<R> a, std::complex<R> b, bool flip) {
  // Both products with a's real part come first, then those with its imaginary part; another order
  // could change the last bits. For c = 0, a = 1+2i, b = 3+4i the parts go from 3, 4 to -5, 10, or
  // with `flip` to 11, -2.
  const R imaginary = flip ? -a.imag() : a.imag();
  const R re = FusedMultiplyAdd(a.real(), b.real(), c.real());
  const R im = FusedMultiplyAdd(a.real(), b.imag(), c.imag());
  return {FusedMultiplyAdd(-imaginary, b.imag(), re), FusedMultiplyAdd(imaginary, b.real(), im)};
}

}  // namespace

template <class T>
void GemmKernelDispatch(int conjugation, std::int64_t k, const T* packedA, const T* packedB, T* c,
                        std::int64_t ldc, std::int64_t m, std::int64_t n, T alpha) {
  constexpr std::int64_t kMr = GemmTraits<T>::kMr;
  constexpr std::int64_t kNr = GemmTraits<T>::kNr;
  for (std::int64_t j = 0; j < n; ++j) {
    // The last panel may be narrower, and its steps lie closer together. If kMr were 8 and m 10,
    // row 9 would be in the panel at 8 of width 2, with step p at packedA + 8k + 2p + 1.
    const std::int64_t panelJ = j / kNr * kNr;
    const std::int64_t widthJ = std::min(kNr, n - panelJ);
    for (std::int64_t i = 0; i < m; ++i) {
      const std::int64_t panelI = i / kMr * kMr;
      const std::int64_t widthI = std::min(kMr, m - panelI);
      const T* a = packedA + panelI * k + i - panelI;
      const T* b = packedB + panelJ * k + j - panelJ;
      T& target = c[i + j * ldc];
      T sum{};
      for (std::int64_t p = 0; p < k; ++p) {
        if constexpr (kIsComplex<T>) {
          // Only a can be flipped, so conjugating B takes two stages: code 2 sums conj(a) b and
          // conjugates the sum below, giving a conj(b); code 3 sums a b and conjugates that.
          sum = AddProduct(sum, a[p * widthI], b[p * widthJ], conjugation == 1 || conjugation == 2);
        } else {
          // Starting from the bare product keeps a first result of -0, which adding to +0 would
          // turn into +0.
          sum = p == 0 ? static_cast<T>(a[0] * b[0])
                       : FusedMultiplyAdd<T>(a[p * widthI], b[p * widthJ], sum);
        }
      }
      if constexpr (kIsComplex<T>) {
        // Alpha enters once, after the whole sum, as the bitwise contract demands.
        target = AddProduct(target, sum, alpha, conjugation >= 2);
      } else {
        target = FusedMultiplyAdd<T>(sum, alpha, target);
      }
    }
  }
}

#define QLAPACK_DEFINE(T)                                                                   \
  template void GemmKernelDispatch(int, std::int64_t, const T*, const T*, T*, std::int64_t, \
                                   std::int64_t, std::int64_t, T);
QLAPACK_DEFINE(Half)
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
QLAPACK_DEFINE(std::complex<float>)
QLAPACK_DEFINE(std::complex<double>)
#undef QLAPACK_DEFINE

}  // namespace qlapack
