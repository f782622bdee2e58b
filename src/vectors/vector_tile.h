#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

namespace qlapack {

/// Square tiles of elements, transposed in vectors of `Bytes`. They are moved as bits.
template <class T, int Bytes = 16>
class VectorTile {
 public:
  static constexpr int kSize = Bytes / sizeof(T);

  /// dest(i, j) := source(j, i), both column-major.
  [[gnu::always_inline]] static void Transpose(const T* source, std::int64_t ld, T* dest,
                                               std::int64_t ldDest) {
    TransposeLines([=](int j) { return source + j * ld; }, dest, ldDest);
  }

  /// The same for columns that lie anywhere: column j of the source begins at columnAt(j).
  template <class Place>
  [[gnu::always_inline]] static void TransposeLines(Place columnAt, T* dest, std::int64_t ldDest) {
    VectorTile tile;
    for (int j = 0; j < kSize; ++j) {
      std::memcpy(&tile.columns_[j], columnAt(j), sizeof(Vector));
    }
    // Like cards: a tile of 2^s columns is transposed by s perfect shuffles.
    if constexpr (kSize > 1) {
      for (int size = kSize; size > 1; size /= 2) {
        tile.Shuffle(std::make_integer_sequence<int, Bytes / sizeof(Lane)>());
      }
    }
    for (int j = 0; j < kSize; ++j) {
      std::memcpy(static_cast<void*>(dest + j * ldDest), &tile.columns_[j], sizeof(Vector));
    }
  }

 private:
  using Lane =
      std::conditional_t<sizeof(T) == 2, short, std::conditional_t<sizeof(T) == 4, int, long>>;
  using Vector [[gnu::vector_size(Bytes)]] = Lane;

  /// Interleaves the first half of the columns with the second half.
  template <int... Is>
  void Shuffle(std::integer_sequence<int, Is...>) {
    constexpr int kHalf = kSize / 2;
    constexpr int kLanes = sizeof(T) / sizeof(Lane);  // of an element
    constexpr int kOther = sizeof...(Is);             // the first lane of the second vector
    const VectorTile old = *this;
    for (int j = 0; j < kHalf; ++j) {
      const Vector a = old.columns_[j];
      const Vector b = old.columns_[j + kHalf];
      columns_[2 * j] = __builtin_shufflevector(
          a, b, (Is / kLanes / 2 * kLanes + Is % kLanes + Is / kLanes % 2 * kOther)...);
      columns_[2 * j + 1] = __builtin_shufflevector(
          a, b,
          (kOther / 2 + Is / kLanes / 2 * kLanes + Is % kLanes + Is / kLanes % 2 * kOther)...);
    }
  }

  Vector columns_[kSize];
};

/// dest(i, j) := source(j, i) for a source of any size, in tiles of up to `Bytes`. The last ones
/// overlap those before.
template <class T, int Bytes>
void TransposeBlock(std::int64_t rows, std::int64_t columns, const T* source, std::int64_t ld,
                    T* dest, std::int64_t ldDest) {
  using Tile = VectorTile<T, Bytes>;
  if constexpr (Tile::kSize > 1) {
    if (std::min(rows, columns) < Tile::kSize) {
      return TransposeBlock<T, Bytes / 2>(rows, columns, source, ld, dest, ldDest);
    }
  }
  for (std::int64_t tileColumn = 0; tileColumn < columns; tileColumn += Tile::kSize) {
    const std::int64_t j = std::min(tileColumn, columns - Tile::kSize);
    for (std::int64_t tileRow = 0; tileRow < rows; tileRow += Tile::kSize) {
      const std::int64_t i = std::min(tileRow, rows - Tile::kSize);
      Tile::Transpose(source + i + j * ld, ld, dest + j + i * ldDest, ldDest);
    }
  }
}

}  // namespace qlapack
