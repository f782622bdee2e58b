// Two neighbouring blocks of a tridiagonal matrix, each solved, become one:
//
//     T = | T1    | + rho v v^T = Q (D + rho z z^T) Q^T    with Tk = Qk Dk Qk^T,  z = Q^T v
//         |    T2 |
//
// where v has a 1 on each side of the cut. The steps:
//
//     Deflate          Where z(i) is negligible, D(i) and its vector are final. Of two nearly equal
//                      D(i), a rotation makes one so.
//     SetAside         The other columns of Q make room for the result.
//     FindRoots        Their eigenvalues lambda solve 1 + rho sum z(i)^2 / (D(i) - lambda) = 0.
//     RefineWeights    These lambda are exact for a z that hardly differs, and with that one the
//                      vectors come out orthogonal.
//     MultiplyVectors  S(i,j) = z(i) / (D(i) - lambda(j)), with columns of length 1; Q := Q S.
#pragma once

#include <cstdint>

#include "threads/team.h"

namespace qlapack {

/// Turns the vectors p and q so that p is final: p := c p + s q, q := c q - s p.
template <class R>
struct VectorRotation {
  int p;
  int q;
  R c;
  R s;
};

/// The rows in which a column of Q isn't zero, unless it is final.
enum ColumnPart { kTop, kBoth, kBottom, kFinal };

/// A tridiagonal matrix of order n while its blocks are merged, and the room that takes. A merge
/// touches its own rows of the arrays and its own columns of the matrices, no others.
template <class R>
struct MergeArrays {
  int n;
  R* d;  ///< the eigenvalues of all blocks
  R* e;  ///< e[i] couples the rows i and i + 1
  R* q;  ///< the vectors of all blocks, zero elsewhere
  int ldq;

  R* spare;  ///< n x n
  R* z;      ///< n, like all that follow
  R* poles;
  R* weights;
  int* parts;  ///< a ColumnPart each
  int* sorted;
  int* columns;
  int* grouped;
  VectorRotation<R>* rotations = nullptr;
};

/// A merge of the rows first, ..., end - 1, cut before row `cut`. One thread calls Deflate, then
/// all members of a team the other steps; nobody begins one before everybody has ended the last.
template <class R>
class Merge {
 public:
  Merge(const MergeArrays<R>& arrays, int first, int cut, int end);

  void Deflate();
  void SetAside(const Team& team);
  bool FindRoots(const Team& team);  ///< whether it found all in the member's part
  void RefineWeights(const Team& team);
  void MultiplyVectors(const Team& team);

 private:
  R* Q(std::int64_t i, std::int64_t j) const { return q_ + i + j * ldq_; }
  void FindCoupling();
  bool RotateAway(int p, int q, R negligible);
  void Keep(int column);
  void GroupByPart();
  void NormalizeVector(R* vector) const;

  /// What SetAside keeps of the top and of the bottom rows, and the room behind that.
  int TopColumns() const { return firstOfBottom_; }
  int BottomColumns() const { return kept_ - firstOfBoth_; }
  R* Top() const { return spare_; }
  R* Bottom() const { return Top() + std::int64_t{cut_} * TopColumns(); }
  R* Rest() const { return Bottom() + std::int64_t{n_ - cut_} * BottomColumns(); }

  int n_;
  int cut_;
  R* d_;
  R* q_;
  std::int64_t ldq_;
  R* spare_;
  R* endOfSpare_;
  R* z_;
  R* poles_;    ///< D(i) of the kept columns, ascending
  R* weights_;  ///< and their z(i)
  VectorRotation<R>* rotations_;
  int* parts_;
  int* sorted_;
  int* columns_;  ///< where in Q the kept columns are, then the final ones
  int* grouped_;  ///< the kept ones by part: top, both, bottom

  R rho_;
  int kept_ = 0;
  int rotationCount_ = 0;
  int firstOfBoth_ = 0;
  int firstOfBottom_ = 0;
};

}  // namespace qlapack
