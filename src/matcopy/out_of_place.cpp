#include "matcopy/out_of_place.h"

#include <algorithm>

#include "matcopy/element_rule.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// Moves A in tiles, which are numbered down their columns. A matrix that is too narrow for tiles
/// is shared by rows.
template <class T, bool IsConjugated>
void Transpose(const CopySource<T>& a, Move<T, IsConjugated>, T* b, std::ptrdiff_t ldb,
               const Crew& crew) {
  const auto move = [&](Range rows, Range columns) {
    TransposeBlock<T, kVectorBytes, IsConjugated>(rows.Count(), columns.Count(),
                                                  a.data + rows.begin + columns.begin * a.ld, a.ld,
                                                  b + columns.begin + rows.begin * ldb, ldb);
  };
  constexpr std::int64_t kLeast = 4;
  const Tiling down = {a.rows, 256 / sizeof(T), kLeast};
  const Tiling across = {a.cols, PerPrecision<T>(128, 64, 64, 64), kLeast};
  const std::int64_t tiles = down.Count() * across.Count();
  if (tiles == 0) {
    return crew.ShareColumns(a.IsLarge(), a.rows, [&](Range rows) { move(rows, {0, a.cols}); });
  }
  crew.ShareTiles(a.IsLarge(), tiles, [&](Range numbers) {
    for (std::int64_t tile = numbers.begin; tile < numbers.end; ++tile) {
      move(down[tile % down.Count()], across[tile / down.Count()]);
    }
  });
}

/// Makes columns of B from rows of A, a few at a time: they share the cache lines of A.
template <class T, bool IsConjugated>
void Transpose(const CopySource<T>& a, Scale<T, IsConjugated> rule, T* b, std::ptrdiff_t ldb,
               const Crew& crew) {
  constexpr std::int64_t kLine = 64 / sizeof(T);
  crew.ShareColumns(a.IsLarge(), a.rows, [&](Range rows) {
    for (std::int64_t first = rows.begin; first < rows.end; first += kLine) {
      const std::int64_t end = std::min(first + kLine, rows.end);
      for (std::int64_t j = 0; j < a.cols; ++j) {
        for (std::int64_t i = first; i < end; ++i) b[j + i * ldb] = rule(a.data[i + j * a.ld]);
      }
    }
  });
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
