#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "frame/element.h"
#include "vectors/simd.h"

namespace qlapack {

/// 4 x 4 elements in registers. They are moved as bits, so every NaN and every zero keeps its own.
template <class T>
class Block {
 public:
  static constexpr int kOrder = 4;

  Block(const T* a, std::ptrdiff_t ld) {
    ForEachRegister([&](auto j, auto part) {
      std::memcpy(&columns_[j][part], a + j * ld + part * kEach, sizeof(Register));
    });
  }
  void Store(T* b, std::ptrdiff_t ld) const {
    ForEachRegister([&](auto j, auto part) {
      std::memcpy(static_cast<void*>(b + j * ld + part * kEach), &columns_[j][part],
                  sizeof(Register));
    });
  }

  /// Asks the cache for a block that will soon be read, or written as well if it isn't constant.
  /// The processor doesn't foresee it: a tile has more columns than it follows by itself.
  template <class Element>
  static void Fetch(Element* a, std::ptrdiff_t ld) {
    for (int j = 0; j < kOrder; ++j) __builtin_prefetch(a + j * ld, !std::is_const_v<Element>);
  }

  Block Transposed() const {
    Block result;
    const auto& from = columns_;
    ForEachRegister([&](auto j, auto part) {
      Register& to = result.columns_[j][part];
      if constexpr (kEach == 1) {
        to = from[part][j];
      } else if constexpr (kEach == 2) {
        constexpr int kLane = j % 2;
        to = __builtin_shufflevector(from[2 * part][j / 2], from[2 * part + 1][j / 2], kLane,
                                     2 + kLane);
      } else {
        constexpr int kPair = j / 2 * 2, kHalf = j % 2 * 2;
        const auto interleaved = [&](int column) {
          return __builtin_shufflevector(from[column][0], from[column + 1][0], kPair, 4 + kPair,
                                         kPair + 1, 5 + kPair);
        };
        to = __builtin_shufflevector(interleaved(0), interleaved(2), kHalf, kHalf + 1, 4 + kHalf,
                                     5 + kHalf);
      }
    });
    return result;
  }

  Block Conjugated() const {
    static_assert(kIsComplex<T>);
    constexpr std::uint64_t kSign = std::uint64_t{1} << 63;
    constexpr Register kImaginary = {kEach == 1 ? 0 : kSign, kSign};
    Block result;
    ForEachRegister(
        [&](auto j, auto part) { result.columns_[j][part] = columns_[j][part] ^ kImaginary; });
    return result;
  }

 private:
  using Lane = std::conditional_t<sizeof(T) == 4, std::uint32_t, std::uint64_t>;
  using Register = Vector<Lane>;
  static constexpr int kEach = sizeof(Register) / sizeof(T);  ///< elements in a register

  Block() = default;

  /// Calls work(column, number in the column) with constants of the compiler, which keeps the
  /// elements out of memory.
  template <class Work>
  [[gnu::always_inline]] static void ForEachRegister(Work work) {
    Unroll<kOrder>([&](auto j) { Unroll<kOrder / kEach>([&](auto part) { work(j, part); }); });
  }

  Register columns_[kOrder][kOrder / kEach];
};

}  // namespace qlapack
