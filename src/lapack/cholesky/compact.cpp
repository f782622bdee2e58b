// With L L^H = A and Y = -L^-1, by panels of a few columns:
//
//     L(i,j) = (A(i,j) - sum of L(i,k) L(j,k)^H) L(j,j)^-H     over k < j
//     Y(i,j) = -(I(i,j) + sum of Y(i,k) L(k,j)) L(j,j)^-1      over k > j
//     A^-1(i,j) = sum of Y(k,i)^H Y(k,j)                       over k >= i
//
// These sums are all the work. Some rows of a panel stay in registers meanwhile.
//
// The last column of Y comes first, so Y L = -I holds up to rounding. From the first one on it
// would be L Y = -I, and A^-1 A far from I where A is nearly singular.

#include "lapack/cholesky/compact.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "frame/buffer.h"
#include "frame/units.h"
#include "lapack/cholesky/copied_triangle.h"
#include "lapack/cholesky/unblocked.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

/// The triangle of A in a copy with room for whole vectors everywhere. An upper triangle is read as
/// the lower one of A^T: its factor is U^T.
template <class T>
class Compact {
  using R = Real<T>;
  static constexpr int kWidth = kVectorBytes == 64 ? 8 : 4;  // of a panel
  static constexpr int kVectors = kVectorBytes == 16 ? 4 : 2;
  static constexpr int kEach = kElements<T>;
  static constexpr int kRows = kVectors * kEach;
  static_assert(kRows % kWidth == 0);

  /// Some rows of a panel: at its end half as many, if no more are left.
  template <int Vectors = kVectors>
  struct Tile {
    Wide<R> columns[kWidth][Vectors] = {};
  };

  /// The room of a column with so many rows: an odd number of cache lines, or columns would fall on
  /// each other in the cache.
  static constexpr int RoomFor(int rows) { return RoundUpToOdd(rows + kRows, 64 / sizeof(T)); }
  /// L begins with the first row of a panel, and Y takes its place. Y^H has nothing below its
  /// diagonal: with whole columns it lies above them, in columns some further on.
  static constexpr int FirstRow(int j) { return j / kWidth * kWidth; }
  static constexpr int kShift = 2 * kRows;

 public:
  static int RoomToFactor(int n) {
    int room = 0;
    for (int j = 0; j < RoundUp(n, kWidth); ++j) room += RoomFor(n - FirstRow(j));
    return room;
  }
  static int RoomToInvert(int n) { return (RoundUp(n, kWidth) + kShift) * RoomFor(n); }

  Compact(const View<T>& a, T* room, bool isInverted) : a_(a), n_(a.rows) {
    const int columns = RoundUp(n_, kWidth) + (isInverted ? kShift : 0);
    for (int j = 0; j < columns; ++j) {
      const int first = isInverted ? 0 : FirstRow(j);
      l_[j] = room - first;
      room += RoomFor(n_ - first);
      ClearElements<kRows>(l_[j] + FirstRow(n_));
    }
    CopiedTriangle<T, kWidth>(a_, l_).Read();
  }
  void WriteBack() const { CopiedTriangle<T, kWidth>(a_, l_).WriteBack(); }

  /// Returns INFO.
  int ToFactor() {
    for (int j = 0; j < n_; j += kWidth) {
      PackFactors(j, 0, j);
      const int done = FactorCorner(j);
      if (j + done == n_) break;
      if (done < kWidth) return j + done + 1;
      PackFactors(j, j, j + kWidth);
      for (int i = j + kRows; i < n_; i += kRows) {
        n_ - i > kRows / 2 ? FactorRows<kVectors>(i, j) : FactorRows<kVectors / 2>(i, j);
      }
    }
    return 0;
  }

  void ToInverse() {
    for (int j = (n_ - 1) / kWidth * kWidth; j >= 0; j -= kWidth) {
      for (int c = 0; c < kWidth; ++c) {
        reciprocals_[c] = j + c < n_ ? -1 / std::real(l_[j + c][j + c]) : 0;
      }
      for (int i = (n_ - 1) / kRows * kRows; i + kRows > j; i -= kRows) {
        n_ - i > kRows / 2 ? InvertRows<kVectors>(i, j) : InvertRows<kVectors / 2>(i, j);
      }
    }
    for (int j = 0; j < n_; j += kWidth) {
      for (int i = j / kRows * kRows; i < n_; i += kRows) {
        n_ - i > kRows / 2 ? MultiplyRows<kVectors>(i, j) : MultiplyRows<kVectors / 2>(i, j);
      }
    }
    // Rounding may leave an imaginary part.
    for (int j = 0; j < n_; ++j) l_[j][j] = std::real(l_[j][j]);
  }

 private:
  // ---- the work on some rows of a panel

