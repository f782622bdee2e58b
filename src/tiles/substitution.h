// Triangular systems with few right-hand sides, solved by substitution: what counts is that A is
// read once, and that few steps wait for each other.
#pragma once

#include <algorithm>
#include <array>
#include <limits>

#include "frame/options.h"
#include "threads/threads.h"
#include "vectors/products.h"

namespace qlapack {

/// Solves G x = b, where G is a triangle of A or its adjoint. Unknowns are numbered in the order in
/// which they are found: either from the first one on, or from the last one backwards. So G is
/// always seen as a lower triangle.
template <class T>
class Substitution {
  using R = Real<T>;

 public:
  /// So many unknowns are found in registers. Ranges of unknowns are whole blocks, but the last
  /// one.
  static constexpr int kBlock = std::max(8, kElements<T>);

  Substitution(Triangle triangle, bool isAdjoint, Diagonal diagonal, int n, const T* a,
               std::int64_t lda)
      : isAdjoint_(isAdjoint),
        step_((triangle == Triangle::Lower) != isAdjoint ? 1 : -1),
        isUnit_(diagonal == Diagonal::Unit),
        start_(step_ > 0 ? 0 : n - 1),
        a_(a),
        lda_(lda) {}

  /// The first row that these unknowns take.
  std::int64_t FirstRow(Range unknowns) const {
    return RowOf(step_ > 0 ? unknowns.begin : unknowns.end - 1);
  }

  /// Solves for these unknowns in some columns.
  void Solve(Range unknowns, int columns, T* x, std::int64_t ldx) const {
    for (std::int64_t first = unknowns.begin; first < unknowns.end; first += kBlock) {
      const Range block = {first, std::min(first + kBlock, unknowns.end)};
      T inverses[kBlock];
      bool areFinite = true;
      for (std::int64_t i = first; i < block.end && !isUnit_; ++i) {
        const T pivot = *PlaceOfG(RowOf(i), i);
        if (Abs1(pivot) < std::numeric_limits<R>::min()) {
          areFinite = false;
        } else {
          inverses[i - first] = Reciprocal(pivot);
        }
      }
      const auto solve =
          areFinite ? kSolveBlock[block.Count() - 1] : &Substitution::SolveByDivision;
      for (int j = 0; j < columns; ++j) {
        T* const column = x + j * ldx;
        if (isAdjoint_) Subtract(block, {unknowns.begin, first}, column, column);
        (this->*solve)(block, inverses, column);
        if (!isAdjoint_) Subtract({block.end, unknowns.end}, block, column, column);
      }
    }
  }

  /// y(rows) := y(rows) - G(rows, known) x(known).
  void Subtract(Range rows, Range known, const T* x, T* y) const {
    if (rows.Count() <= 0 || known.Count() == 0) return;
    isAdjoint_ ? SubtractProducts(rows, known, x, y) : SubtractMultiples(rows, known, x, y);
  }

 private:
  std::int64_t RowOf(std::int64_t unknown) const { return start_ + step_ * unknown; }

  /// The place of G in some row, for some unknown.
  const T* PlaceOfG(std::int64_t row, std::int64_t unknown) const {
    const std::int64_t column = RowOf(unknown);
    return a_ + (isAdjoint_ ? column + row * lda_ : row + column * lda_);
  }

  template <int Count>
  void SolveBlock(Range block, const T* inverses, T* x) const {
    T* const place = x + RowOf(block.begin);
    const T* const corner = PlaceOfG(RowOf(block.begin), block.begin);
    const std::int64_t toNextRow = step_ * (isAdjoint_ ? lda_ : 1);
    const std::int64_t toNextColumn = step_ * (isAdjoint_ ? 1 : lda_);
    // The conjugate unknowns solve the system of conj(G), which is what is stored of an adjoint.
    const auto conjugatedIfAdjoint = [&](const T& x) { return isAdjoint_ ? Conj(x) : x; };
    T unknowns[Count];
    Unroll<Count>([&](auto i) { unknowns[i] = conjugatedIfAdjoint(place[step_ * i]); });
    Unroll<Count>([&](auto j) {
      if (!isUnit_) unknowns[j] = Fma(inverses[j], unknowns[j], -T());  // -0 keeps the signs of 0
      Unroll<Count - 1 - j>([&](auto below) {
        constexpr int i = j + 1 + below;
        unknowns[i] = Fma(-corner[i * toNextRow + j * toNextColumn], unknowns[j], unknowns[i]);
      });
    });
    Unroll<Count>([&](auto i) { place[step_ * i] = conjugatedIfAdjoint(unknowns[i]); });
  }
  template <int... Before>
  static constexpr auto SolveBlocks(std::integer_sequence<int, Before...>) {
    return std::array{&Substitution::SolveBlock<Before + 1>...};
  }
  static constexpr auto kSolveBlock = SolveBlocks(std::make_integer_sequence<int, kBlock>());

