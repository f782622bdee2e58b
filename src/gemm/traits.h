// What differs between the element types of the matrix product.
#pragma once

#include <cstdint>

#include "frame/element.h"

namespace qlapack {

/// kMr x kNr: the tile of C that a kernel keeps in registers. kKc: the depth of a packed block; it
/// fixes the order of the additions and the layout of packed operands, so it is no tuning knob.
template <std::int64_t Mr, std::int64_t Nr, std::int64_t Kc>
struct GemmShape {
  static constexpr std::int64_t kMr = Mr;
  static constexpr std::int64_t kNr = Nr;
  static constexpr std::int64_t kKc = Kc;
};

template <class T>
struct GemmTraits;

template <>
struct GemmTraits<Half> : GemmShape<24, 8, 1024> {};
template <>
struct GemmTraits<float> : GemmShape<12, 8, 512> {};
template <>
struct GemmTraits<double> : GemmShape<8, 4, 240> {};
template <>
struct GemmTraits<std::complex<float>> : GemmShape<8, 4, 240> {};
template <>
struct GemmTraits<std::complex<double>> : GemmShape<4, 4, 512> {};

}  // namespace qlapack