  template <int Vectors>
  [[gnu::noinline, gnu::flatten]] void FactorRows(int i, int j) {
    Tile<Vectors> tile = Reduced<Vectors>(i, j);
    Solve(j, tile);
    Put(tile, l_, i, j);
  }

  template <int Vectors>
  [[gnu::noinline, gnu::flatten]] void InvertRows(int i, int j) {
    Tile<Vectors> tile;
    if (i < j + kWidth) {
      R one[kWidth][kRows * kParts<T>] = {};
      for (int c = 0; c < kWidth; ++c) one[c][(j - i + c) * kParts<T>] = 1;
      Unroll<kWidth>([&](auto c) {
        Unroll<Vectors>([&](auto v) { tile.columns[c][v] = Load(one[c] + v * kLanes<R>); });
      });
    }
    const Factors factors = FactorsInPlace(j);
    AddProducts(l_, i, j + kWidth, std::min(i + kRows, n_), factors, tile);
    Unroll<kWidth>([&](auto after) {
      constexpr int c = kWidth - 1 - after;
      Unroll<Vectors>([&](auto v) { tile.columns[c][v] *= Broadcast(reciprocals_[c]); });
      AddProduct<c>(tile.columns[c], factors, j + c, tile);
    });
    Put(tile, l_, i, j);
    KeepAdjoint(i, j);
  }

  /// Y^H has the vectors for the products, Y the factors.
  void KeepAdjoint(int i, int j) const {
    constexpr int kSquare = std::min(kWidth, kEach);
    const std::int64_t ld = l_[1] - l_[0];
    for (int row = i; row < std::min(i + kRows, n_); row += kSquare) {
      for (int c = j; c < j + kWidth; c += kSquare) {
        VectorTile<T, kSquare * sizeof(T), true>::Transpose(l_[c] + row, ld, adjoint_[row] + c, ld);
      }
    }
  }

  template <int Vectors>
  [[gnu::noinline, gnu::flatten]] void MultiplyRows(int i, int j) {
    Tile<Vectors> tile;
    AddProducts(adjoint_, i, std::max(i, j), n_, FactorsInPlace(j), tile);
    Put(tile, l_, i, j);
  }

  /// Factors the corner of a panel and solves for the rows beside it. Returns how many columns have
  /// a positive pivot.
  [[gnu::noinline, gnu::flatten]] int FactorCorner(int j) {
    Tile<> tile = Reduced(j, j);
    int done = 0;
    Wide<R> factors[kWidth][kVectors];  // what multiplies each column for those behind it
    UnrollWhile<kWidth>([&](auto c) {
      if (j + c == n_) return false;
      Wide<R>(&x)[kVectors] = tile.columns[c];
      constexpr int kFirst = c / kEach;  // nobody needs the vectors above the diagonal
      Unroll<kVectors - kFirst>([&](auto below) {
        ReduceByPanel<c, kFirst + below>(
            tile, [&](auto k) { return Factor<T>::template Of<c % kEach>(factors[k][kFirst]); });
      });
      const R pivot = x[kFirst][c % kEach * kParts<T>];
      if (!(pivot > 0)) {
        l_[j + c][j + c] = pivot;  // callers may look at it there
        return false;
      }
      const R root = std::sqrt(pivot);
      reciprocals_[c] = 1 / root;
      // What is stored is what the others are reduced by: the errors of both cancel out.
      Unroll<kVectors - kFirst>([&](auto below) {
        constexpr int v = kFirst + below;
        x[v] *= Broadcast(reciprocals_[c]);
        StoreElements(l_[j + c] + j + v * kEach, x[v]);
        if (v * kEach < kWidth) factors[c][v] = -Conjugated<T>(x[v]);
      });
      l_[j + c][j + c] = root;
      ++done;
      return true;
    });
    return done;
  }

  /// What multiplies rows in step k for column c of a panel.
  struct Factors {
    const T& operator()(int k, int c) const { return data[k * toNextStep + c * toNextColumn]; }

    const T* data;
    std::int64_t toNextStep;
    std::int64_t toNextColumn;
  };
  /// The panel's own columns.
  Factors FactorsInPlace(int j) const { return {l_[j], 1, l_[1] - l_[0]}; }
  Factors PackedFactors() const { return {reinterpret_cast<const T*>(factors_), kWidth, 1}; }
  /// Packs the panel's rows of L in steps begin, ..., end - 1: conjugated, and negative.
  void PackFactors(int j, int begin, int end) {
    for (int k = begin; k < end; ++k) {
      for (int c = 0; c < kWidth; c += kEach) {
        StoreElements(reinterpret_cast<T*>(factors_) + k * kWidth + c,
                      -Conjugated<T>(LoadElements(l_[k] + j + c)));
      }
    }
  }

