#include "gemm/direct.h"

#include <array>
#include <utility>

#include "frame/buffer.h"
#include "frame/units.h"
#include "gemm/registers.h"
#include "vectors/elements.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// What the tiles of a block have in common. Rows of A lie together.
template <class T>
struct DirectBlock {
  std::int64_t depth;
  std::int64_t lda;
  std::int64_t stepOfB;
  std::int64_t columnOfB;
  std::int64_t ldc;
  T alpha;
  bool isSumConjugated;
  bool isCZero;
  PartOfC part;
};

/// The sums that registers hold.
template <class T>
struct DirectShape {
  static constexpr int kGroups = kVectorBytes == 16                    ? 4
                                 : kVectorBytes == 32 && kIsComplex<T> ? 1
                                 : sizeof(T) == 16                     ? 2
                                                                       : 3;
  static constexpr int kColumns = kVectorBytes < 64 || kIsComplex<T> ? 4 : 8;
  static constexpr int kRows = kGroups * Rows<T>::kCount;
};

/// Computes a tile in groups of rows. The last group ends with the tile, and may overlap the one
/// before: what both compute is the same. So nothing is read or written beside a matrix.
template <class T, int Bytes, int Groups, int Columns, bool ConjugateA>
void AddDirectly(const DirectBlock<T>& block, int rowsOfTile, const T* a, const T* b, T* c) {
  using Group = Rows<T, Bytes>;
  using Factor = Factors<Real<T>, sizeof(T) / sizeof(Real<T>)>;
  const std::int64_t last = rowsOfTile - Group::kCount;
  const auto place = [=](int g) { return g < Groups - 1 ? g * Group::kCount : last; };

  constexpr int kRows = Groups * Group::kCount;  // the first ones may lie above the tile
  FetchBlock(kRows, Columns, c + rowsOfTile - kRows, block.ldc);

  Group sums[Columns][Groups];
  for (std::int64_t p = block.depth; p > 0; --p, a += block.lda, b += block.stepOfB) {
    Group rows[Groups];
    Unroll<Groups>([&](auto g) { rows[g] = Group::From(a + place(g)); });
    // The steps of a transposed B lie far apart, where no processor fetches its next columns ahead.
    __builtin_prefetch(b + 64 / sizeof(T));
    Unroll<Columns>([&](auto j) {
      const Factor factor(reinterpret_cast<const Real<T>*>(b + j * block.columnOfB));
      Unroll<Group::kFusedSteps>([&](auto step) {
        Unroll<Groups>(
            [&](auto g) { sums[j][g].template AddProduct<0, step, ConjugateA>(rows[g], factor); });
      });
    });
  }

  const Factor alpha(reinterpret_cast<const Real<T>*>(&block.alpha));
  if (kIsComplex<T> && block.isSumConjugated) {
    Unroll<Columns>([&](auto j) { Unroll<Groups>([&](auto g) { sums[j][g].Conjugate(); }); });
  }
  Unroll<Columns>([&](auto j) {
    T* const column = c + j * block.ldc;
    Group rows[Groups];
    Unroll<Groups>([&](auto g) {
      rows[g] = block.isCZero ? Group::Zero() : Group::From(column + place(g));
      Unroll<Group::kFusedSteps>(
          [&](auto step) { rows[g].template AddProduct<0, step, false>(sums[j][g], alpha); });
    });
    Unroll<Groups>([&](auto g) { rows[g].To(column + place(g)); });
  });
}

template <class T, int Bytes, bool ConjugateA>
class DirectTiles {
  static constexpr int kCount = Rows<T, Bytes>::kCount;
  static constexpr int kShorter = Bytes > 16 ? Bytes / 2 : sizeof(Real<T>);
  static constexpr int kGroups = Bytes == sizeof(Wide<Real<T>>) ? DirectShape<T>::kGroups
                                 : Bytes > int(sizeof(Real<T>)) ? 2
                                                                : Rows<T, 16>::kCount - 1;
  static constexpr int kColumns = DirectShape<T>::kColumns;

