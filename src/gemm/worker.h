// The blocked loops of a product, on one thread.
#pragma once

#include "frame/buffer.h"
#include "frame/units.h"
#include "gemm/direct.h"
#include "gemm/kernel.h"
#include "gemm/packing.h"
#include "gemm/tile.h"

namespace qlapack {

template <class T>
void ScaleByBeta(const GemmProduct<T>& product, Range rows, Range columns) {
  const T beta = product.beta;
  if (beta == T(1)) return;
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    T* const column = product.c + j * product.ldc;
    if (beta == T(0)) {  // C may hold anything, NaN too.
      std::fill(column + rows.begin, column + rows.end, T(0));
    } else {
      for (std::int64_t i = rows.begin; i < rows.end; ++i) column[i] = beta * column[i];
    }
  }
}

/// The packed form of a block of an operand: in place if the operand is packed, else in `room`.
template <class T, OrvGemmPackParam Which>
const T* PackedBlock(const GemmOperand<T, Which>& operand, Range lines, Range steps, T* room) {
  if (operand.IsPacked()) return operand.data + PackedOffset(operand, lines.begin, steps.begin);
  PackPanels(operand, lines, steps, room);
  return room;
}

/// The rows of the blocks of A that a part of C with `rows` rows needs. Packed, and with a panel of
/// B, such a block takes at most 448 KiB of the cache; there are equally many rows in all blocks.
template <class T>
std::int64_t RowsOfBlock(std::int64_t rows, std::int64_t depth) {
  constexpr std::int64_t kUnit = TileShape<T>::kRows;
  const std::int64_t lines = 448 * 1024 / sizeof(T) / std::min(depth, GemmTraits<T>::kKc);
  const std::int64_t most = (lines - GemmTraits<T>::kNr) / kUnit * kUnit;
  return ShareInUnits(rows, kUnit, (rows + most - 1) / most, 0).Count();
}

/// Where the packed blocks of one worker are kept, and how large they are.
template <class T>
struct GemmBlocking {
  std::int64_t rows;
  std::int64_t columns;
  T* a;
  T* b;
};

/// Computes a part of C in steps, each with a block of B. All that a step does to a block of rows
/// is left to run(block, step, work), which may call work() or not.
template <class T, class Run>
void GemmMacroLoop(const GemmProduct<T>& product, Range rows, Range columns,
                   const GemmBlocking<T>& blocking, Run run) {
  const std::int64_t depth = product.a.depth;
  int step = 0;
  for (std::int64_t j = columns.begin, nextJ; j < columns.end; j = nextJ) {
    nextJ = std::min({j + blocking.columns, (j / kPieceOfB + 1) * kPieceOfB, columns.end});
    for (std::int64_t p = 0, nextP; p < depth; p = nextP, ++step) {
      nextP = std::min(p + GemmTraits<T>::kKc, depth);
      const T* b = nullptr;
      for (std::int64_t i = rows.begin, nextI, block = 0; i < rows.end; i = nextI, ++block) {
        nextI = std::min(i + blocking.rows, rows.end);
        run(block, step, [&] {
          if (p == 0) ScaleByBeta(product, {i, nextI}, {j, nextJ});
          if (b == nullptr) b = PackedBlock(product.b, {j, nextJ}, {p, nextP}, blocking.b);
          const T* const a = PackedBlock(product.a, {i, nextI}, {p, nextP}, blocking.a);
          GemmKernelDispatch(product.conjugation, nextP - p, a, b, product.c + i + j * product.ldc,
                             product.ldc, nextI - i, nextJ - j, product.alpha, product.kernelSet);
        });
      }
    }
  }
}

/// Without an allocation, packed blocks take at most so much of the stack.
inline constexpr std::int64_t kStackBytes = 512 * 1024;

/// Every block of B costs another packing of A, so it should be large. But all blocks of A pass by
/// it: it should stay in the last cache, of which a thread has a few megabytes.
inline constexpr std::int64_t kLargeBytes = 3 * 1024 * 1024;

