// The second stage of the reduction in two: a Hermitian band matrix becomes tridiagonal.
#pragma once

#include <cstdint>

#include "lapack/reduction/column_products.h"
#include "lapack/reduction/sb2st_graph.h"

namespace qlapack {

/// So many columns may be read and written as one, also behind those of a step. So a band is at
/// least as wide, unless it is the whole matrix.
inline constexpr int kBandUnit = 8;

/// A lower band, by columns from the diagonal down. There are zeros wherever a bulge, a group of
/// columns or a whole vector may reach beyond it. Some elements above the diagonal have room, too,
/// and may get any value.
template <class T>
class BandMatrix {
 public:
  BandMatrix(int n, int band, T* room) : n_(n), band_(band), data_(room) {}

  /// The elements that it takes; they have to be zero at first.
  static std::int64_t Room(int n, int band) { return (n + std::int64_t{kBandUnit}) * Length(band); }

  int Order() const { return n_; }
  int Band() const { return band_; }
  /// How far neighbours in a row lie apart.
  std::int64_t Stride() const { return Length(band_) - 1; }
  T* At(std::int64_t i, std::int64_t j) const { return data_ + i + j * Stride(); }

 private:
  static std::int64_t Length(int band) { return 2 * band + kElements<T> + kBandUnit; }

  const int n_;
  const int band_;
  T* const data_;
};

/// Where the sweeps leave their reflectors. That of step k of sweep s stands in a column of n
/// elements, from row s + 1 + k * band on. Either each sweep has a column of its own, and the taus
/// are an n x steps matrix; or the sweeps take two columns in turns, and two more for the taus.
template <class T>
struct SweepReflectors {
  bool keepsAll;
  std::int64_t n;
  std::int64_t band;
  T* vectors;
  T* taus;

  T* Vector(int sweep, int step) const { return vectors + Place(sweep, step); }
  T& Tau(int sweep, int step) const {
    return taus[keepsAll ? sweep + step * n : Place(sweep, step)];
  }

 private:
  std::int64_t Place(int sweep, int step) const {
    return sweep + 1 + step * band + (keepsAll ? sweep : sweep % 2) * n;
  }
};

/// The elements that ChaseBulges needs.
template <class T>
std::int64_t RoomToChase(int band, const Sb2stDag& graph, int threads);

/// Reduces the band to its diagonal and the real elements below it.
template <class T>
void ChaseBulges(const BandMatrix<T>& a, Sb2stDag& graph, int threads,
                 const SweepReflectors<T>& reflectors, T* room);

}  // namespace qlapack
