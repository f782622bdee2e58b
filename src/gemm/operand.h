// An operand of the matrix product as packing and blocking see it. Both operands are made of lines
// of k elements: the rows of op(A) and the columns of op(B). With that, one rule serves both.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/threads.h"
#include "gemm/gemm.h"
#include "gemm/traits.h"

namespace qlapack {

enum class OperandForm {
  LinesAdjacent,  ///< A as stored, or B transposed: the lines' elements of one step lie together
  StepsAdjacent,  ///< A transposed, or B as stored: each line lies in one piece
  Packed,
};

/// The form of operand A or B (by its pack code) before it is packed.
inline OperandForm FormOf(OrvGemmPackParam operand, bool transposed) {
  return (operand == kPackedA) != transposed ? OperandForm::LinesAdjacent
                                             : OperandForm::StepsAdjacent;
}

template <class T>
struct Operand {
  OperandForm form;
  std::int64_t lines;
  std::int64_t depth;
  const T* data;
  std::int64_t ld;

  /// The place of an element in an operand that is not packed.
  const T* At(std::int64_t line, std::int64_t step) const {
    return form == OperandForm::LinesAdjacent ? data + line + step * ld : data + line * ld + step;
  }
};

/// B is packed in pieces of so many columns, A in one piece.
inline constexpr std::int64_t kPackedColumns = 6144;

/// Where a block begins in a packed operand. The operand is cut into pieces of `pieceLines` lines,
/// each piece into blocks of KC steps, and each block into panels, without gaps. `line` is a
/// multiple of the panel width and `step` of KC.
template <class T>
std::int64_t PackedOffset(std::int64_t lines, std::int64_t depth, std::int64_t pieceLines,
                          std::int64_t line, std::int64_t step) {
  const std::int64_t piece = line / pieceLines * pieceLines;
  const std::int64_t linesInPiece = std::min(pieceLines, lines - piece);
  const std::int64_t stepsInBlock = std::min(GemmTraits<T>::kKc, depth - step);
  return piece * depth + step * linesInPiece + (line - piece) * stepsInBlock;
}

}  // namespace qlapack
