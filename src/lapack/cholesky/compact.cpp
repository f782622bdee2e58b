// With L L^H = A and Y = L^-H, by panels of a few columns:
//
//     L(i,j) = (A(i,j) - sum of L(i,k) L(j,k)^H) L(j,j)^-H     over k < j
//     Y(i,j) = (I(i,j) - sum of Y(i,k) L(j,k)^H) L(j,j)^-H     over k < j
//     A^-1(i,j) = sum of Y(i,k) Y(j,k)^H                       over k >= i
//
// These sums are all the work. Some rows of a panel stay in registers meanwhile.

#include "lapack/cholesky/compact.h"

#include <algorithm>
#include <cmath>
#include <limits>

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
  /// L begins with the first row of a panel. Y has nothing below its diagonal: with whole columns
  /// it lies above L, in columns some further on.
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
    const int wholePanels = RoundUp(n_, kWidth);
    for (int j = 0; j < wholePanels + (isInverted ? kShift : 0); ++j) {
      const int first = isInverted ? 0 : FirstRow(j);
      l_[j] = room - first;
      room += RoomFor(n_ - first);
    }
    for (int j = 0; j < wholePanels; ++j) ClearElements<kRows>(l_[j] + FirstRow(n_));
    CopiedTriangle<T, kWidth>(a_, l_).Read();
  }
  void WriteBack() const { CopiedTriangle<T, kWidth>(a_, l_).WriteBack(); }

  /// Returns INFO.
  int ToFactor() {
    for (int j = 0; j < n_; j += kWidth) {
      SetFactors<true>(l_, j, 0, j);
      const int done = FactorCorner(j);
      if (j + done == n_) break;
      if (done < kWidth) return j + done + 1;
      SetFactors<true>(l_, j, j, j + kWidth);
      for (int i = j + kRows; i < n_; i += kRows) {
        n_ - i > kRows / 2 ? FactorRows<kVectors>(i, j) : FactorRows<kVectors / 2>(i, j);
      }
    }
    return 0;
  }

  void ToInverse() {
    for (int j = 0; j < n_; j += kWidth) {
      SetFactors<true>(l_, j, 0, j + kWidth);
      for (int c = 0; c < kWidth; ++c) {
        reciprocals_[c] = j + c < n_ ? 1 / std::real(l_[j + c][j + c]) : 0;
      }
      for (int i = 0; i <= j; i += kRows) InvertRows(i, j);
    }
    for (int j = 0; j < n_; j += kWidth) {
      SetFactors<false>(y_, j, j, n_);
      for (int i = j / kRows * kRows; i < n_; i += kRows) MultiplyRows(i, j);
    }
    // Rounding may leave an imaginary part.
    for (int j = 0; j < n_; ++j) l_[j][j] = std::real(l_[j][j]);
  }

 private:
  // ---- the work on some rows of a panel

  template <int Vectors>
  [[gnu::noinline, gnu::flatten]] void FactorRows(int i, int j) {
    Tile<Vectors> tile = Get<Vectors>(i, j);
    AddProducts(l_, i, 0, j, tile);
    Solve(j, tile);
    Put(tile, l_, i, j);
  }

  [[gnu::noinline, gnu::flatten]] void InvertRows(int i, int j) {
    Tile<> tile;
    if (j < i + kRows) {
      R one[kWidth][kRows * kParts<T>] = {};
      for (int c = 0; c < kWidth; ++c) one[c][(j - i + c) * kParts<T>] = 1;
      Unroll<kWidth>([&](auto c) {
        Unroll<kVectors>([&](auto v) { tile.columns[c][v] = Load(one[c] + v * kLanes<R>); });
      });
    }
    AddProducts(y_, i, i, j, tile);
    Solve(j, tile);
    Put(tile, y_, i, j);
  }

  [[gnu::noinline, gnu::flatten]] void MultiplyRows(int i, int j) {
    Tile<> tile;
    AddProducts(y_, i, i, n_, tile);
    Put(tile, l_, i, j);
  }

  /// Factors the corner of a panel and solves for the rows beside it. Returns how many columns have
  /// a positive pivot.
  ///
  /// The next pivot waits for a single division: columns are scaled by the root aside.
  [[gnu::noinline, gnu::flatten]] int FactorCorner(int j) {
    Tile<> tile = Get(j, j);
    AddProducts(l_, j, 0, j, tile);
    int done = 0;
    UnrollWhile<kWidth>([&](auto c) {
      if (j + c == n_) return false;
      Wide<R>(&x)[kVectors] = tile.columns[c];
      constexpr int lane = c % kEach * kParts<T>;
      Wide<R> pivots = Shuffle<R>(x[c / kEach], x[c / kEach], [](int) { return lane; });
      if (!(pivots[0] > 0)) return false;
      R up = 1, down = 1;
      if (pivots[0] < std::numeric_limits<R>::min()) {  // its reciprocal may overflow
        up = kUpscale<R>;
        down = 1 / up;
        pivots *= up * up;
        Unroll<kVectors>([&](auto v) { x[v] *= up; });
      }
      const Wide<R> reciprocals = 1 / pivots;
      const R root = std::sqrt(pivots[0]);
      Addend<T> rows[kVectors];
      Unroll<kVectors>([&](auto v) { rows[v] = Addend<T>(x[v]); });
      Unroll<kWidth - 1 - c>([&](auto after) {
        constexpr int next = c + 1 + after;
        auto factor = Factor<T>::template Of<next % kEach>(Conjugated<T>(x[next / kEach]));
        factor.Scale(-reciprocals);
        Unroll<kVectors>([&](auto v) {
          Wide<R>& sum = tile.columns[next][v];
          sum = rows[v].AddTo(sum, factor);
        });
      });
      const R reciprocalRoot = 1 / root;  // not by the other reciprocal: the pivot may be infinite
      Unroll<kVectors>([&](auto v) {
        StoreElements(l_[j + c] + j + v * kEach, x[v] * Broadcast(reciprocalRoot));
      });
      l_[j + c][j + c] = root * down;
      reciprocals_[c] = reciprocalRoot * up;
      ++done;
      return true;
    });
    return done;
  }

  /// The factors of the panel's columns in steps begin, ..., end - 1: its rows of x, conjugated.
  template <bool IsNegative>
  void SetFactors(const T* const* x, int j, int begin, int end) {
    for (int k = begin; k < end; ++k) {
      for (int c = 0; c < kWidth; c += kEach) {
        const Wide<R> factors = Conjugated<T>(LoadElements(x[k] + j + c));
        Store(factors_ + (k * kWidth + c) * kParts<T>, IsNegative ? -factors : factors);
      }
    }
  }
  const T* FactorsOf(int k) const { return reinterpret_cast<const T*>(factors_) + k * kWidth; }

  /// Adds the products of rows of x, from i on, with the factors of steps begin, ..., end - 1.
  template <int Vectors>
  void AddProducts(const T* const* x, int i, int begin, int end, Tile<Vectors>& tile) const {
    for (int k = begin; k < end; ++k) {
      Wide<R> rows[Vectors];
      Unroll<Vectors>([&](auto v) { rows[v] = LoadElements(x[k] + i + v * kEach); });
      AddProduct<0>(rows, FactorsOf(k), tile);
    }
  }

  template <int First, int Vectors>
  static void AddProduct(const Wide<R> (&x)[Vectors], const T* factors, Tile<Vectors>& tile) {
    Addend<T> rows[Vectors];
    Unroll<Vectors>([&](auto v) { rows[v] = Addend<T>(x[v]); });
    Unroll<kWidth - First>([&](auto after) {
      constexpr int c = First + after;
      const Factor<T> factor(factors[c]);
      Unroll<Vectors>(
          [&](auto v) { tile.columns[c][v] = rows[v].AddTo(tile.columns[c][v], factor); });
    });
  }

  template <int Vectors>
  void Solve(int j, Tile<Vectors>& tile) const {
    Unroll<kWidth>([&](auto c) {
      Unroll<Vectors>([&](auto v) { tile.columns[c][v] *= Broadcast(reciprocals_[c]); });
      AddProduct<c + 1>(tile.columns[c], FactorsOf(j + c), tile);
    });
  }

  template <int Vectors = kVectors>
  Tile<Vectors> Get(int i, int j) const {
    Tile<Vectors> tile;
    Unroll<kWidth>([&](auto c) {
      Unroll<Vectors>(
          [&](auto v) { tile.columns[c][v] = LoadElements(l_[j + c] + i + v * kEach); });
    });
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
  // The columns of L, in the end those of the inverse, and of Y.
  T* l_[std::max(kFactorOrder<T>, kInverseOrder<T> + kShift) + kWidth];
  T* const* const y_ = l_ + kShift;
  R factors_[(kFactorOrder<T> + kWidth) * kWidth * kParts<T>];  // of a panel
  R reciprocals_[kWidth];                                       // of its diagonal
};

}  // namespace

template <class T>
int FactorCompact(const View<T>& a) {
  constexpr int kFew = 12;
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
