// Packing copies bits: nothing is scaled, conjugated or padded.
#pragma once

#include <cstring>

#include "gemm/operand.h"
#include "vectors/simd.h"
#include "vectors/vector_tile.h"

namespace qlapack {

/// Packs `Panels` panels of `Width` lines whose elements of one step lie together: the more panels,
/// the fewer lines of the cache are read in parts, at different times.
template <int Panels, int Width, class T>
void CopyPanels(const T* source, std::int64_t ld, std::int64_t steps, T* panels) {
  constexpr std::int64_t kLines = Panels * Width;
  for (std::int64_t p = 0; p < steps; ++p, source += ld, panels += Width) {
    // The steps lie far apart, where no processor fetches them ahead by itself.
    for (int i = 0; i < kLines; i += 64 / sizeof(T)) __builtin_prefetch(source + kLines + i);
    Unroll<Panels>([&](auto i) {
      std::memcpy(static_cast<void*>(panels + i * Width * steps), source + i * Width,
                  Width * sizeof(T));
    });
  }
}

/// Packs a panel of `Width` lines, each of which lies in one piece.
template <int Width, class T>
void TransposePanel(const T* source, std::int64_t ld, std::int64_t steps, T* panel) {
  constexpr int kMostBytes = (Width & -Width) * sizeof(T);  // so that whole tiles make a panel
  using Tile = VectorTile<T, std::min(kVectorBytes, kMostBytes)>;
  constexpr std::int64_t kLine = 64 / sizeof(T);
  std::int64_t p = 0;
  for (; p + Tile::kSize <= steps; p += Tile::kSize) {
    if (p % kLine == 0) {  // The lines of the next panel aren't fetched ahead either.
      for (int i = Width; i < 2 * Width; ++i) __builtin_prefetch(source + p + i * ld);
    }
    for (int i = 0; i < Width; i += Tile::kSize) {
      Tile::Transpose(source + p + i * ld, ld, panel + p * Width + i, Width);
    }
  }
  for (; p < steps; ++p) {
    for (int i = 0; i < Width; ++i) panel[p * Width + i] = source[p + i * ld];
  }
}

/// Copies a block of an operand into panels. A panel is its lines' elements of the first step, then
/// those of the second, and so on; the lines left over make a narrower last panel.
template <class T, OrvGemmPackParam Which>
void PackPanels(const GemmOperand<T, Which>& operand, Range lines, Range steps, T* dest) {
  constexpr std::int64_t kPanel = GemmOperand<T, Which>::kPanel;
  const std::int64_t depth = steps.Count();
  std::int64_t line = lines.begin;
  if (operand.form == OperandForm::LinesAdjacent) {
    constexpr std::int64_t kPanels = 4;
    constexpr std::int64_t kLines = kPanels * kPanel;
    for (; line + kLines <= lines.end; line += kLines, dest += kLines * depth) {
      CopyPanels<kPanels, kPanel>(operand.At(line, steps.begin), operand.ld, depth, dest);
    }
  }
  for (; line + kPanel <= lines.end; line += kPanel, dest += kPanel * depth) {
    const T* const source = operand.At(line, steps.begin);
    if (operand.form == OperandForm::StepsAdjacent) {
      TransposePanel<kPanel>(source, operand.ld, depth, dest);
    } else {
      CopyPanels<1, kPanel>(source, operand.ld, depth, dest);
    }
  }
  for (std::int64_t p = steps.begin; p < steps.end; ++p) {
    for (std::int64_t i = line; i < lines.end; ++i) *dest++ = *operand.At(i, p);
  }
}

}  // namespace qlapack
