// The numeric side of TriangularInverseDag.
#pragma once

#include "frame/options.h"
#include "tiles/triangular_inverse_graph.h"

namespace qlapack {

/// A triangle of a matrix in tiles of order nb, of which the last may be smaller.
///
/// A lower triangle is seen transposed: tile (i, j), i <= j, is then the stored one in row j and
/// column i. Its products take their factors in the opposite order, so what multiplies an upper
/// tile from the left multiplies a lower one from the right.
template <class T>
struct TriangleTiles {
  Triangle triangle;
  int n;
  int nb;
  T* a;
  int lda;

  bool IsUpper() const { return triangle == Triangle::Upper; }
  Side Left() const { return IsUpper() ? Side::Left : Side::Right; }
  Side Right() const { return IsUpper() ? Side::Right : Side::Left; }

  int Blocks() const { return (n + nb - 1) / nb; }
  int Order(int i) const { return std::min(nb, n - i * nb); }
  int Rows(int i, int j) const { return Order(IsUpper() ? i : j); }
  int Columns(int i, int j) const { return Order(IsUpper() ? j : i); }
  T* At(std::int64_t i, std::int64_t j) const {
    return a + nb * (IsUpper() ? i + j * lda : j + i * lda);
  }
};

/// A triangle in two tiles. The first is no smaller than the other, and its order a multiple of 16.
template <class T>
TriangleTiles<T> InHalves(Triangle triangle, int n, T* a, int lda) {
  constexpr int kUnit = 16;
  const int half = (n + 1) / 2;
  return {triangle, n, (half + kUnit - 1) / kUnit * kUnit, a, lda};
}

/// Copies of tiles, of so many neighbouring columns at once as the window is wide.
template <class T>
class TileCopies {
 public:
  /// The elements that the copies take.
  static std::int64_t Size(int n, int nb, int window) {
    return std::int64_t{window} * nb * (ColumnLength(n) + nb);
  }

  TileCopies(int n, int nb, int window, T* room)
      : window_(window),
        tile_(std::int64_t{nb} * nb),
        column_(ColumnLength(n) * nb),
        columns_(room),
        diagonals_(room + window * column_) {}

  T* At(int i, int j) const { return columns_ + j % window_ * column_ + i * tile_; }
  T* Diagonal(int j) const { return diagonals_ + j % window_ * tile_; }

 private:
  /// n, rounded up to whole units of 64 bytes.
  static std::int64_t ColumnLength(std::int64_t n) {
    constexpr int kUnit = 64 / sizeof(T);
    return (n + kUnit - 1) / kUnit * kUnit;
  }

  const int window_;
  const std::int64_t tile_;
  const std::int64_t column_;
  T* const columns_;
  T* const diagonals_;
};

/// Copies a tile, or one triangle of it, on the calling thread.
template <class T>
void CopyTile(const char* part, int rows, int columns, const T* from, int ldFrom, T* to, int ldTo);

/// The inverse of a triangular tile, in its place.
template <class T>
void InvertTile(Triangle triangle, int n, T* a, int lda);

/// Carries out a task of TriangularInverseDag on an upper triangle. The copies are packed for the
/// matrix product, but for those of the diagonal.
template <class T>
void RunInverseTask(const TileTask& task, const TriangleTiles<T>& tiles,
                    const TileCopies<T>& copies);

}  // namespace qlapack
