#pragma once

namespace qlapack {

/// How a factorization by block columns is cut: the number of threads that suits it, at most those
/// available, and the width of a block column.
struct QrfTuning {
  int threads;
  int blockSize;
};

/// Measured settings for matrices of m rows.
template <class T>
QrfTuning QrfTune(int m, int threads);

}  // namespace qlapack
