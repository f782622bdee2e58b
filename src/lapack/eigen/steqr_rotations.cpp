#include "lapack/eigen/steqr_rotations.h"

#include <limits>

#include "gemm/registers.h"
#include "threads/threads.h"

namespace qlapack {

template <class R>
SweepRecorder<R> RotationBatch<R>::AddSweep(int column, int direction, int length) {
  constexpr int kSweeps = Wave<R>::kSweeps;
  if (count_ > 0) {
    Wave<R>& wave = waves_[count_ - 1];
    const int row = (column - wave.column) * wave.direction;
    if (wave.sweeps < kSweeps && direction == wave.direction && row >= 0 &&
        row + length <= wave.length) {
      const int sweep = wave.sweeps++;
      return SweepRecorder<R>(wave.rotations + std::int64_t{row + sweep} * kSweeps + sweep);
    }
  }
  Rotation<R>* const first =
      count_ == 0 ? room_ : waves_[count_ - 1].rotations + waves_[count_ - 1].Size();
  const Wave<R> wave = {column, direction, length, 1, first};
  if (count_ == kMostWaves || wave.Size() > end_ - first) return SweepRecorder<R>(nullptr);
  std::fill_n(first, wave.Size(), Rotation<R>{1, 0});
  waves_[count_++] = wave;
  return SweepRecorder<R>(first);
}

template <class R>
void Panel<R>::Rotate(const Wave<R>& wave) const {
  constexpr int kSweeps = Wave<R>::kSweeps;
  const std::int64_t step = wave.direction * kRows;
  R* neighbour = Column(wave.column + wave.direction);
  const auto* rotations = reinterpret_cast<const R*>(wave.rotations);

  Wide<R> columns[kSweeps][kVectors];  // that each sweep will rotate next
  const auto forEachColumn = [&](auto work) {
    Unroll<kSweeps>([&](auto k) {
      Unroll<kVectors>(
          [&](auto i) { work(columns[k][i], neighbour - (k + 1) * step + i * kLanes<R>); });
    });
  };
  forEachColumn([](Wide<R>& x, const R* place) { x = Load(place); });
  for (int row = wave.Rows(); row > 0; --row, neighbour += step, rotations += 2 * kSweeps) {
    const Factors<R, 2 * kSweeps> factors(rotations);
    Wide<R> y[kVectors];
    Unroll<kVectors>([&](auto i) { y[i] = Load(neighbour + i * kLanes<R>); });
    Unroll<kSweeps>([&](auto k) {
      const Wide<R> c = factors.template Get<2 * k>();
      const Wide<R> s = factors.template Get<2 * k + 1>();
      Unroll<kVectors>([&](auto i) {
        // Products of x come first, so the column that stays also keeps its register.
        Wide<R>& x = columns[k][i];
        const Wide<R> ready = Fma(-s, y[i], c * x);
        x = Fma(c, y[i], s * x);
        y[i] = ready;
      });
    });
    Unroll<kVectors>([&](auto i) { Store(neighbour - kSweeps * step + i * kLanes<R>, y[i]); });
  }
  forEachColumn([](const Wide<R>& x, R* place) { Store(place, x); });
}

namespace {

/// Nearly always a whole panel, whose size the compiler knows.
template <class R>
void Copy(const R* from, int rows, R* to) {
  if (rows == Panel<R>::kRows) {
    std::copy_n(from, Panel<R>::kRows, to);
  } else {
    std::copy_n(from, rows, to);
  }
}

/// The columns that a batch touches.
template <class R>
Range ColumnsOf(const RotationBatch<R>& batch) {
  Range columns = {std::numeric_limits<int>::max(), 0};
  for (const Wave<R>& wave : batch) {
    const std::int64_t first = wave.column;
    const std::int64_t last = first + wave.direction * wave.length;
    columns.begin = std::min({columns.begin, first, last});
    columns.end = std::max({columns.end, first + 1, last + 1});
  }
  return columns;
}

}  // namespace

template <class R>
void Panel<R>::Rotate(const RotationBatch<R>& batch, R* z, std::int64_t ld, int rows) const {
  if (batch.begin() == batch.end()) return;
  const Range columns = ColumnsOf(batch);
  // The identities at both ends of a wave reach into the margins: zeros stay zeros.
  std::fill(Column(columns.begin - kMargin), Column(columns.begin), R(0));
  std::fill(Column(columns.end), Column(columns.end + kMargin), R(0));
  for (std::int64_t j = columns.begin; j < columns.end; ++j) Copy(z + j * ld, rows, Column(j));
  for (const Wave<R>& wave : batch) Rotate(wave);
  for (std::int64_t j = columns.begin; j < columns.end; ++j) Copy(Column(j), rows, z + j * ld);
}

template class RotationBatch<float>;
template class RotationBatch<double>;
template class Panel<float>;
template class Panel<double>;

}  // namespace qlapack
