// Lines of a matrix, columns or those of its adjoint, in the form that the processor's vectors like
// best: row by row.
#pragma once

#include <algorithm>
#include <cstdint>

#include "tiles/view.h"
#include "vectors/elements.h"
#include "vectors/vector_tile.h"

namespace qlapack {

/// B := A for up to `Width` rows.
template <int Width, class T>
void CopyShortColumns(int rows, int columns, const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  for (std::int64_t j = 0; j < columns; ++j) {
    rows == Width ? std::copy_n(a + j * lda, Width, b + j * ldb)
                  : std::copy_n(a + j * lda, rows, b + j * ldb);
  }
}

/// Copies the rows of C, each to a row of `Width` elements. What is missing there is zero.
template <int Width, class T>
void ReadRows(const View<const T>& c, T* rows) {
  if (c.columns < Width) std::fill_n(rows, std::int64_t{c.rows} * Width, T(0));
  c.isAdjoint ? CopyShortColumns<Width>(c.columns, c.rows, c.data, c.ld, rows, Width)
              : TransposeBlock<T, kVectorBytes>(c.rows, c.columns, c.data, c.ld, rows, Width);
}

template <int Width, class T>
void WriteRows(const T* rows, const View<T>& c) {
  c.isAdjoint ? CopyShortColumns<Width>(c.columns, c.rows, rows, Width, c.data, c.ld)
              : TransposeBlock<T, kVectorBytes>(c.columns, c.rows, rows, Width, c.data, c.ld);
}

/// Some lines of C on their way past the groups, row by row. They are read as the first group gets
/// to them and written as the last one leaves them: so the memory is at work beside the processor.
template <class T, int Vectors>
class Strip {
 public:
  static constexpr int kWidth = Vectors * kElements<T>;

  Strip() = default;
  /// If they pass only once, those that lie so already stay where they are.
  Strip(const View<T>& c, T* rows, bool passOnce) : c_(c), rows_(rows), step_(kWidth) {
    if (!passOnce || !c.isAdjoint || c.columns < kWidth) return;
    rows_ = c.data, step_ = c.ld;
    read_ = written_ = c.rows;
    // No processor fetches short pieces of rows ahead that lie far apart.
    constexpr int kAhead = 8 * kWidth;
    for (int i = 0; i < c.rows; ++i) FetchBlock(kWidth, 1, Row(i) + kAhead, 0);
  }

  /// Begins with the columns of the identity from number `first` on instead.
  void BecomeIdentity(int first) {
    std::fill_n(rows_, std::int64_t{c_.rows} * kWidth, T(0));
    for (int line = 0; line < c_.columns; ++line) *(Row(first + line) + line) = 1;
    read_ = c_.rows;
  }

  T* Row(std::int64_t i) const { return rows_ + i * step_; }
  std::int64_t Step() const { return step_; }

  void ReadTo(int end) {
    if (end > read_) ReadRows<kWidth, T>(c_.Block(read_, 0, end - read_, c_.columns), Row(read_));
    read_ = std::max(end, read_);
  }
  void WriteTo(int end) {
    if (end > written_) {
      WriteRows<kWidth>(Row(written_), c_.Block(written_, 0, end - written_, c_.columns));
    }
    written_ = std::max(end, written_);
  }

 private:
  View<T> c_;
  T* rows_;
  std::int64_t step_;
  int read_ = 0;
  int written_ = 0;
};

}  // namespace qlapack