 public:
  static void Add(const DirectBlock<T>& block, int rows, int columns, const T* a, const T* b,
                  T* c) {
    if constexpr (kCount > 1) {
      using Shorter = DirectTiles<T, kShorter, ConjugateA>;
      if (rows < kCount) return Shorter::Add(block, rows, columns, a, b, c);
    }
    const int groups = (rows + kCount - 1) / kCount;
    kTiles[(groups - 1) * kColumns + columns - 1](block, rows, a, b, c);
  }

 private:
  template <std::size_t... Shape>
  static constexpr auto Tiles(std::index_sequence<Shape...>) {
    return std::array{
        &AddDirectly<T, Bytes, Shape / kColumns + 1, Shape % kColumns + 1, ConjugateA>...};
  }
  static constexpr auto kTiles = Tiles(std::make_index_sequence<kGroups * kColumns>());
};

/// How much of what is left comes next: `most`, and in the end two about equal parts, so that none
/// is less than a unit.
std::int64_t NextPart(std::int64_t left, std::int64_t most, std::int64_t unit) {
  if (left <= most) return left;
  if (left >= 2 * most) return most;
  const std::int64_t half = left / 2 / unit * unit;
  return left - half <= most ? half : half + unit;
}

/// The rows of column j that belong to a part of C.
Range RowsOfPart(PartOfC part, Range rows, std::int64_t j) {
  if (part == PartOfC::Lower) rows.begin = std::max(rows.begin, j);
  if (part == PartOfC::Upper) rows.end = std::min(rows.end, j + 1);
  return rows;
}

/// The columns of the next tile, where `left` are left and their numbers begin at b. If these fill
/// a line of the cache in each step, the first of many tiles is narrower: then those of all others
/// lie on one line, not on two.
template <class T>
std::int64_t NextColumns(const DirectBlock<T>& block, std::int64_t left, const T* b) {
  constexpr std::int64_t kColumns = DirectShape<T>::kColumns;
  constexpr std::int64_t kMany = 10 * kColumns;
  constexpr std::int64_t kLine = 64;
  std::int64_t most = kColumns;
  if (kColumns * sizeof(T) == kLine && left >= kMany && block.columnOfB == 1 &&
      block.stepOfB * sizeof(T) % kLine == 0) {
    most -= reinterpret_cast<std::uintptr_t>(b) % kLine / sizeof(T);
  }
  return NextPart(left, most, 1);
}

/// Computes a tile, some of which lies beside the part, in a copy. c is C(0,0).
template <class T, class AddTile>
void AddOnDiagonal(const DirectBlock<T>& block, Range rows, Range columns, T* c,
                   const AddTile& addTile) {
  constexpr int kRows = DirectShape<T>::kRows;
  T copy[kRows * DirectShape<T>::kColumns] = {};
  T* const origin = copy - rows.begin - columns.begin * kRows;
  const auto move = [&](const T* from, std::int64_t ldFrom, T* to, std::int64_t ldTo) {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) {
      const Range mine = RowsOfPart(block.part, rows, j);
      if (mine.Count() <= 0) continue;
      CopyElements(mine.Count(), from + mine.begin + j * ldFrom, to + mine.begin + j * ldTo);
    }
  };
  DirectBlock<T> ofCopy = block;
  ofCopy.ldc = kRows;
  move(c, block.ldc, origin, kRows);
  addTile(ofCopy, copy);
  move(origin, kRows, c, block.ldc);
}

