/*
 * Packs one triangle of a Hermitian matrix into panels of a few columns, then scales it,
 * multiplies by it and subtracts products of vectors from it. Pack has to come first, as the other
 * methods work on the packed room alone. The rows of a panel above its square stand for their
 * mirror images too, so products use them twice; the square is stored in full and used once.
 * ForEachOwnPanel leads Pack, Scale and Subtract through the caller's stripes, AddProduct takes
 * those of the member it is given, and SubtractAndMultiply goes through the panels of all members.
 */
#include "lapack/reduction/packed_triangle.h"

#include "gemm/registers.h"

namespace qlapack {
namespace {

/// A := A - L F for so many vectors of rows and all columns of a panel, which stay in registers.
template <int Vectors, int Columns, class T>
void SubtractRows(const T* l, std::int64_t lStep,
                  const T (&factors)[PackedVectors<T>::kMost][Columns], int depth, T* a) {
  // For complex T the real and the imaginary parts of a factor have a sum each, 2j and 2j + 1, so
  // that the loop over k needs products with real numbers alone. The multiplication by i is done
  // once for each sum at the end.
  constexpr int kNumbers = Columns * kParts<T>;
  Wide<Real<T>> sums[Vectors][kNumbers] = {};
  for (int k = 0; k < depth; ++k) {
    Wide<Real<T>> rows[Vectors];
    Unroll<Vectors>([&](auto i) { rows[i] = LoadElements(l + i * lStep + k * kElements<T>); });
    const Factors<Real<T>, kNumbers> numbers(reinterpret_cast<const Real<T>*>(factors[k]));
    Unroll<kNumbers>([&](auto j) {
      Unroll<Vectors>(
          [&](auto i) { sums[i][j] = numbers.template AddProduct<j>(sums[i][j], rows[i]); });
    });
  }
  Unroll<Vectors>([&](auto i) {
    Unroll<Columns>([&](auto j) {
      T* const to = a + (i * Columns + j) * kElements<T>;
      Wide<Real<T>> sum = sums[i][j * kParts<T>];
      if constexpr (kIsComplex<T>) sum += TimesI<Real<T>>(sums[i][j * 2 + 1]);
      StoreElements(to, LoadElements(to) - sum);
    });
  });
}

/// v f + w g, for a square on the diagonal. Nothing is fused, so an element and its mirror image
/// get the same roundings. Else the square would stop being Hermitian, by errors that may be far
/// larger than the small eigenvalues of a graded matrix.
template <class T>
Wide<Real<T>> SymmetricSum(Wide<Real<T>> v, T f, Wide<Real<T>> w, T g) {
  const auto times = [](Wide<Real<T>> x, T factor) {
    Wide<Real<T>> product = x * std::real(factor);
    if constexpr (kIsComplex<T>) product += TimesI<Real<T>>(x) * factor.imag();
    return product;
  };
  // Element (r, c) gets v_r conj(w_c) + w_r conj(v_c), and (c, r) the conjugates of the same two
  // products in the other order. Each product is rounded before the addition, so the sums agree.
  return times(v, f) + times(w, g);
}

/// SubtractRows for a vector of rows of such a square.
template <int Columns, class T>
void SubtractRowsOfSquare(const T* l, const T (&factors)[PackedVectors<T>::kMost][Columns],
                          int depth, T* a) {
  Wide<Real<T>> sums[Columns] = {};
  // The depth must be even, since each step reads vector k + 1 too. Both products of a pair have
  // to go through one SymmetricSum: added one by one to the running sum, they would come in
  // another order for the mirror image.
  for (int k = 0; k < depth; k += 2) {
    const auto v = LoadElements(l + k * kElements<T>), w = LoadElements(l + (k + 1) * kElements<T>);
    Unroll<Columns>(
        [&](auto j) { sums[j] += SymmetricSum(v, factors[k][j], w, factors[k + 1][j]); });
  }
  Unroll<Columns>([&](auto j) {
    T* const to = a + j * kElements<T>;
    StoreElements(to, LoadElements(to) - sums[j]);
  });
}

/// Leaves the elements as they are, and has those that come next in memory fetched: each cache line
/// once.
template <class T>
struct ReadAhead {
  auto ForRows(std::int64_t) const {
    return [](const T* at, auto j) {
      constexpr int kAhead = 4096, kLine = 64;
      if constexpr (j * kVectorBytes % kLine == 0) {
        __builtin_prefetch(reinterpret_cast<const char*>(at) + kAhead);
      }
      return LoadElements(at);
    };
  }
};

/// A := A - v w^H - w v^H for some columns.
template <class T, int Columns>
class RankTwoChange {
 public:
  RankTwoChange(const T* v, const T* w, std::int64_t column)
      : v_(v), w_(w), ofV_(Negated(w + column).x), ofW_(Negated(v + column).x) {}

