#pragma once

#include <algorithm>

#include "tiles/view.h"

namespace qlapack {

/// A triangle in tiles of order nb, the last ones of half that order if they aren't small: so fewer
/// threads wait at the end. It is always seen as an upper one: a lower triangle L as L^H.
template <class T>
class UpperTiles {
 public:
  UpperTiles(Triangle triangle, int n, T* a, int lda, int nb)
      : a_{a, n, n, lda, triangle == Triangle::Lower},
        whole_(std::max(0, (n - 1) / nb - 2)),
        nb_(nb),
        last_(nb >= 96 ? nb / 2 : nb) {}

  int Blocks() const { return whole_ + (a_.rows - whole_ * nb_ + last_ - 1) / last_; }
  /// The first row of block row i, or where the one before ends.
  int Begin(int i) const {
    return std::min(a_.rows, std::min(i, whole_) * nb_ + std::max(0, i - whole_) * last_);
  }

  View<T> At(int i, int j) const { return At(i, 1, j); }
  /// Some tiles of a block column as one, from row i on.
  View<T> At(int i, int count, int j) const {
    return a_.Block(Begin(i), Begin(j), Begin(i + count) - Begin(i), Begin(j + 1) - Begin(j));
  }

 private:
  const View<T> a_;
  const int whole_;  ///< how many block rows have tiles of order nb
  const int nb_;
  const int last_;
};

}  // namespace qlapack
