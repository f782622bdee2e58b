// The plane rotations that ?STEQR records while it iterates, and their application to Z.
//
// A sweep rotates a column with its neighbour, then that one with the next neighbour, and so on.
// The next sweep may follow one column behind, and so `kSweeps` sweeps go through Z as one wave:
// each column is loaded once, takes a rotation of every sweep, and is stored.
//
//     row t of a wave:   rotation t of sweep 0, t - 1 of sweep 1, t - 2 of sweep 2, ...
//
// Where a sweep has no rotation, because it is shorter or begins later, the identity stands.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/buffer.h"
#include "vectors/simd.h"

namespace qlapack {

/// Turns a column x and its neighbour y: x := c x - s y is ready for the next sweep, and
/// y := c y + s x for the next rotation of this one.
template <class R>
struct Rotation {
  R c;
  R s;
};

template <class R>
struct Wave {
  static constexpr int kSweeps = 5;

  int column;     ///< of Z, where the first sweep begins
  int direction;  ///< 1 or -1: the neighbour with which that column is rotated
  int length;     ///< rotations of the first sweep; the others lie within its columns
  int sweeps;
  Rotation<R>* rotations;

  int Rows() const { return length + kSweeps - 1; }
  std::int64_t Size() const { return std::int64_t{Rows()} * kSweeps; }  ///< rotations, all told
};

/// Where a sweep writes its rotations, one after the other.
template <class R>
class SweepRecorder {
 public:
  explicit SweepRecorder(Rotation<R>* first) : next_(first) {}
  explicit operator bool() const { return next_ != nullptr; }

  void Record(double c, double s) {
    *next_ = {static_cast<R>(c), static_cast<R>(s)};
    next_ += Wave<R>::kSweeps;
  }

 private:
  Rotation<R>* next_;
};

/// Sweeps that are applied to Z together.
template <class R>
class RotationBatch {
 public:
  void Clear(Rotation<R>* room, std::int64_t size) {
    room_ = room;
    end_ = room + size;
    count_ = 0;
  }

  /// Takes a sweep of `length` rotations that begins at a column; false when the batch is full.
  SweepRecorder<R> AddSweep(int column, int direction, int length);

  const Wave<R>* begin() const { return waves_; }
  const Wave<R>* end() const { return waves_ + count_; }

 private:
  static constexpr int kMostWaves = 64;

  Rotation<R>* room_;
  Rotation<R>* end_;
  int count_ = 0;
  Wave<R> waves_[kMostWaves];
};

/// The batches that are being recorded or applied; batch k takes the place of batch k - kWindow.
template <class R>
class RotationRing {
 public:
  static constexpr int kWindow = 3;

  /// The rotations of a batch for an n x n matrix: some waves over all columns.
  static std::int64_t BatchSize(int n) {
    return std::clamp(n / 100, 2, 32) * std::int64_t{n + Wave<R>::kSweeps} * Wave<R>::kSweeps;
  }
  /// Check IsAllocated().
  explicit RotationRing(int n)
      : size_(BatchSize(n)), room_(AllocateBuffer<Rotation<R>>(kWindow * size_ + kLanes<R>)) {}
  bool IsAllocated() const { return room_ != nullptr; }

  const RotationBatch<R>& operator[](int k) const { return batches_[k % kWindow]; }
  /// Batch k, without any sweep yet.
  RotationBatch<R>& Begin(int k) {
    RotationBatch<R>& batch = batches_[k % kWindow];
    batch.Clear(room_.get() + k % kWindow * size_, size_);
    return batch;
  }

 private:
  const std::int64_t size_;
  const Buffer<Rotation<R>> room_;  // with an end that is only read, in whole vectors
  RotationBatch<R> batches_[kWindow];
};

/// Some rows of Z while they are rotated, in a copy whose columns lie one after the other.
template <class R>
class StripeCopy {
 public:
  /// As many vectors as the registers hold of each column of a wave.
  static constexpr int kVectors = kVectorBytes == 32 ? 2 : 4;
  static constexpr int kRows = kVectors * kLanes<R>;

  /// The numbers in the copy for an n x n matrix.
  static constexpr std::int64_t Room(int n) { return (n + std::int64_t{2} * kMargin) * kRows; }
  explicit StripeCopy(R* room) : room_(room) {}

  /// Applies a batch to at most kRows rows of Z.
  void Rotate(const RotationBatch<R>& batch, R* z, std::int64_t ld, int rows) const;

 private:
  static constexpr int kMargin = Wave<R>::kSweeps - 1;

  R* room_;
};

}  // namespace qlapack
