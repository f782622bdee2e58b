// The pivots of a few columns, one after the other.
#pragma once

#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// A few columns, whose pivots begin on the diagonal. They are factored in as many steps and one
/// more, in each of which every share of the rows has its part.
template <class T>
class LuStrip {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;

 public:
  LuStrip(const LuPanel<T>& matrix, Range columns, int shareCount, LuShare<T>* shares)
      : x_(matrix.a + columns.begin * matrix.lda),
        ldx_(matrix.lda),
        first_(columns.begin),
        width_(columns.Count()),
        ipiv_(matrix.ipiv + first_),
        shareCount_(shareCount),
        shares_(shares) {}

  /// Step j puts row j - 1 of U in its place, and looks for the next one among the rows `mine`.
  void Do(int j, int share, Range mine) const;

 private:
  /// The size of the largest element of a column, and some rows among which it is.
  struct Largest {
    R size = -1;
    Range rows = {0, 0};
  };

  T* At(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }
  /// The first of a share's rows below so many pivots.
  std::int64_t FirstBelow(int pivots, Range mine) const {
    return std::max<std::int64_t>(first_ + pivots, mine.begin);
  }

  Largest Pass(int known, LuShare<T>& its, Range mine, T scale) const;
  template <int Known, bool HasNext>
  Largest Pass(LuShare<T>& its, Range mine, T scale) const;
  bool DivideByTiny(int j, Range mine, T pivot) const;

  void Offer(int j, int share, Range mine, const Largest& largest) const;
  void Choose(int j, LuShare<T>& its, Range mine) const;

  T* const x_;
  const std::int64_t ldx_;
  const int first_;  ///< column, and row with a pivot
  const int width_;
  int* const ipiv_;
  const int shareCount_;
  LuShare<T>* const shares_;
};

}  // namespace qlapack
