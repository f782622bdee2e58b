#pragma once

#include <algorithm>

#include "frame/buffer.h"
#include "frame/collisions.h"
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

  bool IsAdjoint() const { return a_.isAdjoint; }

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

/// The tiles beside the diagonal while they are worked on: copies if the columns of the matrix
/// collide, else where they are stored.
template <class T>
class WorkTiles {
 public:
  WorkTiles(const UpperTiles<T>& tiles, int lda)
      : tiles_(tiles), copy_(DoesCopyPay(lda) ? AllocateBuffer<T>(Size()) : nullptr) {}

  /// If not, or when memory is short, these tiles are those of the matrix.
  bool AreCopied() const { return copy_ != nullptr; }

  View<T> At(int i, int j) const { return At(i, 1, j); }
  /// Some tiles of a block column as one, from row i on.
  View<T> At(int i, int count, int j) const {
    if (!AreCopied()) return tiles_.At(i, count, j);
    const View<T> column = {copy_.get() + PlaceOf(j), tiles_.Begin(j), Width(j), Ld(j),
                            tiles_.IsAdjoint()};
    const int first = tiles_.Begin(i);
    return column.Block(first, 0, tiles_.Begin(i + count) - first, column.columns);
  }

 private:
  /// Beyond that size memory is new to the process in every call, which takes longer than it saves.
  static constexpr std::int64_t kReusedBytes = 24 * 1024 * 1024;

  std::int64_t Size() const { return PlaceOf(tiles_.Blocks()); }
  bool DoesCopyPay(int lda) const {
    return DoColumnsCollide<T>(lda) && Size() * sizeof(T) < kReusedBytes;
  }

  int Width(int j) const { return tiles_.Begin(j + 1) - tiles_.Begin(j); }
  int Ld(int j) const { return SpacedColumns<T>(tiles_.IsAdjoint() ? Width(j) : tiles_.Begin(j)); }

  /// Where a block column begins: behind those before, each of which ends above its diagonal.
  std::int64_t PlaceOf(int j) const {
    std::int64_t place = 0;
    for (int i = 0; i < j; ++i) {
      place += std::int64_t{Ld(i)} * (tiles_.IsAdjoint() ? tiles_.Begin(i) : Width(i));
    }
    return place;
  }

  const UpperTiles<T>& tiles_;
  const Buffer<T> copy_;
};

}  // namespace qlapack
