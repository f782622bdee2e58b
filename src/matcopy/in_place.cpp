#include "matcopy/in_place.h"

#include <algorithm>
#include <cstddef>
#include <utility>

#include "frame/buffer.h"
#include "frame/collisions.h"
#include "frame/units.h"
#include "matcopy/element_rule.h"
#include "vectors/elements.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// Swaps A(i,j) and A(j,i) for the elements of these rows and columns that don't lie above the
/// diagonal.
template <class T, class Rule>
void SwapElements(Range rows, Range columns, Rule rule, T* a, std::ptrdiff_t ld) {
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    for (std::int64_t i = std::max(rows.begin, j); i < rows.end; ++i) {
      const T lower = a[i + j * ld];
      a[i + j * ld] = rule(a[j + i * ld]);
      a[j + i * ld] = rule(lower);
    }
  }
}

template <class T>
constexpr std::int64_t kTileEdge = PerPrecision<T>(64, 32, 32, 40);

/// Fewer rows or columns than this at the end are no tile, but go with the last one.
constexpr std::int64_t kLeastTile = 4;

/// The same for a tile.
template <class T, class Rule>
void SwapTile(Range rows, Range columns, Rule rule, T* a, std::ptrdiff_t ld) {
  SwapElements(rows, columns, rule, a, ld);
}
/// One whose elements stay as they are, or are conjugated, is moved as a whole.
template <class T, bool IsConjugated>
void SwapTile(Range rows, Range columns, Move<T, IsConjugated>, T* a, std::ptrdiff_t ld) {
  if (rows.begin == columns.begin) columns.end = std::min(columns.end, rows.end);
  const bool isSquareOnDiagonal = rows.begin == columns.begin && rows.end == columns.end;
  constexpr std::int64_t kLine = 64 / sizeof(T);
  constexpr std::int64_t kMost = RoundUp(kTileEdge<T> + kLeastTile - 1, kLine);
  constexpr auto transpose = &TransposeBlock<T, kVectorBytes, IsConjugated>;
  alignas(64) std::byte room[kMost * kMost * sizeof(T)];
  T* const copy = reinterpret_cast<T*>(room);
  const std::int64_t ldCopy = RoundUp(columns.Count(), kLine);
  T* const lower = a + rows.begin + columns.begin * ld;
  T* const upper = a + columns.begin + rows.begin * ld;
  // Where the tile and its image overlap, the last step leaves what is right.
  transpose(rows.Count(), columns.Count(), lower, ld, copy, ldCopy);
  if (!isSquareOnDiagonal) transpose(columns.Count(), rows.Count(), upper, ld, lower, ld);
  CopyBlock(columns.Count(), rows.Count(), copy, ldCopy, upper, ld);
}

/// The tiles to swap with their mirror images: those that don't lie above the diagonal, counted row
/// by row.
struct LowerTiles {
  Tiling rows;
  Tiling columns;  ///< no more than there are rows

  std::int64_t Count() const {
    const std::int64_t across = columns.Count();
    return across * (across + 1) / 2 + (rows.Count() - across) * across;
  }

  /// Calls work(rows, columns) for each tile with one of these numbers.
  template <class Work>
  void ForEach(Range numbers, Work work) const {
    std::int64_t first = 0;  // in the row
    for (std::int64_t row = 0; first < numbers.end; ++row) {
      const std::int64_t inRow = std::min(row + 1, columns.Count());
      const std::int64_t end = std::min(numbers.end - first, inRow);
      for (auto column = std::max<std::int64_t>(numbers.begin - first, 0); column < end; ++column) {
        work(rows[row], columns[column]);
      }
      first += inRow;
    }
  }
};

