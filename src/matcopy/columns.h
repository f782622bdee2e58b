#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "matcopy/element_rule.h"
#include "threads/crew.h"

namespace qlapack {

/// A column-major matrix to be copied.
template <class T>
struct CopySource {
  std::int64_t rows;
  std::int64_t cols;
  const T* data;
  std::ptrdiff_t ld;

  /// Whether there are elements enough for several threads.
  bool IsLarge() const { return rows * cols > 4096; }
};

/// Cuts 0, ..., extent - 1 into tiles.
struct Tiling {
  std::int64_t extent;
  std::int64_t edge;
  std::int64_t least = 1;  ///< less than this at the end is no tile, but goes with the last one

  std::int64_t Count() const { return (extent - least + edge) / edge; }
  Range operator[](std::int64_t tile) const {
    const std::int64_t end = (tile + 1) * edge;
    return {tile * edge, end + least > extent ? extent : end};
  }
};

/// B := rule(A), element by element. B may be A itself.
template <class T, class Rule>
void CopyColumns(const CopySource<T>& a, Rule rule, T* b, std::ptrdiff_t ldb, const Crew& crew) {
  crew.ShareColumns(a.IsLarge(), a.cols, [&](Range columns) {
    for (std::int64_t j = columns.begin; j < columns.end; ++j) {
      const T* from = a.data + j * a.ld;
      if constexpr (kIsComplex<T> && std::is_same_v<Rule, Move<T, false>>) {
        std::copy_n(from, a.rows, b + j * ldb);  // otherwise they are copied one by one
      } else {
        std::transform(from, from + a.rows, b + j * ldb, rule);
      }
    }
  });
}

}  // namespace qlapack
