// The inverse of a matrix of few rows, of which a column takes a few vectors.
#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <utility>

#include "frame/buffer.h"
#include "frame/units.h"
#include "vectors/products.h"

namespace qlapack {

template <class T>
class SmallInverse {
  using R = Real<T>;

 public:
  /// Up to this order it is faster than what large matrices need.
  static constexpr int kMostRows = 64;

  /// Puts the inverse in the place of the factors P L U. Returns false, with nothing done, if a
  /// pivot is so small that its reciprocal may overflow.
  static bool Invert(int n, T* a, std::int64_t lda, const int* ipiv) {
    return OnStack<T>(RoundUp(n, kRows) * n,
                      [=](T* room) { return SmallInverse(n, room).Invert(a, lda, ipiv); });
  }

 private:
  static constexpr int kVectors = kVectorBytes == 16 ? 8 / kParts<T> : 2;
  static constexpr int kRows = kVectors * kElements<T>;  // are found at once

  SmallInverse(int n, T* room) : n_(n), ld_(RoundUp(n, kRows)), columns_(room) {}

  bool Invert(T* a, std::int64_t lda, const int* ipiv) {
    for (int j = 0; j < n_; ++j) {
      const T pivot = a[j + j * lda];
      if (Abs1(pivot) < std::numeric_limits<R>::min()) return false;
      reciprocals_[j] = Reciprocal(pivot);
    }
    for (int j = 0; j < n_; ++j) FindX(j, a + j * lda);
    for (int j = n_ - 2; j >= 0; --j) FindY(j, a + j * lda);
    PutColumns(a, lda, ipiv);
    return true;
  }

  /// x(j) = (e(j) - X u(j)) / U(j,j), where column j of U is u(j) and its last element.
  void FindX(int j, const T* u) {
    T* const x = Column(j);
    const Factor<T> scale(-reciprocals_[j]);
    for (int i = 0; i < ld_; i += kRows) {
      const auto sums = MultiplesOfColumns(i, std::min(i, j), j, u);
      Unroll<kVectors>([&](auto v) {
        StoreElements(x + i + v * kElements<T>, Addend<T>(sums[v].Total()).Times(scale));
      });
    }
    x[j] = reciprocals_[j];
  }

  /// y(j) = x(j) - Y l(j), where column j of L is 1 and l(j).
  void FindY(int j, const T* l) {
    T* const y = Column(j);
    for (int i = 0; i < ld_; i += kRows) {
      const auto sums = MultiplesOfColumns(i, j + 1, n_, l);
      Unroll<kVectors>([&](auto v) {
        T* const place = y + i + v * kElements<T>;
        StoreElements(place, LoadElements(place) - sums[v].Total());
      });
    }
  }

  /// Some rows from i on of the columns begin, ..., end - 1, times their factors.
  std::array<SumOfMultiples<T>, kVectors> MultiplesOfColumns(int i, int begin, int end,
                                                             const T* factors) const {
    std::array<SumOfMultiples<T>, kVectors> sums;
    for (int k = begin; k < end; ++k) {
      const Factor<T> factor(factors[k]);
      Unroll<kVectors>(
          [&](auto v) { sums[v].Add(LoadElements(Column(k) + i + v * kElements<T>), factor); });
    }
    return sums;
  }

  /// A = Y P^T
  void PutColumns(T* a, std::int64_t lda, const int* ipiv) const {
    int order[kMostRows];
    std::iota(order, order + n_, 0);
    for (int j = n_ - 2; j >= 0; --j) std::swap(order[j], order[ipiv[j] - 1]);
    for (int j = 0; j < n_; ++j) CopyElements(n_, Column(order[j]), a + j * lda);
  }

  T* Column(int j) const { return columns_ + j * ld_; }

  const int n_;
  const int ld_;
  T* const columns_;
  T reciprocals_[kMostRows];
};

}  // namespace qlapack
