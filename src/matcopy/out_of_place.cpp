#include "matcopy/out_of_place.h"

#include <algorithm>

#include "matcopy/element_rule.h"
#include "matcopy/tiling.h"

namespace qlapack {
namespace {

template <class T, class Rule>
void TransposeElements(const CopySource<T>& a, Range rows, Range columns, Rule rule, T* b,
                       std::ptrdiff_t ldb) {
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    for (std::int64_t i = rows.begin; i < rows.end; ++i) {
      b[j + i * ldb] = rule(a.data[i + j * a.ld]);
    }
  }
}

/// The elements of a cache line.
template <class T>
constexpr std::int64_t kLine = 64 / sizeof(T);

/// Makes columns of B from rows of A, a few at a time: they share the cache lines of A.
template <class T, class Rule>
void CopyRowsToColumns(const CopySource<T>& a, Rule rule, T* b, std::ptrdiff_t ldb,
                       const Crew& crew) {
  crew.ShareColumns(a.IsLarge(), a.rows, [&](Range rows) {
    for (std::int64_t first = rows.begin; first < rows.end; first += kLine<T>) {
      const std::int64_t end = std::min(first + kLine<T>, rows.end);
      TransposeElements(a, {first, end}, {0, a.cols}, rule, b, ldb);
    }
  });
}

/// A tile spans 256 bytes of each of its columns.
template <class T>
constexpr std::int64_t kTileRows = 256 / sizeof(T);
template <class T>
constexpr std::int64_t kTileColumns = PerPrecision<T>(128, 64, 64, 64);

/// Transposes whole blocks. Fetches ahead: of A the next tile, which lies below this one, and of B
/// a few columns.
template <class T, class Rule>
void TransposeBlocks(const CopySource<T>& a, Range rows, Range columns, Rule rule, T* b,
                     std::ptrdiff_t ldb) {
  constexpr int kOrder = Block<T>::kOrder;
  constexpr int kColumnsAhead = 16;
  for (std::int64_t i = rows.begin; i < rows.end; i += kOrder) {
    for (std::int64_t j = columns.begin; j < columns.end; j += kOrder) {
      const T* from = a.data + i + j * a.ld;
      T* to = b + j + i * ldb;
      Block<T>::Fetch(from + kTileRows<T>, a.ld);
      Block<T>::Fetch(to + kColumnsAhead * ldb, ldb);
      rule(Block<T>(from, a.ld).Transposed()).Store(to, ldb);
    }
  }
}

/// Goes through the tile in pieces of a few cache lines of A and of B, and so needs each line once.
template <class T, class Rule>
void TransposeTile(const CopySource<T>& a, Range rows, Range columns, Rule rule, T* b,
                   std::ptrdiff_t ldb) {
  constexpr int kOrder = Block<T>::kOrder;
  constexpr std::int64_t kColumns = 16;
  const std::int64_t blockRowsEnd = rows.end - rows.Count() % kOrder;
  const std::int64_t blockColumnsEnd = columns.end - columns.Count() % kOrder;
  for (std::int64_t i = rows.begin; i < blockRowsEnd; i += kLine<T>) {
    const Range pieceRows = {i, std::min(i + kLine<T>, blockRowsEnd)};
    for (std::int64_t j = columns.begin; j < blockColumnsEnd; j += kColumns) {
      TransposeBlocks(a, pieceRows, {j, std::min(j + kColumns, blockColumnsEnd)}, rule, b, ldb);
    }
  }
  TransposeElements(a, {rows.begin, blockRowsEnd}, {blockColumnsEnd, columns.end}, rule, b, ldb);
  TransposeElements(a, {blockRowsEnd, rows.end}, columns, rule, b, ldb);
}

template <class T, class Rule>
void TransposeTiles(const CopySource<T>& a, Rule rule, T* b, std::ptrdiff_t ldb, const Crew& crew) {
  const Tiling rows = {a.rows, kTileRows<T>};
  const Tiling columns = {a.cols, kTileColumns<T>};
  crew.ShareTiles(a.IsLarge(), rows.Count() * columns.Count(), [&](Range tiles) {
    for (std::int64_t tile = tiles.begin; tile < tiles.end; ++tile) {
      TransposeTile(a, rows[tile % rows.Count()], columns[tile / rows.Count()], rule, b, ldb);
    }
  });
}

template <class T, class Rule>
void Transpose(const CopySource<T>& a, Rule rule, T* b, std::ptrdiff_t ldb, const Crew& crew) {
  if constexpr (kTakesBlocks<T, Rule>) {
    if (std::min(a.rows, a.cols) >= Block<T>::kOrder) return TransposeTiles(a, rule, b, ldb, crew);
  }
  CopyRowsToColumns(a, rule, b, ldb, crew);
}

/// B := 0, for as many rows and columns as the result has.
template <class T>
void FillWithZeros(CopyMode mode, const CopySource<T>& a, T* b, std::ptrdiff_t ldb,
                   const Crew& crew) {
  const std::int64_t rows = mode.isTransposed ? a.cols : a.rows;
  const std::int64_t cols = mode.isTransposed ? a.rows : a.cols;
  crew.ShareColumns(a.IsLarge(), cols, [&](Range columns) {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) std::fill_n(b + j * ldb, rows, T(0));
  });
}

}  // namespace

template <class T>
void CopyOutOfPlace(CopyMode mode, const CopySource<T>& a, T alpha, T* b, std::ptrdiff_t ldb,
                    const Crew& crew) {
  if (alpha == T(0)) return FillWithZeros(mode, a, b, ldb, crew);
  WithElementRule(mode.isConjugated, alpha, [&](auto rule) {
    mode.isTransposed ? Transpose(a, rule, b, ldb, crew) : CopyColumns(a, rule, b, ldb, crew);
  });
}

#define QLAPACK_DEFINE(letter, T) \
  template void CopyOutOfPlace(CopyMode, const CopySource<T>&, T, T*, std::ptrdiff_t, const Crew&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