/// Whether several threads swap the tiles. A rectangle is worth starting threads from 4096 elements
/// on, and always worth a team that runs already.
bool IsForTeam(const LowerTiles& tiles, const Crew& crew) {
  const std::int64_t longer = tiles.rows.extent;
  const std::int64_t shorter = tiles.columns.extent;
  if (longer == shorter) return longer >= 2 * tiles.rows.edge;
  return shorter >= 4 && (crew.IsRunning() || longer * shorter >= 4096);
}

/// Swaps each element with its mirror image, within the square that holds the matrix and its
/// transpose: so what lay beside the matrix is transposed too. One thread does it when it scales.
template <class T>
void TransposeInPlace(CopyMode mode, std::int64_t rows, std::int64_t cols, T alpha, T* a,
                      std::ptrdiff_t ld, const Crew& crew) {
  const auto [shorter, longer] = std::minmax(rows, cols);
  const std::int64_t least = std::min(shorter, kLeastTile);
  const LowerTiles tiles = {{longer, kTileEdge<T>, least}, {shorter, kTileEdge<T>, least}};
  WithElementRule(mode.isConjugated, alpha, [&](auto rule) {
    const bool isLarge = alpha == T(1) && IsForTeam(tiles, crew);
    crew.ShareTiles(isLarge, tiles.Count(), [&](Range numbers) {
      tiles.ForEach(numbers, [&](Range tileRows, Range tileColumns) {
        SwapTile(tileRows, tileColumns, rule, a, ld);
      });
    });
  });
}

template <class T>
void CopyThroughBuffer(CopyMode mode, const CopySource<T>& source, T alpha, T* ab,
                       std::ptrdiff_t ldb, const Crew& crew) {
  std::int64_t rows = source.rows;
  std::int64_t cols = source.cols;
  if (mode.isTransposed) std::swap(rows, cols);
  const std::int64_t ld = rows < 128 / std::int64_t{sizeof(T)} ? rows : SpacedColumns<T>(rows);
  const Buffer<T> result = AllocateBuffer<T>(ld * cols);
  if (!result) {
    return OrvInform(
        "QLAPACK: Insufficient memory, unable to perform IMATCOPY with ldSrc != ldDst.");
  }
  CopyOutOfPlace(mode, source, alpha, result.get(), ld, crew);
  CopyOutOfPlace({false, false}, {rows, cols, result.get(), ld}, T(1), ab, ldb, crew);
}

/// A := alpha A or alpha conj(A). A complex conjugate is multiplied even by 1.
template <class T>
void ScaleInPlace(bool isConjugated, const CopySource<T>& source, T alpha, T* a, const Crew& crew) {
  if (kIsComplex<T> && isConjugated) {
    CopyColumns(source, Scale<T, true>{alpha}, a, source.ld, crew);
  } else if (!(alpha == T(1))) {
    CopyColumns(source, Scale<T, false>{alpha}, a, source.ld, crew);
  }
}

}  // namespace

template <class T>
void CopyInPlace(CopyMode mode, std::int64_t rows, std::int64_t cols, T alpha, T* ab,
                 std::ptrdiff_t lda, std::ptrdiff_t ldb, const Crew& crew) {
  const CopySource<T> source = {rows, cols, ab, lda};
  if (alpha == T(0)) return CopyOutOfPlace(mode, source, alpha, ab, ldb, crew);
  if (lda != ldb && crew.IsRunning()) {
    return OrvInform(
        "IMATCOPY: TEAM interface cannot be provided for the case << lda != ldb >>. Try to use "
        "OMATCOPY_TEAM manually.");
  }
  if (lda != ldb) return CopyThroughBuffer(mode, source, alpha, ab, ldb, crew);
  if (mode.isTransposed) return TransposeInPlace(mode, rows, cols, alpha, ab, lda, crew);
  ScaleInPlace(mode.isConjugated, source, alpha, ab, crew);
}

#define QLAPACK_DEFINE(letter, T)                                                        \
  template void CopyInPlace(CopyMode, std::int64_t, std::int64_t, T, T*, std::ptrdiff_t, \
                            std::ptrdiff_t, const Crew&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
