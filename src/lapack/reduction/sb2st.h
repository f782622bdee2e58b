// The second stage of the reduction in two: a Hermitian band matrix becomes tridiagonal.
#pragma once

#include <cstdint>

#include "lapack/reduction/column_products.h"
#include "lapack/reduction/sb2st_graph.h"

namespace qlapack {

/// Bands are as wide as a multiple of this.
inline constexpr int kBandUnit = 8;

/// A lower band, by columns from the diagonal down. There are zeros wherever a bulge, a block at
/// the end of the matrix or a whole vector may reach beyond it: so each step is like all others.
/// Some elements above the diagonal have room, too, and may get any value.
template <class T>
class BandMatrix {
 public:
  BandMatrix(int n, int band, T* room) : n_(n), band_(band), data_(room) {}

  /// The elements that it takes; they have to be zero at first.
  static std::int64_t Room(int n, int band) { return (n + std::int64_t{band}) * Length(band); }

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

/// The reflectors of all sweeps, for those who want Q. That of step k of sweep s stands in column s
/// from row s + 1 + k * band on, with its tau in the place of the leading 1.
template <class T>
struct SweepReflectors {
  T* data;  ///< NULL if they aren't wanted
  std::int64_t ld;

  T* At(std::int64_t i, std::int64_t sweep) const { return data + i + sweep * ld; }
};

/// The elements that ChaseBulges needs.
template <class T>
std::int64_t RoomToChase(int band, const Sb2stDag& graph, int threads);

/// Reduces the band to its diagonal and the real elements below it.
template <class T>
void ChaseBulges(const BandMatrix<T>& a, Sb2stDag& graph, int threads,
                 const SweepReflectors<T>& reflectors, T* room);

}  // namespace qlapack
