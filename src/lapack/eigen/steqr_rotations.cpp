/*
 * Packs sweeps of plane rotations into waves of up to five, and applies a batch of waves to a few
 * rows of Z. AddSweep reserves the slots and returns a recorder that fills them, so a batch may be
 * applied only after its sweeps are recorded. StripeCopy::Rotate then copies the touched columns
 * into its room, runs the waves over them in order and copies them back. It only reads the batch,
 * so threads can share one if each has its own rows and room.
 */
#include "lapack/eigen/steqr_rotations.h"

#include <limits>

#include "gemm/registers.h"
#include "threads/threads.h"

namespace qlapack {

template <class R>
SweepRecorder<R> RotationBatch<R>::AddSweep(int column, int direction, int length) {
  constexpr int kSweeps = Wave<R>::kSweeps;
  // Only the last wave may take the sweep: rotations don't commute, so it must not get ahead of
  // sweeps in later waves.
  if (count_ > 0) {
    Wave<R>& wave = waves_[count_ - 1];
    const int row = (column - wave.column) * wave.direction;
    if (wave.sweeps < kSweeps && direction == wave.direction && row >= 0 &&
        row + length <= wave.length) {
      const int sweep = wave.sweeps++;
      // Sweep k runs k rows late. For example, sweep 1 beginning 2 columns into the wave starts in
      // row 3, at slot 3 * 5 + 1 = 16.
      return SweepRecorder<R>(wave.rotations + std::int64_t{row + sweep} * kSweeps + sweep);
    }
  }
  Rotation<R>* const first =
      count_ == 0 ? room_ : waves_[count_ - 1].rotations + waves_[count_ - 1].Size();
  const Wave<R> wave = {column, direction, length, 1, first};
  if (count_ == kMostWaves || wave.Size() > end_ - first) return SweepRecorder<R>(nullptr);
  // A recorder writes only its own slots, so the identities must be there before any sweep is
  // recorded.
  std::fill_n(first, wave.Size(), Rotation<R>{1, 0});
  waves_[count_++] = wave;
  return SweepRecorder<R>(first);
}

namespace {

/// A copy of some rows, whose columns have `Vectors` vectors.
template <class R, int Vectors>
struct Columns {
  static constexpr int kRows = Vectors * kLanes<R>;

  R* first;

  R* operator[](std::int64_t j) const { return first + j * kRows; }
  void Rotate(const Wave<R>& wave) const;
};

template <class R, int Vectors>
void Columns<R, Vectors>::Rotate(const Wave<R>& wave) const {
  constexpr int kSweeps = Wave<R>::kSweeps;
  const std::int64_t step = wave.direction * kRows;
  R* neighbour = (*this)[wave.column + wave.direction];
  const auto* rotations = reinterpret_cast<const R*>(wave.rotations);

  Wide<R> columns[kSweeps][Vectors];  // that each sweep will rotate next
  // Sweep k holds the column k + 1 places behind `neighbour`. This is true before the first row
  // and after the last, so the same places serve to load and to store.
  const auto forEachColumn = [&](auto work) {
    Unroll<kSweeps>([&](auto k) {
      Unroll<Vectors>(
          [&](auto i) { work(columns[k][i], neighbour - (k + 1) * step + i * kLanes<R>); });
    });
  };
  forEachColumn([](Wide<R>& x, const R* place) { x = Load(place); });
  for (int row = wave.Rows(); row > 0; --row, neighbour += step, rotations += 2 * kSweeps) {
    const Factors<R, 2 * kSweeps> factors(rotations);
    Wide<R> y[Vectors];
    Unroll<Vectors>([&](auto i) { y[i] = Load(neighbour + i * kLanes<R>); });
    Unroll<kSweeps>([&](auto k) {
      const Wide<R> c = factors.template Get<2 * k>();
      const Wide<R> s = factors.template Get<2 * k + 1>();
      Unroll<Vectors>([&](auto i) {
        // Products of x come first, so the column that stays also keeps its register.
        Wide<R>& x = columns[k][i];
        const Wide<R> ready = Fma(-s, y[i], c * x);
        x = Fma(c, y[i], s * x);
        y[i] = ready;
      });
    });
    // Having passed through all five sweeps, y is now the column that the last sweep held, five
    // places behind `neighbour`.
    Unroll<Vectors>([&](auto i) { Store(neighbour - kSweeps * step + i * kLanes<R>, y[i]); });
  }
  forEachColumn([](const Wide<R>& x, R* place) { Store(place, x); });
}

/// The columns that a batch touches.
template <class R>
Range ColumnsOf(const RotationBatch<R>& batch) {
  Range columns = {std::numeric_limits<int>::max(), 0};
  for (const Wave<R>& wave : batch) {
    const std::int64_t first = wave.column;
    // A wave of `length` rotations touches length + 1 columns: from column 9 in direction -1, 4
    // rotations touch 5 to 9, which gives the range 5 to 10.
    const std::int64_t last = first + wave.direction * wave.length;
    columns.begin = std::min({columns.begin, first, last});
    columns.end = std::max({columns.end, first + 1, last + 1});
  }
  return columns;
}

/// Rows that don't fill the copy are followed by zeros.
template <int Vectors, class R>
void RotateRows(const RotationBatch<R>& batch, R* z, std::int64_t ld, int rows, R* room) {
  constexpr int kMargin = Wave<R>::kSweeps - 1;
  constexpr int kRows = Vectors * kLanes<R>;
  const Columns<R, Vectors> columns = {room + kMargin * kRows};
  const Range range = ColumnsOf(batch);
  const auto copy = [rows](const R* from, R* to) {
    if (rows == kRows) {  // nearly always; the compiler knows the size
      std::copy_n(from, kRows, to);
    } else {
      for (int i = 0; i < rows; ++i) to[i] = from[i];
    }
  };
  // The identities at both ends of a wave reach into the margins: zeros stay zeros.
  std::fill(columns[range.begin - kMargin], columns[rows == kRows ? range.begin : range.end], R(0));
  // Leftover infinities or NaNs here would spread even through an identity, as 0 times either is
  // NaN.
  std::fill(columns[range.end], columns[range.end + kMargin], R(0));
  for (std::int64_t j = range.begin; j < range.end; ++j) copy(z + j * ld, columns[j]);
  for (const Wave<R>& wave : batch) columns.Rotate(wave);
  for (std::int64_t j = range.begin; j < range.end; ++j) copy(columns[j], z + j * ld);
}

}  // namespace

template <class R>
void StripeCopy<R>::Rotate(const RotationBatch<R>& batch, R* z, std::int64_t ld, int rows) const {
  // Without a wave the range of columns would be inverted, from the largest int to 0.
  if (batch.begin() == batch.end()) return;
  if (rows <= kLanes<R>) {
    RotateRows<1>(batch, z, ld, rows, room_);
  } else if (rows <= 2 * kLanes<R>) {
    RotateRows<2>(batch, z, ld, rows, room_);
  } else {
    RotateRows<kVectors>(batch, z, ld, rows, room_);
  }
}

template class RotationBatch<float>;
template class RotationBatch<double>;
template class StripeCopy<float>;
template class StripeCopy<double>;

}  // namespace qlapack
