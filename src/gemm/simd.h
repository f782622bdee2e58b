// The arithmetic of the matrix product: what is rounded once is written out here.
#pragma once

#include <cmath>

#include "frame/element.h"

#if defined(__ARM_FEATURE_FP16_SCALAR_ARITHMETIC)
#include <arm_fp16.h>
#endif

namespace qlapack {

/// a b + c, rounded once.
inline float Fma(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
inline double Fma(double a, double b, double c) { return __builtin_fma(a, b, c); }
inline Half Fma(Half a, Half b, Half c) {
#if defined(__ARM_FEATURE_FP16_SCALAR_ARITHMETIC)
  return vfmah_f16(c, a, b);
#else
  // The exact sum lies so close to its double that both round to the same half.
  return static_cast<Half>(__builtin_fma(double(a), double(b), double(c)));
#endif
}

}  // namespace qlapack
