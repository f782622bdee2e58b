// A Hermitian matrix while it is reduced, and the part of it that each thread takes care of.
//
// Each column of the reduction reads the whole matrix, so memory decides how long it takes. One
// triangle is therefore packed in the order in which products read it: from front to back.
//
// Rows and columns are counted from the end at which the reduction ends: those of an upper triangle
// as they are stored, those of a lower one from the last to the first. So either one is seen as an
// upper triangle, and what is left of it after some steps is its leading part.
#pragma once

#include <algorithm>

#include "frame/options.h"
#include "frame/units.h"
#include "lapack/reduction/column_products.h"
#include "threads/team.h"

namespace qlapack {

/// The caller's matrix, of which one triangle is stored.
template <class T>
struct StoredTriangle {
  Triangle triangle;
  int n;
  T* a;
  std::int64_t lda;

  /// Where an element is stored among `length` ones.
  std::int64_t Place(std::int64_t length, std::int64_t i) const {
    return triangle == Triangle::Upper ? i : length - 1 - i;
  }
  T& At(std::int64_t row, std::int64_t column) const {
    return a[Place(n, row) + Place(n, column) * lda];
  }
  /// The elements of a column from `row` on, as many as make a processor's vector.
  Wide<Real<T>> Elements(std::int64_t row, std::int64_t column) const {
    if (triangle == Triangle::Upper) return LoadElements(&At(row, column));
    return Reversed<T>(LoadElements(&At(row + kElements<T> - 1, column)));
  }
  /// Those rows of a column := x.
  void SetColumn(std::int64_t column, Range rows, const T* x) const {
    if (rows.Count() <= 0) return;
    if (triangle == Triangle::Upper) {
      std::copy(x + rows.begin, x + rows.end, &At(rows.begin, column));
    } else {
      std::reverse_copy(x + rows.begin, x + rows.end, &At(rows.end - 1, column));
    }
  }
};

/// Some vectors of the matrix's length, packed together: a few rows of the first one, the same rows
/// of the second, and so on.
template <class T>
struct PackedVectors {
  static constexpr int kMost = 64;  ///< of the widest panel of a reduction

  T* data;
  int count;

  /// The first elements of vector i from `row` on, which begins a processor's vector.
  T* Rows(std::int64_t row, int i) const { return data + row * count + i * kElements<T>; }
  T& At(std::int64_t row, int i) const {
    const std::int64_t lane = row & (kElements<T> - 1);
    return Rows(row - lane, i)[lane];
  }
};

/// The packed triangle, as one member of a team sees it. Stripes of neighbouring columns are dealt
/// out to the members. They stay the same from the first step to the last, and so in the caches of
/// each member's processor.
template <class T>
class PackedTriangle {
 public:
  /// The elements that a triangle of order n takes.
  static constexpr std::int64_t RoomFor(std::int64_t n) { return Offset(RoundUp(n, kColumns)); }

  PackedTriangle(int stripeWidth, const Team& team, T* room)
      : stripeWidth_(stripeWidth), team_(team), room_(room) {}

  /// Packs the caller's stripes. Returns the largest size of a number in them.
  Real<T> Pack(const StoredTriangle<T>& from) const;

  /// A := factor A for the caller's stripes.
  void Scale(std::int64_t order, Real<T> factor) const;

  /// y := y + A x for a member's part of these columns, which begin at a border of stripes: the
  /// parts of all members and columns make up the whole product. x is zero behind the leading part
  /// that is left.
  void AddProduct(int member, Range columns, const T* x, T* y) const;

  /// A := A - L R^H for the caller's stripes of the leading part of that order. L has `depth` of
  /// the vectors, and R the same ones with each pair of neighbours interchanged.
  void Subtract(std::int64_t order, const PackedVectors<T>& vectors, int depth) const;

  /// A := A - v w^H - w v^H and y + z := y + z + A x, in one pass over the leading part of that
  /// order.
  void SubtractAndMultiply(std::int64_t order, const T* v, const T* w, const T* x, T* y,
                           T* z) const;

  /// The elements of a column from `row` on, as many as make a processor's vector.
  Wide<Real<T>> Elements(std::int64_t row, std::int64_t column) const {
    return LoadElements(Panel(column / kColumns * kColumns).Rows(row, column % kColumns));
  }

 private:
  // A panel is packed like vectors: a few rows of its first column, of its second, and so on. Each
  // element above the diagonal counts twice in a product, for its row and for its column. The last
  // rows make up a square with those of neighbouring panels. Both triangles of it are there, and
  // its elements count for their rows alone: so a product needn't care about the diagonal.
  static constexpr int kColumns = 8 / kParts<T>;
  static constexpr int kLastRows = std::max(kColumns, kElements<T>);

  static constexpr Strides kStrides = {kElements<T>, kColumns* kElements<T>};

  static constexpr std::int64_t SquareOf(std::int64_t panel) {
    return panel / kLastRows * kLastRows;
  }
  static constexpr std::int64_t RowsOf(std::int64_t panel) { return SquareOf(panel) + kLastRows; }
  /// Where the panel that begins with this column is stored.
  static constexpr std::int64_t Offset(std::int64_t panel) {
    const std::int64_t equallyLong = panel / kLastRows;  // groups of panels before it
    const std::int64_t before = equallyLong * (equallyLong + 1) / 2 * kLastRows * kLastRows;
    return before + panel % kLastRows * RowsOf(panel);
  }
  PackedVectors<T> Panel(std::int64_t begin) const { return {room_ + Offset(begin), kColumns}; }

  Range Stripe(int member, std::int64_t i, std::int64_t order) const;
  template <class Work>
  void ForEachOwnPanel(std::int64_t order, Work work) const;

  const std::int64_t stripeWidth_;
  const Team team_;
  T* const room_;
};

}  // namespace qlapack
