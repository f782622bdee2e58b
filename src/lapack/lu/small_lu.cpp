#include "lapack/lu/small_lu.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <utility>

#include "lapack/lu/pivot.h"

namespace qlapack {
namespace {

/// Works on a copy, in which no row ever moves. That of a pivot leaves for its place in U, and
/// later steps pass it by. L is put in order in the end.
template <class T, int Vectors>
class SmallLu {
  using R = Real<T>;
  using Column = Wide<R>[Vectors];
  using Masks = Indices<T>[Vectors];
  static constexpr int kEach = kElements<T>;
  static constexpr int kRows = Vectors * kEach;

 public:
  /// Returns INFO. With every call inlined, the registers hold what counts.
  [[gnu::flatten]] static int Factor(const LuPanel<T>& matrix) { return SmallLu(matrix).Run(); }

 private:
  explicit SmallLu(const LuPanel<T>& matrix)
      : m_(matrix.rows), n_(matrix.columns), a_(matrix.a), lda_(matrix.lda), ipiv_(matrix.ipiv) {
    constexpr int kLast = kRows - kEach;
    for (int j = 0; j < n_; ++j) {
      const T* const from = a_ + j * lda_;
      Unroll<Vectors - 1>(
          [&](auto v) { StoreElements(At(v * kEach, j), LoadElements(from + v * kEach)); });
      StoreElements(At(kLast, j), LoadElements(from + kLast, m_ - kLast));
    }
    for (int i = 0; i < m_; ++i) order_[i] = places_[i] = i;
  }

  int Run() {
    Column x;          // the column whose turn it is
    Masks candidates;  // the bits of a size, in the rows that can still have a pivot
    Unroll<Vectors>([&](auto v) {
      x[v] = LoadElements(At(v * kEach, 0));
      const auto isInMatrix = ElementNumbers<T>() < Indices<T>{} + Index<T>(m_ - v * kEach);
      candidates[v] = isInMatrix ? Indices<T>{} + std::numeric_limits<Index<T>>::max() : 0;
    });
    const int pivots = std::min(m_, n_);
    int info = 0;
    for (int j = 0; j < pivots; ++j) {
      const auto [row, size] = FindPivot(j, x, candidates);
      Unroll<Vectors>([&](auto v) {
        x[v] = candidates[v] != 0 ? x[v] : Wide<R>{};
        const auto isPivot = ElementNumbers<T>() == Indices<T>{} + Index<T>(row - v * kEach);
        candidates[v] = isPivot ? Indices<T>{} : candidates[v];
      });
      const T pivot = *At(row, j);
      T scale = 0;
      if (!(size < std::numeric_limits<R>::min())) {
        scale = ReciprocalOfPivot(pivot, size);
      } else if (pivot != T(0)) {  // The reciprocal may overflow.
        constexpr R kRaise = 1 / std::numeric_limits<R>::min();
        Unroll<Vectors>([&](auto v) { x[v] *= kRaise; });
        scale = Reciprocal(pivot * kRaise);
      } else if (info == 0) {
        info = j + 1;
      }
      Eliminate(j, row, scale, x);
    }
    if constexpr (kRows > 1) {  // g++ 14 would warn of others
      for (int j = 0; j < pivots; ++j) {
        T* const l = a_ + j * lda_;
        for (int i = j + 1; i < m_; ++i) l[i] = *At(order_[i], j);
      }
    }
    return info;
  }

  struct Pivot {
    int row;  ///< of the copy
    R size;
  };

  /// Chooses the pivot of column j, and interchanges rows in the order that they will have.
  Pivot FindPivot(int j, const Column& x, const Masks& candidates) {
    Column sizes;
    Wide<R> largest = Broadcast(R(-1));
    Unroll<Vectors>([&](auto v) {
      sizes[v] = reinterpret_cast<Wide<R>>(reinterpret_cast<Indices<T>>(x[v]) & candidates[v]);
      if constexpr (kIsComplex<T>) sizes[v] += Swapped<R>(sizes[v]);
      largest = Larger<R>(sizes[v], largest);
    });
    largest = LargestLane<R>(largest);
    R size = largest[0];
    int row = size > 0 ? FirstOf(LanesEqualTo<T>(largest, sizes)) : order_[j];
    if (const R onDiagonal = Abs1(*At(order_[j], j)); std::isnan(onDiagonal)) [[unlikely]] {
      row = order_[j];
      size = onDiagonal;
    }
    const int place = places_[row];
    ipiv_[j] = place + 1;
    places_[order_[j]] = place;
    order_[place] = order_[j];
    order_[j] = row;
    return {row, size};
  }

