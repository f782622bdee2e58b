#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "frame/element.h"
#include "frame/simd.h"

namespace qlapack {

/// 4 x 4 elements in registers. They are moved as bits, so every NaN and every zero keeps its own.
template <class T>
class Block {
 public:
  static constexpr int kOrder = 4;

  Block(const T* a, std::ptrdiff_t ld) {
    for (int j = 0; j < kOrder; ++j) std::memcpy(columns_[j], a + j * ld, sizeof columns_[j]);
  }
  void Store(T* b, std::ptrdiff_t ld) const {
    for (int j = 0; j < kOrder; ++j) {
      std::memcpy(static_cast<void*>(b + j * ld), columns_[j], sizeof columns_[j]);
    }
  }

  Block Transposed() const {
    Block result;
    const auto& from = columns_;
    auto& to = result.columns_;
    if constexpr (kEach == 1) {
      for (int j = 0; j < kOrder; ++j) {
        for (int i = 0; i < kOrder; ++i) to[j][i] = from[i][j];
      }
    } else if constexpr (kEach == 2) {
      for (int i = 0; i < 2; ++i) {
        for (int j = 0; j < 2; ++j) {
          to[2 * i][j] = __builtin_shufflevector(from[2 * j][i], from[2 * j + 1][i], 0, 2);
          to[2 * i + 1][j] = __builtin_shufflevector(from[2 * j][i], from[2 * j + 1][i], 1, 3);
        }
      }
    } else {
      Register pairs[2][2];  // of rows, of columns
      for (int j = 0; j < 2; ++j) {
        pairs[0][j] = __builtin_shufflevector(from[2 * j][0], from[2 * j + 1][0], 0, 4, 1, 5);
        pairs[1][j] = __builtin_shufflevector(from[2 * j][0], from[2 * j + 1][0], 2, 6, 3, 7);
      }
      for (int i = 0; i < 2; ++i) {
        to[2 * i][0] = __builtin_shufflevector(pairs[i][0], pairs[i][1], 0, 1, 4, 5);
        to[2 * i + 1][0] = __builtin_shufflevector(pairs[i][0], pairs[i][1], 2, 3, 6, 7);
      }
    }
    return result;
  }

  Block Conjugated() const {
    static_assert(kIsComplex<T>);
    constexpr std::uint64_t kSign = std::uint64_t{1} << 63;
    constexpr Register kImaginary = {kEach == 1 ? 0 : kSign, kSign};
    Block result = *this;
    for (auto& column : result.columns_) {
      for (Register& part : column) part ^= kImaginary;
    }
    return result;
  }

 private:
  using Lane = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  using Register = Vector<Lane>;
  static constexpr int kEach = sizeof(Register) / sizeof(T);  ///< elements in a register

  Block() = default;

  Register columns_[kOrder][kOrder / kEach];
};

}  // namespace qlapack
