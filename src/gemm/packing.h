#pragma once

#include "gemm/operand.h"

namespace qlapack {

/// Copies a block of an operand, lines x steps elements from (line, step) on, into panels of Width
/// lines. Panel after panel, it is `steps` times the Width elements of one step; the lines left
/// over make a narrower last panel. Nothing is padded, scaled or conjugated.
template <int Width, class T>
void PackPanels(const Operand<T>& operand, std::int64_t line, std::int64_t lines, std::int64_t step,
                std::int64_t steps, T* dest) {
  const bool linesAdjacent = operand.form == OperandForm::LinesAdjacent;
  const std::int64_t toNextLine = linesAdjacent ? 1 : operand.ld;
  const std::int64_t toNextStep = linesAdjacent ? operand.ld : 1;
  const std::int64_t end = line + lines;
  for (; line < end; line += Width) {
    const T* source = operand.At(line, step);
    const std::int64_t width = std::min<std::int64_t>(Width, end - line);
    for (std::int64_t p = 0; p < steps; ++p) {
      for (std::int64_t i = 0; i < width; ++i) {
        *dest++ = source[i * toNextLine + p * toNextStep];
      }
    }
  }
}

}  // namespace qlapack
