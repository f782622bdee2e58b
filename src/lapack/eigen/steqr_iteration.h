// The implicit QL iteration on a symmetric tridiagonal matrix, in the two forms of ?STEQR and
// ?STERF.
#pragma once

#include <cstdint>
#include <optional>

#include "lapack/eigen/steqr_rotations.h"

namespace qlapack {

/// A part of a tridiagonal matrix, seen from its first or from its last element on: so the QL
/// iteration from below serves as the QR iteration from above.
template <class R>
struct TridiagonalView {
  R* diagonal;     ///< the first element as seen
  R* offDiagonal;  ///< the one between the first two
  int direction;   ///< 1 or -1
  int column;      ///< of the whole matrix, for the first element
  int order;

  R& D(int i) const { return diagonal[std::ptrdiff_t{i} * direction]; }
  R& E(int i) const { return offDiagonal[std::ptrdiff_t{i} * direction]; }
  int Column(int i) const { return column + i * direction; }
};

/// What the iteration keeps of the elements beside the diagonal. With their squares it needs no
/// square roots, but it has no rotations for the eigenvectors either.
enum class Beside { Elements, Squares };

/// Turns the diagonal into the eigenvalues, and the off-diagonal elements into zeros. The matrix is
/// cut into blocks where these are negligible, and the blocks are treated in order. When the sweeps
/// are used up, the rest stays as it is. A block with an infinite element or a NaN becomes all NaN,
/// and ends the iteration.
template <class R, Beside beside = Beside::Elements>
class QlIteration {
 public:
  /// The diagonal d has n elements, e one less.
  QlIteration(int n, R* d, R* e) : n_(n), d_(d), e_(e), sweepsLeft_(std::int64_t{30} * n) {}

  void Run();
  /// Records the rotations as well, until the batch is full; whether anything is left to be done.
  bool Record(RotationBatch<R>& batch) requires(beside == Beside::Elements);

 private:
  /// The elements `first` to `last` of the block, all joined.
  struct Piece {
    int first;
    int last;
  };

  template <class BeginSweep>
  bool Iterate(BeginSweep beginSweep);
  std::optional<Piece> NextPiece();
  bool BeginBlock();
  void Scale();
  void ScaleBack();
  double Square(int i) const;
  double Correction(int first) const;
  template <class Recorder>
  void SolvePair(int first, Recorder recorder);
  template <class Recorder>
  void Sweep(Piece piece, Recorder recorder);
  void SweepWithSquares(Piece piece);

  const int n_;
  R* const d_;
  R* const e_;
  std::int64_t sweepsLeft_;

  int nextBlock_ = 0;              // where the block behind this one begins
  TridiagonalView<R> block_ = {};  // none before the first one begins
  int exponent_ = 0;               // the block is scaled by this power of two
  int solved_ = 0;                 // so many elements of the block are eigenvalues
};

}  // namespace qlapack
