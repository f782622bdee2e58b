#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "vectors/simd.h"

namespace qlapack {

/// Square tiles of elements, transposed in vectors of `Bytes`. They are moved as bits, so every NaN
/// and every zero keeps its own.
template <class T, int Bytes = 16, bool IsConjugated = false>
class VectorTile {
 public:
  static constexpr int kSize = Bytes / sizeof(T);

  /// dest(i, j) := source(j, i), both column-major.
  [[gnu::always_inline]] static void Transpose(const T* source, std::int64_t ld, T* dest,
                                               std::int64_t ldDest) {
    TransposeLines([=](int j) { return source + j * ld; },
                   [=](int j) { return dest + j * ldDest; });
  }

  /// The same for columns that lie anywhere: column j begins at from(j) in the source, and at to(j)
  /// in the destination.
  template <class From, class To>
  [[gnu::always_inline]] static void TransposeLines(From from, To to) {
    VectorTile tile;
    Unroll<kSize>([&](int j) { tile.columns_[j] = *reinterpret_cast<const Stored*>(from(j)); });
    // Like cards: a tile of 2^s columns is transposed by dealing it out to two hands s times. First
    // elements are dealt within blocks of 16 bytes, then whole blocks: what moves elements from
    // block to block takes processors longer.
    if constexpr (kSize > 1) {
      constexpr int kBlock = std::min(Bytes, 16);
      for (int size = kBlock; size > kElement; size /= 2) tile.template Deal<kElement, kBlock>();
      for (int size = Bytes; size > kBlock; size /= 2) tile.template Deal<kBlock, Bytes>();
    }
    if constexpr (IsConjugated && kIsComplex<T>) tile.Conjugate();
    Unroll<kSize>([&](int j) { *reinterpret_cast<Stored*>(to(j)) = tile.columns_[j]; });
  }

 private:
  static constexpr int kElement = sizeof(T);
  using Lane =
      std::conditional_t<sizeof(T) == 2, short, std::conditional_t<sizeof(T) == 4, float, double>>;
  using Vector [[gnu::vector_size(Bytes)]] = Lane;
  using Stored [[gnu::vector_size(Bytes), gnu::aligned(alignof(T)), gnu::may_alias]] = Lane;

  /// Of each two neighbours, the first half of the columns gets every other piece, and the second
  /// half the rest. Pieces of so many bytes stay within blocks of so many.
  template <int PieceBytes, int BlockBytes>
  void Deal() {
    constexpr int kPiece = PieceBytes / sizeof(Lane);
    constexpr int kBlock = BlockBytes / sizeof(Lane);
    constexpr int kSecond = Bytes / sizeof(Lane);  // the first lane of the second neighbour
    constexpr auto kOrigin = [](int lane) {
      const int place = lane % kBlock / kPiece * 2 * kPiece;  // in the blocks of both
      return lane / kBlock * kBlock + place / kBlock * kSecond + place % kBlock + lane % kPiece;
    };
    const VectorTile old = *this;
    for (int j = 0; j < kSize / 2; ++j) {
      const Vector a = old.columns_[2 * j];
      const Vector b = old.columns_[2 * j + 1];
      columns_[j] = Shuffle<Lane, Bytes>(a, b, kOrigin);
      columns_[j + kSize / 2] =
          Shuffle<Lane, Bytes>(a, b, [=](int lane) { return kOrigin(lane) + kPiece; });
    }
  }

  void Conjugate() {
    using Words = decltype(columns_[0] == columns_[0]);
    constexpr int kWords = sizeof(T) / 8;  // of an element; the last one has the imaginary sign
    std::int64_t words[Bytes / 8] = {};
    for (int i = kWords - 1; i < Bytes / 8; i += kWords) {
      words[i] = std::numeric_limits<std::int64_t>::min();
    }
    const auto signs = std::bit_cast<Words>(words);
    for (Vector& column : columns_) {
      column = reinterpret_cast<Vector>(reinterpret_cast<Words>(column) ^ signs);
    }
  }

  Vector columns_[kSize];
};

/// dest(i, j) := source(j, i) for a source of any size, in tiles of up to `Bytes`. The last ones
/// overlap those before.
///
/// It passes a few lines of the cache down the rows of all columns: each line of the source is read
/// at once, and each of the destination written, wherever they lie.
template <class T, int Bytes, bool IsConjugated = false>
void TransposeBlock(std::int64_t rows, std::int64_t columns, const T* source, std::int64_t ld,
                    T* dest, std::int64_t ldDest) {
  using Tile = VectorTile<T, Bytes, IsConjugated>;
  if constexpr (Tile::kSize > 1) {
    if (std::min(rows, columns) < Tile::kSize) {
      return TransposeBlock<T, Bytes / 2, IsConjugated>(rows, columns, source, ld, dest, ldDest);
    }
  }
  const std::int64_t atOnce = columns <= Tile::kSize ? rows : 128 / sizeof(T);
  for (std::int64_t first = 0; first < rows; first += atOnce) {
    const std::int64_t end = std::min(first + atOnce, rows);
    for (std::int64_t tileColumn = 0; tileColumn < columns; tileColumn += Tile::kSize) {
      const std::int64_t j = std::min(tileColumn, columns - Tile::kSize);
      for (std::int64_t tileRow = first; tileRow < end; tileRow += Tile::kSize) {
        const std::int64_t i = std::min(tileRow, rows - Tile::kSize);
        Tile::Transpose(source + i + j * ld, ld, dest + j + i * ldDest, ldDest);
      }
    }
  }
}

}  // namespace qlapack