  /// Adds the products of rows of x, from i on, with the factors of steps begin, ..., end - 1.
  template <int Vectors>
  void AddProducts(const T* const* x, int i, int begin, int end, const Factors& factors,
                   Tile<Vectors>& tile) const {
    for (int k = begin; k < end; ++k) {
      Wide<R> rows[Vectors];
      Unroll<Vectors>([&](auto v) { rows[v] = LoadElements(x[k] + i + v * kEach); });
      AddProduct(rows, factors, k, tile);
    }
  }

  template <int Columns = kWidth, int Vectors>
  static void AddProduct(const Wide<R> (&x)[Vectors], const Factors& factors, int k,
                         Tile<Vectors>& tile) {
    Addend<T> rows[Vectors];
    Unroll<Vectors>([&](auto v) { rows[v] = Addend<T>(x[v]); });
    Unroll<Columns>([&](auto c) {
      const Factor<T> factor(factors(k, c));
      Unroll<Vectors>(
          [&](auto v) { tile.columns[c][v] = rows[v].AddTo(tile.columns[c][v], factor); });
    });
  }

  /// Reduces a vector of column c by the columns before it in the panel. Complex products are added
  /// up by themselves here, too.
  template <int c, int v, int Vectors, class FactorOf>
  static void ReduceByPanel(Tile<Vectors>& tile, const FactorOf& factorOf) {
    Wide<R>& x = tile.columns[c][v];
    SumOfMultiples<T> sum(kIsComplex<T> ? Wide<R>{} : x);
    Unroll<c>([&](auto k) { sum.Add(tile.columns[k][v], factorOf(k)); });
    x = kIsComplex<T> ? x + sum.Total() : sum.Total();
  }

  template <int Vectors>
  void Solve(int j, Tile<Vectors>& tile) const {
    Unroll<kWidth>([&](auto c) {
      Unroll<Vectors>([&](auto v) {
        ReduceByPanel<c, v>(tile, [&](auto k) { return Factor<T>(PackedFactors()(j + k, c)); });
        tile.columns[c][v] *= Broadcast(reciprocals_[c]);
      });
    });
  }

  /// Some rows of A's panel, less the products of the columns before it. These are added up by
  /// themselves: so fewer sums are rounded at the size of A's elements. Complex ones are rounded
  /// twice for each product, so they meet A halfway: where A is nearly singular, no sum gets larger
  /// than half of it.
  template <int Vectors = kVectors>
  Tile<Vectors> Reduced(int i, int j) const {
    Tile<Vectors> tile;
    const int middle = kIsComplex<T> ? j / 2 : j;
    AddProducts(l_, i, 0, middle, PackedFactors(), tile);
    Unroll<kWidth>([&](auto c) {
      Unroll<Vectors>(
          [&](auto v) { tile.columns[c][v] += LoadElements(l_[j + c] + i + v * kEach); });
    });
    AddProducts(l_, i, middle, j, PackedFactors(), tile);
    return tile;
  }
  template <int Vectors>
  void Put(const Tile<Vectors>& tile, T* const* to, int i, int j) const {
    Unroll<kWidth>([&](auto c) {
      Unroll<Vectors>(
          [&](auto v) { StoreElements(to[j + c] + i + v * kEach, tile.columns[c][v]); });
    });
  }

  const View<T> a_;
  const int n_;
  // The columns of L, Y and the inverse, one after the other, and those of Y^H.
  T* l_[std::max(kFactorOrder<T>, kInverseOrder<T> + kShift) + kWidth];
  T* const* const adjoint_ = l_ + kShift;
  alignas(T) std::byte factors_[(kFactorOrder<T> + kWidth) * kWidth * sizeof(T)];  // of a panel
  R reciprocals_[kWidth];  // of its diagonal
};

}  // namespace

template <class T>
int FactorCompact(const View<T>& a) {
  constexpr int kFew = kIsComplex<T> ? 14 : 16;
  if (a.rows <= kFew) return FactorUnblocked(a);
  return OnStack<T>(Compact<T>::RoomToFactor(a.rows), [&](T* room) {
    Compact<T> copy(a, room, false);
    const int info = copy.ToFactor();
    copy.WriteBack();
    return info;
  });
}

template <class T>
void InvertCompact(const View<T>& u) {
  constexpr int kFew = kIsComplex<T> ? 10 : 12;
  if (u.rows <= kFew) return InvertUnblocked(u);
  WithRoom<T>(Compact<T>::RoomToInvert(u.rows), [&](T* room) {
    if (room == nullptr) return InvertUnblocked(u);
    Compact<T> copy(u, room, true);
    copy.ToInverse();
    copy.WriteBack();
  });
}

#define QLAPACK_DEFINE(letter, T)             \
  template int FactorCompact(const View<T>&); \
  template void InvertCompact(const View<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