  /// For pivots so small that the reciprocal may overflow.
  void SolveByDivision(Range block, const T*, T* x) const {
    const auto g = [&](std::int64_t i, std::int64_t k) {
      const T element = *PlaceOfG(RowOf(i), k);
      return isAdjoint_ ? Conj(element) : element;
    };
    for (std::int64_t i = block.begin; i < block.end; ++i) {
      T& unknown = x[RowOf(i)];
      for (std::int64_t k = block.begin; k < i; ++k) unknown -= g(i, k) * x[RowOf(k)];
      unknown /= g(i, i);
    }
  }

  /// By columns of A, some of them at once.
  void SubtractMultiples(Range rows, Range known, const T* x, T* y) const {
    constexpr int kAtOnce = 8;
    const std::int64_t count = rows.Count();
    const std::int64_t whole = count - count % kElements<T>;
    T* const to = y + FirstRow(rows);
    for (std::int64_t k = known.begin; k < known.end; k += kAtOnce) {
      const T* const a = PlaceOfG(FirstRow(rows), k);
      const std::int64_t toNext = step_ * lda_;
      const auto factors = [&]<int... J>(std::integer_sequence<int, J...>) {
        return std::array{Factor<T>(-x[RowOf(k + J)])...};
      }
      (std::make_integer_sequence<int, kAtOnce>());
      const auto subtractFrom = [&](auto load) {
        SumOfMultiples<T> multiples;
        Unroll<kAtOnce>([&](auto j) { multiples.Add(load(a + j * toNext), factors[j]); });
        return load(to) + multiples.Total();
      };
      if (whole == 0) {
        const int few = static_cast<int>(count);
        const auto load = [=](const T* column) { return LoadElements(column, few); };
        StoreElements(to, few, subtractFrom(load));
        continue;
      }
      const auto sum = [&](std::int64_t i) {
        return subtractFrom([=](const T* column) { return LoadElements(column + i); });
      };
      // The last vector overlaps the one before, and is computed while that is still old.
      const Wide<R> last = sum(count - kElements<T>);
      for (std::int64_t i = 0; i < whole; i += kElements<T>) StoreElements(to + i, sum(i));
      StoreElements(to + count - kElements<T>, last);
    }
  }

  /// By rows of G, which are columns of A.
  void SubtractProducts(Range rows, Range known, const T* x, T* y) const {
    constexpr int kAtOnce = 8;
    const T* const from = x + FirstRow(known);
    for (std::int64_t first = rows.begin; first < rows.end; first += kAtOnce) {
      const int count = std::min<std::int64_t>(kAtOnce, rows.end - first);
      const T* places[kAtOnce];
      for (int i = 0; i < kAtOnce; ++i) {
        places[i] = a_ + FirstRow(known) + RowOf(first + std::min(i, count - 1)) * lda_;
      }
      DotProducts<T, kAtOnce> products;
      for (std::int64_t k = 0; k < known.Count(); k += kElements<T>) {
        const typename DotProducts<T, kAtOnce>::Partner partner(LoadElements(from + k));
        Unroll<kAtOnce>(
            [&](auto i) { products.template Add<i>(LoadElements(places[i] + k), partner); });
      }
      T sums[kAtOnce] = {};
      products.AddTo(sums);
      for (int i = 0; i < count; ++i) y[RowOf(first + i)] -= sums[i];
    }
  }

  const bool isAdjoint_;
  const int step_;
  const bool isUnit_;
  const std::int64_t start_;  ///< the row of unknown 0
  const T* const a_;
  const std::int64_t lda_;
};

}  // namespace qlapack
