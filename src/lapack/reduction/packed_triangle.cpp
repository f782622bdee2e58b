#include "lapack/reduction/packed_triangle.h"

namespace qlapack {
namespace {

/// A := A - L F for so many vectors of rows and all columns of a panel, which stay in registers.
template <int Vectors, int Columns, class T>
void SubtractRows(const T* l, std::int64_t lStep,
                  const T (&factors)[PackedVectors<T>::kMost][Columns], int depth, T* a) {
  SumOfMultiples<T> sums[Vectors][Columns];
  for (int k = 0; k < depth; ++k) {
    Wide<Real<T>> rows[Vectors];
    Unroll<Vectors>([&](auto i) { rows[i] = LoadElements(l + i * lStep + k * kElements<T>); });
    Unroll<Columns>([&](auto j) {
      const Factor<T> factor(factors[k][j]);
      Unroll<Vectors>([&](auto i) { sums[i][j].Add(rows[i], factor); });
    });
  }
  Unroll<Vectors>([&](auto i) {
    Unroll<Columns>([&](auto j) {
      T* const to = a + (i * Columns + j) * kElements<T>;
      StoreElements(to, LoadElements(to) - sums[i][j].Total());
    });
  });
}

}  // namespace

/// Where the panel that begins with this column is stored.
template <class T>
std::int64_t PackedTriangle<T>::Offset(std::int64_t panel) {
  const std::int64_t equallyLong = panel / kLastRows;  // groups of panels before it
  const std::int64_t before = equallyLong * (equallyLong + 1) / 2 * kLastRows * kLastRows;
  return before + panel % kLastRows * RowsOf(panel);
}

/// A member's stripe number i, in the order of columns. They are dealt out forth and back, so that
/// everyone gets short and long columns.
template <class T>
Range PackedTriangle<T>::Stripe(int member, std::int64_t i, std::int64_t order) const {
  const std::int64_t place = i % 2 == 0 ? member : 2 * team_.members - 1 - member;
  const std::int64_t begin = (i / 2 * 2 * team_.members + place) * stripeWidth_;
  return {begin, std::min(begin + stripeWidth_, order)};
}

template <class T>
template <class Work>
void PackedTriangle<T>::ForEachOwnPanel(std::int64_t order, Work work) const {
  for (std::int64_t i = 0; Stripe(team_.rank, i, order).Count() > 0; ++i) {
    const Range stripe = Stripe(team_.rank, i, order);
    for (std::int64_t panel = stripe.begin; panel < stripe.end; panel += kColumns) work(panel);
  }
}

template <class T>
void PackedTriangle<T>::Pack(const StoredTriangle<T>& from) const {
  ForEachOwnPanel(from.n, [&](std::int64_t begin) {
    const PackedVectors<T> panel = Panel(begin);
    std::fill_n(panel.data, kColumns * RowsOf(begin), T(0));
    for (int j = 0; j < std::min<std::int64_t>(kColumns, from.n - begin); ++j) {
      const T* const column = &from.At(0, begin + j);
      const std::int64_t step = from.Step();
      for (std::int64_t i = 0; i <= begin + j; ++i) panel.At(i, j) = column[i * step];
    }
    HalveDiagonal(begin);
  });
}

/// Gives the diagonal and what is below it the form that products need.
template <class T>
void PackedTriangle<T>::HalveDiagonal(std::int64_t begin) const {
  const PackedVectors<T> panel = Panel(begin);
  for (int j = 0; j < kColumns; ++j) {
    T& diagonal = panel.At(begin + j, j);
    diagonal = std::real(diagonal) / 2;
    for (std::int64_t i = begin + j + 1; i < RowsOf(begin); ++i) panel.At(i, j) = 0;
  }
}

/// Goes through the stripes forth and back in turns: what the caches still hold of a large matrix
/// is what came last.
template <class T>
void PackedTriangle<T>::AddProduct(int member, Range columns, const T* x, T* y) const {
  const auto stripesBefore = [&](std::int64_t column) {
    std::int64_t count = column / (2 * team_.members * stripeWidth_) * 2;
    while (Stripe(member, count, column).Count() > 0) ++count;
    return count;
  };
  const Range stripes = {stripesBefore(columns.begin), stripesBefore(columns.end)};
  for (std::int64_t i = 0; i < stripes.Count(); ++i) {
    const std::int64_t number = columns.end % 2 == 0 ? stripes.begin + i : stripes.end - 1 - i;
    const Range stripe = Stripe(member, number, columns.end);
    for (std::int64_t panel = stripe.begin; panel < stripe.end; panel += kColumns) {
      HermitianColumns<T, kColumns> products(x + panel);
      products.AddPackedRows(RowsOf(panel), Panel(panel).data, x, y);
      products.AddColumnsTo(y + panel);
    }
  }
}

template <class T>
void PackedTriangle<T>::Subtract(std::int64_t order, const PackedVectors<T>& vectors,
                                 int depth) const {
  constexpr int kVectors = kVectorBytes == 32 ? 1 : 3;  // as registers allow
  constexpr std::int64_t kTile = kVectors * kElements<T>;
  // So many rows of the vectors stay in the cache while they meet all panels.
  constexpr std::int64_t kBlock = 8192 / sizeof(T) / kTile * kTile;
  ForEachOwnPanel(order, [&](std::int64_t begin) {
    for (int j = 0; j < kColumns; ++j) Panel(begin).At(begin + j, j) *= 2;
  });
  for (std::int64_t block = 0; block < order; block += kBlock) {
    ForEachOwnPanel(order, [&](std::int64_t begin) {
      const std::int64_t end = std::min(block + kBlock, RowsOf(begin));
      if (block >= end) return;
      T factors[PackedVectors<T>::kMost][kColumns];
      for (int k = 0; k < depth; ++k) {
        for (int j = 0; j < kColumns; ++j) factors[k][j] = Conj(vectors.At(begin + j, k ^ 1));
      }
      T* const panel = Panel(begin).data;
      const std::int64_t step = vectors.count * kElements<T>;
      std::int64_t i = block;
      for (; i + kTile <= end; i += kTile) {
        SubtractRows<kVectors>(vectors.Rows(i, 0), step, factors, depth, panel + i * kColumns);
      }
      for (; i < end; i += kElements<T>) {
        SubtractRows<1>(vectors.Rows(i, 0), step, factors, depth, panel + i * kColumns);
      }
    });
  }
  ForEachOwnPanel(order, [&](std::int64_t begin) { HalveDiagonal(begin); });
}

template <class T>
void PackedTriangle<T>::CopyColumn(std::int64_t column, Range rows, T* to) const {
  const PackedVectors<T> panel = Panel(column / kColumns * kColumns);
  for (std::int64_t i = rows.begin; i < rows.end; i += kElements<T>) {
    StoreElements(to + i, LoadElements(panel.Rows(i, column % kColumns)));
  }
  if (rows.begin <= column && column < rows.end) to[column] *= 2;
}

#define QLAPACK_DEFINE(letter, T) template class PackedTriangle<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
