#pragma once

#include <algorithm>

#include "tiles/view.h"

namespace qlapack {

/// A triangle in tiles of order nb, of which the last may be smaller. It is always seen as an upper
/// one: a lower triangle L as L^H.
template <class T>
class UpperTiles {
 public:
  UpperTiles(Triangle triangle, int n, T* a, int lda, int nb)
      : a_{a, n, n, lda, triangle == Triangle::Lower}, nb_(nb) {}

  int Blocks() const { return (a_.rows + nb_ - 1) / nb_; }
  int Order(int i) const { return std::min(nb_, a_.rows - i * nb_); }

  View<T> At(int i, int j) const { return At(i, 1, j); }
  /// Some tiles of a block column as one, from row i on. Only a single one may be the last row's.
  View<T> At(int i, int count, int j) const {
    return a_.Block(std::int64_t{i} * nb_, std::int64_t{j} * nb_,
                    count == 1 ? Order(i) : count * nb_, Order(j));
  }

 private:
  const View<T> a_;
  const int nb_;
};

}  // namespace qlapack
