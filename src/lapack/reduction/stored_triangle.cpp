#include "lapack/reduction/stored_triangle.h"

#include "tiles/view.h"

namespace qlapack {

/// The member's stripe number i, in the order of columns. They are dealt out forth and back, so
/// that everyone gets short and long columns.
template <class T>
Range OwnStripes<T>::Stripe(std::int64_t i, std::int64_t order) const {
  const std::int64_t place = i % 2 == 0 ? team_.rank : 2 * team_.members - 1 - team_.rank;
  const std::int64_t begin = (i / 2 * 2 * team_.members + place) * width_;
  return {begin, std::min(begin + width_, order)};
}

template <class T>
template <class Work>
void OwnStripes<T>::ForEach(std::int64_t order, Work work) const {
  for (std::int64_t i = 0; Stripe(i, order).Count() > 0; ++i) work(Stripe(i, order));
}

/// Copies the squares on the diagonal, without what the other triangle holds in their place. Half
/// of the diagonal element counts for the row, half for the column.
template <class T>
void OwnStripes<T>::Prepare(std::int64_t order) const {
  ForEach(order, [&](Range stripe) {
    for (std::int64_t j = stripe.begin; j < stripe.end; ++j) {
      const std::int64_t begin = j / kGroup * kGroup;
      T* const column =
          diagonalGroups_ + begin * kGroup + matrix_.Place(kGroup, j - begin) * kGroup;
      const Range above = {begin, j};
      std::copy_n(matrix_.Block(above, {j, j + 1}), j - begin,
                  column + matrix_.Place(kGroup, {0, j - begin}));
      column[matrix_.Place(kGroup, j - begin)] =
          std::real(*matrix_.Block({j, j + 1}, {j, j + 1})) / 2;
    }
  });
}

/// Goes through the stripes forth and back in turns: what the caches still hold of a large matrix
/// is what came last.
template <class T>
void OwnStripes<T>::AddProduct(std::int64_t order, const T* x, T* y) const {
  std::int64_t count = 0;
  while (Stripe(count, order).Count() > 0) ++count;
  for (std::int64_t i = 0; i < count; ++i) {
    const Range stripe = Stripe(order % 2 == 0 ? i : count - 1 - i, order);
    for (std::int64_t begin = stripe.begin; begin < stripe.end; begin += kGroup) {
      AddGroup(begin, x, y);
    }
  }
}

/// The products with a group of columns.
template <class T>
void OwnStripes<T>::AddGroup(std::int64_t begin, const T* x, T* y) const {
  constexpr int kAtOnce = 8 / kParts<T>;
  const Range rows = {0, begin};
  const Range group = {begin, begin + kGroup};
  const T* const xRows = matrix_.Rows(x, rows);
  T* const yRows = matrix_.Rows(y, rows);
  const T* const xGroup = matrix_.Rows(x, group);
  T* const yGroup = matrix_.Rows(y, group);
  const T* const square = diagonalGroups_ + begin * kGroup;
  const bool isWhole = group.end <= matrix_.n;
  for (int j = 0; j < kGroup; j += kAtOnce) {
    HermitianColumns<T, kAtOnce> columns(xGroup + j);
    columns.AddRows(kGroup, square + j * kGroup, kGroup, xGroup, yGroup);
    if (isWhole) {
      const T* const above = matrix_.Block(rows, group) + j * matrix_.lda;
      columns.AddRows(begin, above, matrix_.lda, xRows, yRows);
    }
    columns.AddColumnsTo(yGroup + j);
  }
  // The group that the edge of the matrix cuts has fewer columns.
  for (std::int64_t j = begin; !isWhole && j < matrix_.n; ++j) {
    HermitianColumns<T, 1> column(&matrix_.Row(x, j));
    column.AddRows(begin, matrix_.Block(rows, {j, j + 1}), matrix_.lda, xRows, yRows);
    column.AddColumnsTo(&matrix_.Row(y, j));
  }
}

template <class T>
void OwnStripes<T>::Subtract(std::int64_t order, const T* l, const T* r, int depth) const {
  const auto rowsOf = [&](const T* vectors, Range rows) {
    return View<const T>{matrix_.Rows(vectors, rows), int(rows.Count()), depth,
                         int(matrix_.VectorLength())};
  };
  ForEach(order, [&](Range stripe) {
    const auto block = [&](Range rows) {
      return View<T>{matrix_.Block(rows, stripe), int(rows.Count()), int(stripe.Count()),
                     int(matrix_.lda)};
    };
    const Range above = {0, stripe.begin};
    const View<const T> right = rowsOf(r, stripe).Adjoint();
    SubtractProduct(rowsOf(l, above), right, block(above));
    MultiplyToTriangle(matrix_.triangle, T(-1), rowsOf(l, stripe), right, T(1), block(stripe));
  });
}

#define QLAPACK_DEFINE(letter, T) template class OwnStripes<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
