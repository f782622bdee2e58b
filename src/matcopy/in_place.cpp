#include "matcopy/in_place.h"

#include <algorithm>
#include <complex>
#include <utility>

#include "frame/buffer.h"
#include "matcopy/element_rule.h"
#include "matcopy/tiling.h"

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

/// The same, where the rows and the columns each begin at a multiple of the blocks' order.
template <class T, class Rule>
void SwapTile(Range rows, Range columns, Rule rule, T* a, std::ptrdiff_t ld) {
  constexpr int kOrder = Block<T>::kOrder;
  for (std::int64_t j = columns.begin; j < columns.end; j += kOrder) {
    const std::int64_t columnsEnd = std::min(j + kOrder, columns.end);
    std::int64_t i = std::max(rows.begin, j);
    if constexpr (kTakesBlocks<T, Rule>) {
      for (; columnsEnd - j == kOrder && rows.end - i >= kOrder; i += kOrder) {
        const Block<T> lower(a + i + j * ld, ld);
        const Block<T> upper(a + j + i * ld, ld);  // the same one on the diagonal
        rule(lower.Transposed()).Store(a + j + i * ld, ld);
        rule(upper.Transposed()).Store(a + i + j * ld, ld);
      }
    }
    SwapElements({i, rows.end}, {j, columnsEnd}, rule, a, ld);
  }
}

/// The pairs of tiles that an in-place transposition swaps. The matrix and its transpose together
/// have `longer` rows and columns, and all elements to swap lie in the first `shorter` rows or
/// columns. Pair (row, column) holds the lower tile's position; its mirror image is the other tile.
/// The pairs of the leading square come first, row by row, then those of the strip below it.
class TilePairs {
 public:
  TilePairs(Tiling longer, Tiling shorter)
      : inSquare_(shorter.Count() * (shorter.Count() + 1) / 2),
        shorter_(shorter.Count()),
        count_(inSquare_ + (longer.Count() - shorter_) * shorter_) {}

  struct Pair {
    std::int64_t row;
    std::int64_t column;
  };

  std::int64_t Count() const { return count_; }
  Pair operator[](std::int64_t number) const {
    if (number >= inSquare_) {
      return {shorter_ + (number - inSquare_) / shorter_, (number - inSquare_) % shorter_};
    }
    Pair pair = {0, number};
    while (pair.column > pair.row) pair.column -= ++pair.row;
    return pair;
  }

 private:
  std::int64_t inSquare_;
  std::int64_t shorter_;
  std::int64_t count_;
};

template <class T>
constexpr std::int64_t kTileEdge = PerPrecision<T>(64, 32, 32, 40);

/// Whether several threads shall transpose a matrix without scaling it.
template <class T>
bool IsForTeam(std::int64_t longer, std::int64_t shorter, const Crew& crew) {
  if (longer == shorter) return longer >= 2 * kTileEdge<T>;
  return shorter >= Block<T>::kOrder && (crew.IsRunning() || longer * shorter >= 4096);
}

template <class T>
void TransposeInPlace(CopyMode mode, std::int64_t rows, std::int64_t cols, T alpha, T* a,
                      std::ptrdiff_t ld, const Crew& crew) {
  const Tiling longer = {std::max(rows, cols), kTileEdge<T>};
  const Tiling shorter = {std::min(rows, cols), kTileEdge<T>};
  const TilePairs pairs(longer, shorter);
  WithElementRule(mode.isConjugated, alpha, [&](auto rule) {
    const bool isLarge =
        kTakesBlocks<T, decltype(rule)> && IsForTeam<T>(longer.extent, shorter.extent, crew);
    crew.ShareTiles(isLarge, pairs.Count(), [&](Range numbers) {
      for (std::int64_t number = numbers.begin; number < numbers.end; ++number) {
        const auto [row, column] = pairs[number];
        SwapTile(longer[row], shorter[column], rule, a, ld);
      }
    });
  });
}

/// The leading dimension of the buffer for a result of this many rows and columns: longer columns
/// begin at cache lines, and in large buffers at pairs of them.
template <class T>
std::int64_t ScratchLeadingDimension(std::int64_t rows, std::int64_t cols) {
  constexpr std::int64_t kLine = 64 / sizeof(T);
  constexpr std::int64_t kLargeBytes = 1 << 18;
  const auto inUnits = [=](std::int64_t unit) { return (rows + unit - 1) / unit * unit; };
  if (rows < 2 * kLine) return rows;
  const bool isLarge = inUnits(kLine) * cols * std::int64_t{sizeof(T)} >= kLargeBytes;
  return inUnits(isLarge ? 2 * kLine : kLine);
}

template <class T>
void CopyThroughBuffer(CopyMode mode, const CopySource<T>& source, T alpha, T* ab,
                       std::ptrdiff_t ldb, const Crew& crew) {
  std::int64_t rows = source.rows;
  std::int64_t cols = source.cols;
  if (mode.isTransposed) std::swap(rows, cols);
  const std::int64_t ld = ScratchLeadingDimension<T>(rows, cols);
  const Buffer<T> result = AllocateBuffer<T>(ld * cols);
  if (!result) {
    return OrvInform(
        "QLAPACK: Insufficient memory, unable to perform IMATCOPY with ldSrc != ldDst.");
  }
  CopyOutOfPlace(mode, source, alpha, result.get(), ld, crew);
  CopyOutOfPlace({false, false}, {rows, cols, result.get(), ld}, T(1), ab, ldb, crew);
}

/// A := alpha A or alpha conj(A). The conjugate is multiplied even by 1.
template <class T>
void ScaleInPlace(bool isConjugated, const CopySource<T>& source, T alpha, T* a, const Crew& crew) {
  if (isConjugated) {
    CopyColumns(source, ScaleConjugate<T>{alpha}, a, source.ld, crew);
  } else if (!(alpha == T(1))) {
    CopyColumns(source, Scale<T>{alpha}, a, source.ld, crew);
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

#define QLAPACK_INSTANTIATE(letter, T)                                                   \
  template void CopyInPlace(CopyMode, std::int64_t, std::int64_t, T, T*, std::ptrdiff_t, \
                            std::ptrdiff_t, const Crew&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_INSTANTIATE)

}  // namespace qlapack