  /// The row that would come first, of those whose lanes are set.
  int FirstOf(std::uint64_t lanes) const {
    int first = __builtin_ctzll(lanes) / kParts<T>;
    if constexpr (kIsComplex<T>) lanes &= 0x5555555555555555;
    while ((lanes &= lanes - 1) != 0) {
      const int row = __builtin_ctzll(lanes) / kParts<T>;
      if (places_[row] < places_[first]) first = row;
    }
    return first;
  }

  /// Turns x, which is column j, into one of L, and takes multiples of it from the columns behind.
  /// Then x is the next one. Products are rounded before they meet A: with equal columns, a fused
  /// operation would leave their errors where the second one has to become zero.
  void Eliminate(int j, int row, T scale, Column& x) {
    const ::qlapack::Factor<T> minusScale(-scale);
    Addend<T> minus[Vectors];
    T* u = a_ + j + j * lda_;
    *u = *At(row, j);
    Unroll<Vectors>([&](auto v) {
      const Wide<R> l = Addend<T>(x[v]).Times(minusScale);
      minus[v] = Addend<T>(l);
      StoreElements(At(v * kEach, j), -l);
    });
    const auto update = [&](int k, Column& y) {
      u += lda_;
      *u = *At(row, k);
      const ::qlapack::Factor<T> factor(*u);
      Unroll<Vectors>([&](auto v) {
        y[v] = LoadElements(At(v * kEach, k)) + minus[v].Times(factor);
        StoreElements(At(v * kEach, k), y[v]);
      });
    };
    if (j + 1 < n_) update(j + 1, x);
    Column others;
    for (int k = j + 2; k < n_; ++k) update(k, others);
  }

  T* At(int i, int j) { return reinterpret_cast<T*>(copy_) + i + j * kRows; }

  const int m_, n_;
  T* const a_;
  const std::int64_t lda_;
  int* const ipiv_;
  int order_[kRows];   ///< the row of the copy that stands in each place
  int places_[kRows];  ///< and where each stands
  alignas(64) std::byte copy_[kRows * kSmallOrder<T> * sizeof(T)];
};

template <class T, int... Before>
constexpr auto FactorBy(std::integer_sequence<int, Before...>) {
  return std::array{&SmallLu<T, Before + 1>::Factor...};
}

}  // namespace

template <class T>
int FactorLuByLoops(const LuPanel<T>& matrix) {
  const auto& [m, n, a, lda, ipiv] = matrix;
  int info = 0;
  for (int j = 0; j < std::min(m, n); ++j) {
    T* const l = a + std::int64_t{j} * lda;
    int pivot = j;
    Real<T> largest = Abs1(l[j]);
    for (int i = j + 1; i < m; ++i) {
      const Real<T> size = Abs1(l[i]);
      pivot = size > largest ? i : pivot;  // without a branch, which nobody could foresee
      largest = size > largest ? size : largest;
    }
    ipiv[j] = pivot + 1;
    const T value = l[pivot];  // before it moves: what was just written isn't there at once
    for (std::int64_t k = 0; k < n; ++k) std::swap(a[j + k * lda], a[pivot + k * lda]);
    if (largest >= std::numeric_limits<Real<T>>::min()) {
      const T scale = Reciprocal(value);
      for (int i = j + 1; i < m; ++i) l[i] *= scale;
    } else if (largest == 0) {
      if (info == 0) info = j + 1;
    } else {
      for (int i = j + 1; i < m; ++i) l[i] /= value;
    }
    for (std::int64_t k = j + 1; k < n; ++k) {
      T* const column = a + k * lda;
      for (int i = j + 1; i < m; ++i) column[i] -= l[i] * column[j];
    }
  }
  return info;
}

template <class T>
int FactorSmall(const LuPanel<T>& matrix) {
  constexpr int kEach = kElements<T>;
  static constexpr auto kFactor =
      FactorBy<T>(std::make_integer_sequence<int, kSmallOrder<T> / kEach>());
  return kFactor[(matrix.rows - 1) / kEach](matrix);
}

#define QLAPACK_DEFINE(letter, T)                  \
  template int FactorLuByLoops(const LuPanel<T>&); \
  template int FactorSmall(const LuPanel<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
