// The operands of a product as packing and blocking see them. Both are made of lines of k elements:
// the rows of op(A) and the columns of op(B). With that, one rule serves both.
#pragma once

#include <algorithm>
#include <cstdint>

#include "gemm/gemm.h"
#include "gemm/traits.h"
#include "threads/threads.h"

namespace qlapack {

enum class OperandForm {
  LinesAdjacent,  ///< A as stored, or B transposed: the elements of one step lie together.
  StepsAdjacent,  ///< A transposed, or B as stored: each line lies in one piece.
  Packed,
};

/// `Which` is kPackedA or kPackedB.
template <class T, OrvGemmPackParam Which>
struct GemmOperand {
  /// The lines of a packed panel.
  static constexpr std::int64_t kPanel =
      Which == kPackedA ? GemmTraits<T>::kMr : GemmTraits<T>::kNr;

  OperandForm form;
  std::int64_t lines;
  std::int64_t depth;
  const T* data;
  std::int64_t ld;

  bool IsPacked() const { return form == OperandForm::Packed; }

  /// The place of an element in an operand that is not packed.
  const T* At(std::int64_t line, std::int64_t step) const {
    return form == OperandForm::LinesAdjacent ? data + line + step * ld : data + line * ld + step;
  }
};

/// A packed B is made of pieces of so many columns, a packed A of a single piece.
inline constexpr std::int64_t kPieceOfB = 6144;

/// Where a block begins in the packed operand. Each piece is cut into blocks of KC steps and those
/// into panels, without gaps; `line` is the first one of a panel, and `step` of a block.
template <class T, OrvGemmPackParam Which>
std::int64_t PackedOffset(const GemmOperand<T, Which>& operand, std::int64_t line,
                          std::int64_t step) {
  const std::int64_t pieceLines = Which == kPackedA ? operand.lines : kPieceOfB;
  const std::int64_t piece = line / pieceLines * pieceLines;
  const std::int64_t linesInPiece = std::min(pieceLines, operand.lines - piece);
  const std::int64_t stepsInBlock = std::min(GemmTraits<T>::kKc, operand.depth - step);
  return piece * operand.depth + step * linesInPiece + (line - piece) * stepsInBlock;
}

}  // namespace qlapack