  auto ForRows(std::int64_t i) const {
    return [this, v = Addend<T>(LoadElements(v_ + i)), w = Addend<T>(LoadElements(w_ + i))](
               T* at, auto j) {
      // The changed elements are returned as well as stored, so a product that reads them through
      // ForRows is one with the matrix after the subtraction.
      const auto elements = w.AddTo(v.AddTo(LoadElements(at), ofV_[j]), ofW_[j]);
      StoreElements(at, elements);
      return elements;
    };
  }

 private:
  struct Negated {
    explicit Negated(const T* from) {
      for (int j = 0; j < Columns; ++j) x[j] = -Conj(from[j]);
    }
    T x[Columns];
  };

  const T* const v_;
  const T* const w_;
  const ColumnFactors<T, Columns> ofV_, ofW_;
};

/// The same for their rows in the square on the diagonal.
template <class T>
struct RankTwoChangeOfSquare {
  auto ForRows(std::int64_t i) const {
    return [this, ofV = LoadElements(v + i), ofW = LoadElements(w + i)](T* at, auto j) {
      const auto elements =
          LoadElements(at) - SymmetricSum(ofV, Conj(w[column + j]), ofW, Conj(v[column + j]));
      StoreElements(at, elements);
      return elements;
    };
  }

  const T* v;
  const T* w;
  std::int64_t column;
};

}  // namespace

/// A member's stripe number i, in the order of columns. They are dealt out forth and back, so that
/// everyone gets short and long columns.
template <class T>
Range PackedTriangle<T>::Stripe(int member, std::int64_t i, std::int64_t order) const {
  // With 4 members, member 0 gets stripes 0, 7, 8, 15 and member 3 gets 3, 4, 11, 12, which add up
  // to the same. The begin grows with i, so after the first empty stripe no more follow; the loops
  // over i rely on that.
  const std::int64_t place = i % 2 == 0 ? member : 2 * team_.members - 1 - member;
  const std::int64_t begin = (i / 2 * 2 * team_.members + place) * stripeWidth_;
  return {begin, std::min(begin + stripeWidth_, order)};
}

template <class T>
template <class Work>
void PackedTriangle<T>::ForEachOwnPanel(std::int64_t order, Work work) const {
  for (std::int64_t i = 0; Stripe(team_.rank, i, order).Count() > 0; ++i) {
    const Range stripe = Stripe(team_.rank, i, order);
    // The stripe width has to be a multiple of kColumns, or the last panel of a stripe would run
    // into the next one.
    for (std::int64_t panel = stripe.begin; panel < stripe.end; panel += kColumns) work(panel);
  }
}

template <class T>
Real<T> PackedTriangle<T>::Pack(const StoredTriangle<T>& from) const {
  const std::int64_t n = from.n;
  Wide<Real<T>> largest = {};
  const auto takeSizes = [&](Wide<Real<T>> x) {
    largest = Larger<Real<T>>(AbsoluteValues<Real<T>>(x), largest);
  };
  ForEachOwnPanel(n, [&](std::int64_t begin) {
    const PackedVectors<T> panel = Panel(begin);
    // With 8 columns and 16 last rows, panels 16 and 24 both have their square at row 16 and hold
    // 32 rows. Vectors loaded above the square stay clear of the diagonal, so they take nothing
    // from the triangle that isn't stored.
    const std::int64_t square = SquareOf(begin), end = std::min(begin + kColumns, n);
    for (std::int64_t i = 0; i < square; i += kElements<T>) {
      for (int j = 0; j < kColumns; ++j) {
        const auto x = begin + j < n ? from.Elements(i, begin + j) : Wide<Real<T>>{};
        takeSizes(x);
        StoreElements(panel.Rows(i, j), x);
      }
    }
    std::fill_n(panel.Rows(square, 0), kColumns * kLastRows, T(0));
    for (std::int64_t column = begin; column < end; ++column) {
      const int j = column - begin;
      for (std::int64_t i = square; i < std::min(square + kLastRows, n); ++i) {
        panel.At(i, j) = i < column ? from.At(i, column) : Conj(from.At(column, i));
      }
      // This replaces what the loop above has put there, so an imaginary part on the diagonal is
      // dropped before the sizes are taken.
      panel.At(column, j) = std::real(from.At(column, column));
    }
    for (std::int64_t i = square; i < square + kLastRows; i += kElements<T>) {
      for (int j = 0; j < end - begin; ++j) takeSizes(LoadElements(panel.Rows(i, j)));
    }
  });
  return LargestLane<Real<T>>(largest)[0];
}

template <class T>
void PackedTriangle<T>::Scale(std::int64_t order, Real<T> factor) const {
  ForEachOwnPanel(order, [&](std::int64_t begin) {
    T* const panel = Panel(begin).data;
    for (std::int64_t i = 0; i < kColumns * RowsOf(begin); ++i) panel[i] *= factor;
  });
}

/// Goes through the stripes forth and back in turns: what the caches still hold of a large matrix
/// is what came last.
template <class T>
void PackedTriangle<T>::AddProduct(int member, Range columns, const T* x, T* y) const {
  const auto stripesBefore = [&](std::int64_t column) {
    // Each whole round gives two stripes, and the loop counts the rest. With 2 members, a width of
    // 8 and column 48, a round has 32 columns: member 0 has 2 stripes in it, a third at 32, and
    // its fourth begins at 56, so the count is 3.
    std::int64_t count = column / (2 * team_.members * stripeWidth_) * 2;
    while (Stripe(member, count, column).Count() > 0) ++count;
    return count;
  };
  const Range stripes = {stripesBefore(columns.begin), stripesBefore(columns.end)};
  for (std::int64_t i = 0; i < stripes.Count(); ++i) {
    const std::int64_t number = columns.end % 2 == 0 ? stripes.begin + i : stripes.end - 1 - i;
    const Range stripe = Stripe(member, number, columns.end);
    for (std::int64_t begin = stripe.begin; begin < stripe.end; begin += kColumns) {
      const ColumnFactors<T, kColumns> factors(x + begin);
      DotProducts<T, kColumns> products;
      T* const panel = Panel(begin).data;
      const std::int64_t square = SquareOf(begin);
      AddProductOfRows({0, square}, panel, kStrides, factors, ReadAhead<T>(), x, y, products);
      // y needs room for the whole last panel. Members at work at the same time need a y each,
      // since their panels add to the same rows.
      products.AddTo(y + begin);
      AddProductOfRows({square, square + kLastRows}, panel + square * kColumns, kStrides, factors,
                       NoChange<T>(), x, y);
    }
  }
}

template <class T>
void PackedTriangle<T>::SubtractAndMultiply(std::int64_t order, const T* v, const T* w, const T* x,
                                            T* y, T* z) const {
  constexpr int kAtOnce = kVectorBytes == 32 ? 2 / kParts<T> : 4 / kParts<T>;  // as registers allow
  // For order 13 and 8 columns, panel 8 comes first and then panel 0; order 0 starts at -8 and
  // does nothing. Rows are handled to the end of the last square, so here the vectors must have 16
  // elements.
  for (std::int64_t begin = RoundUp(order, kColumns) - kColumns; begin >= 0; begin -= kColumns) {
    const std::int64_t square = SquareOf(begin);
    for (int j = 0; j < kColumns && begin + j < order; j += kAtOnce) {
      T* const panel = Panel(begin).Rows(0, j);
      const ColumnFactors<T, kAtOnce> factors(x + begin + j);
      if (square > 0) {
        const RankTwoChange<T, kAtOnce> change(v, w, begin + j);
        DotProducts<T, kAtOnce> products;
        AddProductOfRows({0, square}, panel, kStrides, factors, change, x, y, products);
        products.AddTo(z + begin + j);
      }
      AddProductOfRows({square, square + kLastRows}, panel + square * kColumns, kStrides, factors,
                       RankTwoChangeOfSquare<T>{v, w, begin + j}, x, y);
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
  for (std::int64_t block = 0; block < order; block += kBlock) {
    ForEachOwnPanel(order, [&](std::int64_t begin) {
      const std::int64_t end = std::min(block + kBlock, RowsOf(begin));
      if (block >= end) return;
      T factors[PackedVectors<T>::kMost][kColumns];
      for (int k = 0; k < depth; ++k) {
        // k ^ 1 swaps neighbours: vector 0 meets the conjugate of vector 1, and vector 1 that of
        // vector 0, which gives v w^H + w v^H for each pair.
        for (int j = 0; j < kColumns; ++j) factors[k][j] = Conj(vectors.At(begin + j, k ^ 1));
      }
      T* const panel = Panel(begin).data;
      const std::int64_t step = vectors.count * kElements<T>;
      const std::int64_t endAbove = std::min(end, SquareOf(begin));
      std::int64_t i = block;
      for (; i + kTile <= endAbove; i += kTile) {
        SubtractRows<kVectors>(vectors.Rows(i, 0), step, factors, depth, panel + i * kColumns);
      }
      for (; i < endAbove; i += kElements<T>) {
        SubtractRows<1>(vectors.Rows(i, 0), step, factors, depth, panel + i * kColumns);
      }
      // Both bounds are multiples of kElements, so the loops above stop right at the square. A
      // block that begins inside the square comes here at once.
      for (; i < end; i += kElements<T>) {
        SubtractRowsOfSquare(vectors.Rows(i, 0), factors, depth, panel + i * kColumns);
      }
    });
  }
}

#define QLAPACK_DEFINE(letter, T) template class PackedTriangle<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
