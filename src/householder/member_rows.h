// The rows of some columns that one member of a team works on, always in whole vectors.
#pragma once

#include <algorithm>
#include <cstdint>

#include "tiles/view.h"
#include "vectors/elements.h"

namespace qlapack {

/// So many rows are worked on at a time: the reflectors of a leaf stay in the first cache there,
/// and long sums are made of short ones.
inline constexpr int kRowsAtOnce = 512;

/// Whole vectors of rows; element (i, j) of the matrix is a[i + j * ld].
template <class T>
struct RowPiece {
  T* a;
  std::int64_t ld;
  std::int64_t begin;
  std::int64_t end;

  T* At(std::int64_t j) const { return a + begin + j * ld; }
  std::int64_t Count() const { return end - begin; }
};

/// Rows are numbered as in the matrix. The last ones, if they don't fill a vector, are worked on in
/// a copy with zeros behind them. At most `MostSums` numbers are added up at a time.
template <class T, int MostSums>
class MemberRows {
  using R = Real<T>;

 public:
  /// `copy` has room for a vector of each column.
  MemberRows(const View<T>& a, Range mine, T* copy)
      : a_(a), mine_(mine), wholeEnd_(mine.end - mine.Count() % kElements<T>), copy_(copy) {
    if (wholeEnd_ == mine_.end) return;
    std::fill_n(copy_, kElements<T> * std::int64_t{a_.columns}, T(0));
    ForCopied([](const T& inMatrix, T& copied) { copied = inMatrix; });
  }
  /// Brings what was worked on in the copy back to the matrix.
  void Finish() const {
    ForCopied([](T& inMatrix, const T& copied) { inMatrix = copied; });
  }

  T* At(std::int64_t i, std::int64_t j) const {
    return i < wholeEnd_ ? a_.data + i + j * a_.ld : copy_ + i - wholeEnd_ + j * kElements<T>;
  }

  /// Calls work(piece) for all rows from the vector on that has row `first`.
  template <class Work>
  void ForPieces(std::int64_t first, Work work) const {
    for (std::int64_t i = BeginFrom(first); i < wholeEnd_; i += kRowsAtOnce) {
      work(RowPiece<T>{a_.data, a_.ld, i, std::min(i + kRowsAtOnce, wholeEnd_)});
    }
    if (wholeEnd_ < mine_.end) {
      work(RowPiece<T>{copy_ - wholeEnd_, kElements<T>, wholeEnd_, wholeEnd_ + kElements<T>});
    }
  }

  /// Adds up what add(piece, sums) gives for them: `count` numbers.
  template <class Add>
  void AddUp(std::int64_t first, int count, T* totals, Add add) const {
    const std::int64_t begin = BeginFrom(first);
    if (wholeEnd_ == mine_.end && wholeEnd_ - begin <= kRowsAtOnce) {
      return add(RowPiece<T>{a_.data, a_.ld, begin, wholeEnd_}, totals);
    }
    // What each addition loses is added in the end: so a million rows do no harm.
    T lost[MostSums];
    std::fill_n(totals, count, T(0));
    std::fill_n(lost, count, T(0));
    ForPieces(first, [&](const RowPiece<T>& rows) {
      alignas(64) T sums[MostSums];
      add(rows, sums);
      for (int i = 0; i < count; ++i) {
        const T total = totals[i] + sums[i];
        lost[i] += sums[i] - (total - totals[i]);
        totals[i] = total;
      }
    });
    for (int i = 0; i < count; ++i) totals[i] += lost[i];
  }

  /// The largest part of an element of column j, from row `first` on; NaN counts nothing.
  R LargestPart(std::int64_t first, int j) const {
    R largest = 0;
    ForElements(first, j, [&](const T& x) { largest = std::max(largest, Abs1(x)); });
    return largest;
  }
  /// The same for the whole column, without leaving the vectors.
  R LargestPart(int j) const {
    Wide<R> largest = {};
    ForPieces(0, [&](const RowPiece<T>& rows) {
      for (std::int64_t i = 0; i < rows.Count(); i += kElements<T>) {
        largest = Larger<R>(AbsoluteValues<R>(LoadElements(rows.At(j) + i)), largest);
      }
    });
    return LargestLane<R>(largest)[0];
  }

  void Multiply(std::int64_t first, int j, R factor) const {
    ForElements(first, j, [&](T& x) { x *= factor; });
  }

 private:
  std::int64_t BeginFrom(std::int64_t first) const {
    return std::max(mine_.begin, first / kElements<T> * kElements<T>);
  }
  template <class Work>
  void ForElements(std::int64_t first, int j, Work work) const {
    for (std::int64_t i = std::max(first, mine_.begin); i < mine_.end; ++i) work(*At(i, j));
  }
  template <class Work>
  void ForCopied(Work work) const {
    for (std::int64_t i = wholeEnd_; i < mine_.end; ++i) {
      for (int j = 0; j < a_.columns; ++j) work(a_.data[i + j * std::int64_t{a_.ld}], *At(i, j));
    }
  }

  const View<T> a_;
  const Range mine_;
  const std::int64_t wholeEnd_;  ///< the rows from here on are in the copy
  T* const copy_;
};

}  // namespace qlapack
