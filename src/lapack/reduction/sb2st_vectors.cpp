// The reflectors that neighbouring sweeps made in the same step overlap, but for a row each:
//
//       sweep 0  1  2
//             1               They form a block V, and their product is I - V T V^H.
//             x  1
//             x  x  1         Reflectors of the same sweep have no rows in common. So a group of
//             x  x  x         sweeps is applied block by block, from the last step to the first.
//                x  x
//                   x

#include "lapack/reduction/sb2st_vectors.h"

#include "householder/block_reflector.h"

namespace qlapack {
namespace {

template <class T>
class Sweeps {
 public:
  Sweeps(int n, int band, int groupWidth, const SweepReflectors<T>& reflectors, T* room)
      : n_(n), band_(band), width_(groupWidth), reflectors_(reflectors), room_(room) {}

  int Groups() const { return (n_ - 1 + width_ - 1) / width_; }

  /// The elements of a block V.
  static std::int64_t BlockSize(int band, int groupWidth) {
    return std::int64_t{band + groupWidth} * groupWidth;
  }
  /// Two groups are in memory at a time: one that is applied, and the next one.
  static std::int64_t RoomForBlocks(int n, int band, int groupWidth) {
    return 4 * BlockSize(band, groupWidth) * (n / band + 1);
  }
  static std::int64_t RoomToPrepare(int band, int groupWidth) {
    return 2 * BlockSize(band, groupWidth) + (groupWidth + std::int64_t{1}) * groupWidth;
  }

  /// Makes a share of a group's blocks ready for products.
  void Prepare(int group, int share, int shares, T* room) const {
    for (int k = share; k < Steps(group); k += shares) Prepare(BlockAt(group, k), room);
  }

  /// Q := Q H for all of the group's reflectors H, and some rows of Q.
  void Apply(int group, const View<T>& q, T* room) const {
    for (int k = Steps(group) - 1; k >= 0; --k) {
      const Block block = BlockAt(group, k);
      const auto& [sweep, begin, rows, columns, vt, v] = block;
      const View<T> touched = q.Block(0, begin, q.rows, rows);
      const View<T> product = {room, q.rows, columns, q.rows};
      Multiply(1, touched, View<const T>{vt, rows, columns, rows, false, kPackedB}, 0, product);
      SubtractProduct(product, View<const T>{v, columns, rows, rows, true, kPackedB}, touched);
    }
  }

 private:
  struct Block {
    int sweep;  ///< the first one
    int begin;  ///< the first row of its reflector
    int rows;
    int columns;
    T* vt;          ///< V T, packed as a right factor
    T* adjointOfV;  ///< V^H, likewise
  };

  int Steps(int group) const { return StepsOfSweep(n_ - 1 - group * width_, band_); }

  Block BlockAt(int group, int k) const {
    const int sweep = group * width_;
    const int begin = sweep + 1 + k * band_;
    const int rows = std::min(band_ + width_ - 1, n_ - begin);
    const int columns = std::min(width_, rows);
    const int parity = group % 2;
    const std::int64_t size = BlockSize(band_, width_);
    T* const room = room_ + (2 * k + parity) * 2 * size;
    return {sweep, begin, rows, columns, room, room + size};
  }

  void Prepare(const Block& block, T* room) const {
    const auto& [sweep, begin, rows, columns, packedVt, packedV] = block;
    const View<T> v = {room, rows, columns, rows};
    const View<T> vt = {room + BlockSize(band_, width_), rows, columns, rows};
    const View<T> t = {vt.data + BlockSize(band_, width_), columns, columns, columns};
    T* const taus = t.data + width_ * width_;
    const int step = (begin - sweep - 1) / band_;
    std::fill_n(v.data, std::int64_t{rows} * columns, T(0));
    for (int j = 0; j < columns; ++j) {
      T* const first = v.data + j + std::int64_t{j} * rows;
      std::copy_n(reflectors_.Vector(sweep + j, step), std::min(band_, rows - j), first);
      taus[j] = reflectors_.Tau(sweep + j, step);
    }
    FormT(rows, columns, v.data, taus, false, t.data);
    Multiply(1, v, t, 0, vt);
    PackRightFactor(vt, vt, packedVt);
    PackRightFactor(v.Adjoint(), vt, packedV);
  }

  const int n_;
  const int band_;
  const int width_;
  const SweepReflectors<T> reflectors_;
  T* const room_;
};

template <class T>
std::int64_t RoomOfShare(int n, int band, int groupWidth, int shares) {
  const std::int64_t rows = n / shares + 2 * GemmRegisterBlockM<T>();
  return std::max(Sweeps<T>::RoomToPrepare(band, groupWidth), rows * groupWidth);
}

}  // namespace

template <class T>
std::int64_t RoomForSweeps(int n, int band, int groupWidth, int threads) {
  return Sweeps<T>::RoomForBlocks(n, band, groupWidth) +
         threads * RoomOfShare<T>(n, band, groupWidth, threads);
}

template <class T>
void MultiplyBySweeps(const View<T>& q, const SweepReflectors<T>& reflectors, int band,
                      int groupWidth, int threads, SharedSteps& steps, T* room) {
  const int n = q.columns;
  const Sweeps<T> sweeps(n, band, groupWidth, reflectors, room);
  T* const roomOfShares = room + Sweeps<T>::RoomForBlocks(n, band, groupWidth);
  const auto roomOf = [&](int share) {
    return roomOfShares + share * RoomOfShare<T>(n, band, groupWidth, threads);
  };
  OnWorkers(threads, [&](int member, int members) {
    auto next = steps.For(member, members);
    next([&](int share) { sweeps.Prepare(0, share, threads, roomOf(share)); });
    for (int group = 0; group < sweeps.Groups(); ++group) {
      next([&](int share) {
        if (group + 1 < sweeps.Groups()) {
          sweeps.Prepare(group + 1, share, threads, roomOf(share));
        }
        const Range rows = ShareInUnits(n, GemmRegisterBlockM<T>(), threads, share);
        sweeps.Apply(group, q.Block(rows.begin, 0, rows.Count(), n), roomOf(share));
      });
    }
  });
}

#define QLAPACK_DEFINE(letter, T)                                                          \
  template std::int64_t RoomForSweeps<T>(int, int, int, int);                              \
  template void MultiplyBySweeps(const View<T>&, const SweepReflectors<T>&, int, int, int, \
                                 SharedSteps&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