/// The columns of B, in whole tiles, whose packed block of `depth` steps takes at most `bytes`.
template <class T>
std::int64_t ColumnsWithin(std::int64_t bytes, std::int64_t depth) {
  constexpr std::int64_t kUnit = TileShape<T>::kUnitOfColumns;
  return bytes / static_cast<std::int64_t>(sizeof(T)) / depth / kUnit * kUnit;
}

/// Whether packing the operands would take longer than it saves: in small products, and where few
/// rows or columns need them.
template <class T>
bool IsFasterDirectly(const GemmProduct<T>& product, Range rows, Range columns) {
  if (std::is_same_v<T, Half> || product.a.IsPacked() || product.b.IsPacked()) return false;
  constexpr std::int64_t kFew = 8;
  constexpr double kSmall = 160 * 160 * 160;
  // The faster a processor multiplies, the larger is the share of packing.
  constexpr bool isFast = kVectorBytes > 16;
  constexpr std::int64_t kShort = !isFast ? 160 : sizeof(T) == 4 ? 300 : 200;
  constexpr std::int64_t kNarrow = !isFast ? kFew : kIsComplex<T> ? 100 : 240;
  const auto [least, largest] = std::minmax({rows.Count(), columns.Count()});
  // With single numbers, deep products are faster without packing up to twice that size.
  const bool isDeep = std::is_same_v<T, float> && product.a.depth > GemmTraits<T>::kKc;
  const std::int64_t narrow = isFast && isDeep ? 2 * kNarrow : kNarrow;
  return least <= narrow || std::max(largest, product.a.depth) <= kShort ||
         1.0 * least * largest * product.a.depth <= kSmall;
}

/// Computes a part of C without packing.
template <class T>
void ComputeDirectly(const GemmProduct<T>& product, Range rows, Range columns) {
  if (product.beta != T(0)) ScaleByBeta(product, rows, columns);
  if constexpr (!std::is_same_v<T, Half>) MultiplyDirectly(product, rows, columns);
}

/// Computes a part of C on the calling thread.
template <class T>
void GemmTeamWorker(const GemmProduct<T>& product, Range rows, Range columns) {
  if (rows.Count() == 0 || columns.Count() == 0) return;
  const auto& a = product.a;
  const auto& b = product.b;
  if (product.IsEmpty()) return ScaleByBeta(product, rows, columns);
  if (IsFasterDirectly(product, rows, columns)) return ComputeDirectly(product, rows, columns);

  const std::int64_t depth = std::min(a.depth, GemmTraits<T>::kKc);
  const std::int64_t blockRows = RowsOfBlock<T>(rows.Count(), depth);
  const std::int64_t sizeOfA = a.IsPacked() ? 0 : RoundUp(blockRows * depth, 128 / sizeof(T));
  const std::int64_t bytesForB = kStackBytes - sizeOfA * sizeof(T);
  std::int64_t blockColumns = b.IsPacked() ? kPieceOfB : ColumnsWithin<T>(bytesForB, depth);

  Buffer<T> largeB;
  if (!a.IsPacked() && !b.IsPacked() && columns.Count() > blockColumns) {
    const std::int64_t wanted = std::min(columns.Count(), ColumnsWithin<T>(kLargeBytes, depth));
    largeB = AllocateBuffer<T>(wanted * depth);
    if (largeB) {
      blockColumns = wanted;
    } else {
      OrvInform("QLAPACK: Insufficient memory, stack will be used instead");
    }
  }
  const bool isBOnStack = !b.IsPacked() && !largeB;
  const std::int64_t sizeOfB = isBOnStack ? std::min(blockColumns, columns.Count()) * depth : 0;
  OnStack<T>(sizeOfA + sizeOfB, [&](T* room) {
    GemmMacroLoop(product, rows, columns,
                  {blockRows, blockColumns, room, largeB ? largeB.get() : room + sizeOfA},
                  [](std::int64_t, int, auto work) { work(); });
  });
}

/// Computes all of C. Outside of parallel regions, threads share a product that isn't small.
template <class T>
void GemmTeamDriver(const GemmProduct<T>& product);

}  // namespace qlapack
