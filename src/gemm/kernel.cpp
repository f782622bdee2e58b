#include "gemm/kernel.h"

#include <array>
#include <cstring>
#include <utility>

#include "frame/buffer.h"
#include "frame/units.h"
#include "gemm/tile.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// The lines of a packed operand as tiles read them: `Lines` at a time, in panels of `Panel`, and
/// `Together` in one vector. Those after the last whole tile are copied, and repeated where a
/// vector has room for more: whatever is calculated there happens in the matrix too, exceptions
/// included.
template <class T, int Panel, int Lines, int Together>
class TileLines {
  static constexpr int kUnit = std::max(Panel, Lines);

 public:
  /// The room for those that are copied, in whole lines of the cache.
  static std::int64_t Room(std::int64_t lines, std::int64_t k) {
    return RoundUp(RoundUp(RoundUp(lines % kUnit, Together), Panel) * k, 64 / sizeof(T));
  }

  TileLines(const T* packed, std::int64_t lines, std::int64_t k, T* room)
      : packed_(packed), whole_(lines - lines % kUnit), k_(k), rest_(room) {
    const std::int64_t lastPanel = (lines - 1) / Panel * Panel;
    const std::int64_t end = RoundUp(lines, Together);
    T* to = room;
    for (std::int64_t line = whole_; line < end; line += Panel, to += Panel * k) {
      const std::int64_t from = std::min(line, lastPanel);
      kWiden[std::min<std::int64_t>(Panel, lines - from) - 1](packed + from * k, k, to);
    }
  }

  const T* From(std::int64_t line) const {
    const std::int64_t inPanel = Lines < Panel ? line % Panel : 0;
    const T* const panel = line < whole_ ? packed_ + (line - inPanel) * k_ : rest_;
    return panel + inPanel;
  }

 private:
  /// Copies a panel of `Width` lines as one of `Panel` lines, of which the last ones are the same.
  template <int Width>
  static void Widen(const T* from, std::int64_t k, T* to) {
    for (; k > 0; --k, from += Width, to += Panel) {
      std::memcpy(static_cast<void*>(to), from, Width * sizeof(T));
      Unroll<Panel - Width>([&](auto i) { to[Width + i] = from[Width - 1]; });
    }
  }

  template <int... Before>
  static constexpr auto WidenEach(std::integer_sequence<int, Before...>) {
    return std::array{&Widen<Before + 1>...};
  }
  static constexpr auto kWiden = WidenEach(std::make_integer_sequence<int, Panel>());

  const T* packed_;
  std::int64_t whole_;
  std::int64_t k_;
  const T* rest_;
};

template <class T>
using TileFunction = void (*)(std::int64_t k, const T* a, const T* b, T* c, std::int64_t ldc,
                              T alpha);

template <class T, int Conjugation>
class Block {
  static constexpr int kGroups = TileShape<T>::kGroups;
  static constexpr int kRows = TileShape<T>::kRows;
  static constexpr int kColumns = TileShape<T>::kColumns;

 public:
  static void Add(std::int64_t k, const T* packedA, const T* packedB, T* c, std::int64_t ldc,
                  std::int64_t m, std::int64_t n, T alpha) {
    using LinesOfA = TileLines<T, GemmTraits<T>::kMr, kRows, Rows<T>::kCount>;
    using LinesOfB = TileLines<T, GemmTraits<T>::kNr, kColumns, 1>;
    const std::int64_t roomOfA = LinesOfA::Room(m, k);
    OnStack<T>(roomOfA + LinesOfB::Room(n, k), [=](T* room) {
      const LinesOfA a(packedA, m, k, room);
      const LinesOfB b(packedB, n, k, room + roomOfA);
      for (std::int64_t j = 0; j < n; j += kColumns) {
        const int columns = std::min<std::int64_t>(kColumns, n - j);
        for (std::int64_t i = 0; i < m; i += kRows) {
          const int rows = std::min<std::int64_t>(kRows, m - i);
          AddTile(rows, columns, k, a.From(i), b.From(j), c + i + j * ldc, ldc, alpha);
        }
      }
    });
  }

 private:
  static void AddTile(int rows, int columns, std::int64_t k, const T* a, const T* b, T* c,
                      std::int64_t ldc, T alpha) {
    const int groups = (rows + Rows<T>::kCount - 1) / Rows<T>::kCount;
    const TileFunction<T> add = kTiles[(groups - 1) * kColumns + columns - 1];
    if (rows == groups * Rows<T>::kCount) return add(k, a, b, c, ldc, alpha);

    // A tile writes whole groups of rows, so here it works on a copy, which repeats the last row.
    T copy[kRows * kColumns];
    for (int j = 0; j < columns; ++j) {
      std::fill_n(copy + j * kRows + (groups - 1) * Rows<T>::kCount, Rows<T>::kCount,
                  c[rows - 1 + j * ldc]);
    }
    CopyBlock(rows, columns, c, ldc, copy, kRows);
    add(k, a, b, copy, kRows, alpha);
    CopyBlock<T>(rows, columns, copy, kRows, c, ldc);
  }

  template <std::size_t... Shape>
  static constexpr std::array<TileFunction<T>, sizeof...(Shape)> Tiles(
      std::index_sequence<Shape...>) {
    return {&Tile<T, Shape / kColumns + 1, Shape % kColumns + 1, Conjugation>::Add...};
  }
  static constexpr auto kTiles = Tiles(std::make_index_sequence<kGroups * kColumns>());
};

}  // namespace

template <class T>
void GemmKernelDispatch(int conjugation, std::int64_t k, const T* packedA, const T* packedB, T* c,
                        std::int64_t ldc, std::int64_t m, std::int64_t n, T alpha, KernelSet set) {
  if constexpr (kIsComplex<T>) {
    static constexpr std::array kFcmla = {&Block<T, 0>::Add, &Block<T, 1>::Add, &Block<T, 2>::Add,
                                          &Block<T, 3>::Add};
    // No kernels are written for the extension: the others stand in for them.
    static constexpr std::array kSets = {kFcmla, kFcmla};
    kSets[set][conjugation](k, packedA, packedB, c, ldc, m, n, alpha);
  } else {
    Block<T, 0>::Add(k, packedA, packedB, c, ldc, m, n, alpha);
  }
}

#define QLAPACK_DEFINE(letter, T)                                                           \
  template void GemmKernelDispatch(int, std::int64_t, const T*, const T*, T*, std::int64_t, \
                                   std::int64_t, std::int64_t, T, KernelSet);
QLAPACK_DEFINE(h, Half)
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