/// C := C + alpha A B for some rows and columns, with a block of A that fits into the first cache.
/// a, b and c point to row and column 0.
template <class T, bool ConjugateA>
void AddBlock(const DirectBlock<T>& block, Range rows, Range columns, const T* a, const T* b,
              T* c) {
  using Shape = DirectShape<T>;
  std::int64_t width, height;
  for (std::int64_t j = columns.begin; j < columns.end; j += width) {
    width = NextColumns(block, columns.end - j, b + j * block.columnOfB);
    const Range first = RowsOfPart(block.part, rows, j);
    const Range last = RowsOfPart(block.part, rows, j + width - 1);
    for (std::int64_t i = first.begin; i < last.end; i += height) {
      height = NextPart(last.end - i, Shape::kRows, Rows<T>::kCount);
      const auto addTile = [&](const DirectBlock<T>& to, T* tile) {
        DirectTiles<T, sizeof(Wide<Real<T>>), ConjugateA>::Add(to, height, width, a + i,
                                                               b + j * block.columnOfB, tile);
      };
      if (i >= last.begin && i + height <= first.end) {
        addTile(block, c + i + j * block.ldc);
      } else {
        AddOnDiagonal(block, {i, i + height}, {j, j + width}, c, addTile);
      }
    }
  }
}

}  // namespace

template <class T>
void MultiplyDirectly(const GemmProduct<T>& product, Range rows, Range columns, PartOfC part) {
  constexpr std::int64_t kUnit = Rows<T>::kCount;
  constexpr std::int64_t kKc = GemmTraits<T>::kKc;
  constexpr std::int64_t kBlock = DirectShape<T>::kRows * kKc;
  const auto& a = product.a;
  const auto& b = product.b;
  const bool isATransposed = a.form == OperandForm::StepsAdjacent;
  const bool isBTransposed = b.form == OperandForm::LinesAdjacent;
  const std::int64_t depth = std::min(kKc, a.depth);
  const std::int64_t wholeUnits = RoundUp(rows.Count(), kUnit);
  const std::int64_t most = wholeUnits * depth <= kBlock
                                ? rows.Count()
                                : kBlock / depth / DirectShape<T>::kRows * DirectShape<T>::kRows;

  DirectBlock<T> block;
  block.stepOfB = isBTransposed ? b.ld : 1;
  block.columnOfB = isBTransposed ? 1 : b.ld;
  block.ldc = product.ldc;
  block.alpha = product.alpha;
  block.isSumConjugated = product.conjugation >= 2;
  block.part = part;
  const auto add = [&](std::int64_t i, std::int64_t count, std::int64_t p, T* room) {
    const T* blockOfA = a.At(i, p);
    block.depth = std::min(kKc, a.depth - p);
    block.lda = a.ld;
    if (isATransposed) {
      block.lda = RoundUp(count, kUnit);
      TransposeBlock<T, kVectorBytes>(block.depth, count, blockOfA, a.ld, room, block.lda);
      blockOfA = room;
    }
    block.isCZero = p == 0 && product.beta == T(0);
    const bool isAConjugated = product.conjugation == 1 || product.conjugation == 2;
    (isAConjugated ? AddBlock<T, kIsComplex<T>> : AddBlock<T, false>)(block, {i, i + count},
                                                                      columns, blockOfA - i,
                                                                      b.At(0, p), product.c);
  };

  // Blocks of A come in the order in which they lie in memory.
  std::int64_t count;
  if (isATransposed) {
    OnStack<T>(std::min(kBlock, wholeUnits * depth), [&](T* room) {
      for (std::int64_t i = rows.begin; i < rows.end; i += count) {
        count = NextPart(rows.end - i, most, kUnit);
        for (std::int64_t p = 0; p < a.depth; p += kKc) add(i, count, p, room);
      }
    });
  } else {
    for (std::int64_t p = 0; p < a.depth; p += kKc) {
      for (std::int64_t i = rows.begin; i < rows.end; i += count) {
        count = NextPart(rows.end - i, most, kUnit);
        add(i, count, p, nullptr);
      }
    }
  }
}

#define QLAPACK_DEFINE(letter, T) \
  template void MultiplyDirectly(const GemmProduct<T>&, Range, Range, PartOfC);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
