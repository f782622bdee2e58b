// A Hermitian matrix of which one triangle is stored, and the part of it that a thread takes care
// of while it is reduced.
//
// Rows and columns are counted from the end at which the reduction ends: those of an upper triangle
// as they are stored, those of a lower one from the last to the first. So either one is seen as an
// upper triangle, and what is left of it after some steps is its leading part.
#pragma once

#include <algorithm>

#include "frame/options.h"
#include "lapack/reduction/column_products.h"
#include "threads/team.h"

namespace qlapack {

/// Vectors that belong to the matrix have their elements in the order of its stored rows, and as
/// many as whole units: cache lines that no two threads write to.
template <class T>
inline constexpr int kUnit = 128 / sizeof(T);

constexpr std::int64_t RoundUp(std::int64_t count, std::int64_t unit) {
  return (count + unit - 1) / unit * unit;
}

template <class T>
struct StoredTriangle {
  Triangle triangle;
  int n;
  T* a;
  std::int64_t lda;

  /// Where some rows begin among `length` stored ones.
  std::int64_t Place(std::int64_t length, Range rows) const {
    return triangle == Triangle::Upper ? rows.begin : length - rows.end;
  }
  std::int64_t Place(std::int64_t length, std::int64_t row) const {
    return Place(length, {row, row + 1});
  }

  /// The first stored element of a block.
  T* Block(Range rows, Range columns) const { return a + Place(n, rows) + Place(n, columns) * lda; }

  std::int64_t VectorLength() const { return RoundUp(n, kUnit<T>); }
  /// The first stored element of some rows of a vector.
  template <class E>
  E* Rows(E* vector, Range rows) const {
    return vector + Place(VectorLength(), rows);
  }
  template <class E>
  E& Row(E* vector, std::int64_t row) const {
    return *Rows(vector, {row, row + 1});
  }
};

/// One member's stripes of neighbouring columns. They stay the same from the first step to the
/// last, and so in the caches of its processor.
template <class T>
class OwnStripes {
 public:
  /// So many columns form a group: above its square on the diagonal are whole vectors of rows.
  static constexpr int kGroup = std::max(8 / kParts<T>, kElements<T>);

  /// The room that a team's stripes take together.
  static std::int64_t RoomFor(const StoredTriangle<T>& matrix) {
    return kGroup * matrix.VectorLength();
  }

  /// `width` is a multiple of kGroup.
  OwnStripes(const StoredTriangle<T>& matrix, int width, const Team& team, T* room)
      : matrix_(matrix), width_(width), team_(team), diagonalGroups_(room) {}

  /// To be called whenever the leading part of this order has changed.
  void Prepare(std::int64_t order) const;

  /// y := y + A x for the stripes' part of A, if all members do the same. A is the leading part of
  /// that order, and x is zero behind.
  void AddProduct(std::int64_t order, const T* x, T* y) const;

  /// A := A - L R^H for the stripes of the leading part, where L R^H is Hermitian and `depth`
  /// vectors wide.
  void Subtract(std::int64_t order, const T* l, const T* r, int depth) const;

 private:
  Range Stripe(std::int64_t i, std::int64_t order) const;
  template <class Work>
  void ForEach(std::int64_t order, Work work) const;
  void AddGroup(std::int64_t begin, const T* x, T* y) const;

  const StoredTriangle<T> matrix_;
  const std::int64_t width_;
  const Team team_;
  T* const diagonalGroups_;
};

}  // namespace qlapack
