// Products with several columns of a matrix at once, in vectors: each element is read once for all
// that it is needed for. Lengths are whole vectors.
#pragma once

#include <cstdint>

#include "vectors/simd.h"

namespace qlapack {

/// How many real numbers an element is made of.
template <class T>
inline constexpr int kParts = kIsComplex<T> ? 2 : 1;

/// How many elements a vector holds.
template <class T>
inline constexpr int kElements = kLanes<Real<T>> / kParts<T>;

template <class T>
Wide<Real<T>> LoadElements(const T* from) {
  return Load(reinterpret_cast<const Real<T>*>(from));
}
template <class T>
void StoreElements(T* to, Wide<Real<T>> x) {
  Store(reinterpret_cast<Real<T>*>(to), x);
}

/// i x for a vector of complex elements.
template <class R>
Wide<R> TimesI(Wide<R> x) {
  return Shuffle<R>(-x, x,
                    [](int lane) { return lane % 2 == 0 ? lane + 1 : kLanes<R> + lane - 1; });
}

/// A number that multiplies whole vectors: its parts, each in all lanes.
template <class T>
struct Factor {
  explicit Factor(T factor) {
    parts[0] = Broadcast<Real<T>>(std::real(factor));
    if constexpr (kIsComplex<T>) parts[1] = Broadcast<Real<T>>(std::imag(factor));
  }
  Wide<Real<T>> parts[kParts<T>];
};

/// A sum of products a f of vectors with numbers. Those with the imaginary parts of complex numbers
/// are kept apart and turned once, in the end.
template <class T>
class SumOfMultiples {
 public:
  void Add(Wide<Real<T>> a, const Factor<T>& f) {
    Unroll<kParts<T>>([&](auto i) { sums_[i] = Fma(a, f.parts[i], sums_[i]); });
  }
  Wide<Real<T>> Total() const {
    if constexpr (kIsComplex<T>) {
      return sums_[0] + TimesI<Real<T>>(sums_[1]);
    } else {
      return sums_[0];
    }
  }

 private:
  Wide<Real<T>> sums_[kParts<T>] = {};
};

/// Products a^H x of `Count` vectors a with one x.
template <class T, int Count>
class DotProducts {
  using R = Real<T>;

 public:
  /// The part of x that the next elements of each a meet.
  struct Partner {
    explicit Partner(Wide<R> x) {
      parts[0] = x;
      if constexpr (kIsComplex<T>) parts[1] = -TimesI<R>(x);
    }
    Wide<R> parts[kParts<T>];
  };

  template <int I>
  void Add(Wide<R> a, const Partner& x) {
    Unroll<kParts<T>>([&](auto part) {
      Wide<R>& sum = sums_[kParts<T> * I + part];
      sum = Fma(a, x.parts[part], sum);
    });
  }

  /// Adds the products to `Count` numbers.
  void AddTo(T* to) const {
    // Sums of neighbours, of two vectors in one, until each lane holds the sum of a whole vector.
    Wide<R> sums[kSums];
    Unroll<kSums>([&](auto i) { sums[i] = sums_[i]; });
    int count = kSums;
    for (int lanes = kLanes<R>; lanes > 1; lanes /= 2) {
      const int half = (count + 1) / 2;
      for (int i = 0; i < half; ++i) {
        sums[i] = SumsOfNeighbours(sums[2 * i % count], sums[(2 * i + 1) % count]);
      }
      count = half;
    }
    R* const parts = reinterpret_cast<R*>(to);
    for (int i = 0; i < kSums; ++i) parts[i] += sums[i / kLanes<R>][i % kLanes<R>];
  }

 private:
  static constexpr int kSums = Count * kParts<T>;

  static Wide<R> SumsOfNeighbours(Wide<R> x, Wide<R> y) {
    return Shuffle<R>(x, y, [](int lane) { return 2 * lane; }) +
           Shuffle<R>(x, y, [](int lane) { return 2 * lane + 1; });
  }

  Wide<R> sums_[kSums] = {};
};

/// x^H y.
template <class T>
T DotProduct(std::int64_t count, const T* x, const T* y) {
  DotProducts<T, 1> product;
  for (std::int64_t i = 0; i < count; i += kElements<T>) {
    const typename DotProducts<T, 1>::Partner partner(LoadElements(y + i));
    product.template Add<0>(LoadElements(x + i), partner);
  }
  T result = 0;
  product.AddTo(&result);
  return result;
}

/// `Count` neighbouring columns of a Hermitian matrix, each of whose elements counts for its row
/// and for its column.
template <class T, int Count>
class HermitianColumns {
 public:
  /// x holds the elements that belong to the columns.
  explicit HermitianColumns(const T* x)
      : HermitianColumns(x, std::make_integer_sequence<int, Count>()) {}

  /// y := y + A x(columns) for some rows of the columns, with the elements of x and y in these
  /// rows.
  [[gnu::always_inline]] void AddRows(std::int64_t rows, const T* a, std::int64_t lda, const T* x,
                                      T* y) {
    // Processors fetch so many columns ahead by themselves only late in each page.
    AddRows<1024>(rows, a, lda, kElements<T>, x, y);
  }

  /// The same for rows packed together: a vector of each column, then the next one of each.
  [[gnu::always_inline]] void AddPackedRows(std::int64_t rows, const T* a, const T* x, T* y) {
    AddRows<4096>(rows, a, kElements<T>, Count * kElements<T>, x, y);
  }

  /// y(columns) := y(columns) + A^H x for all rows so far.
  void AddColumnsTo(T* y) const { products_.AddTo(y); }

 private:
  /// The columns are `columnStep` apart, and their vectors `vectorStep`.
  template <int BytesAhead>
  [[gnu::always_inline]] void AddRows(std::int64_t rows, const T* a, std::int64_t columnStep,
                                      std::int64_t vectorStep, const T* x, T* y) {
    for (std::int64_t i = 0; i < rows; i += kElements<T>, a += vectorStep) {
      const typename DotProducts<T, Count>::Partner partner(LoadElements(x + i));
      SumOfMultiples<T> sum;
      Unroll<Count>([&](auto j) {
        const T* const next = a + j * columnStep;
        __builtin_prefetch(reinterpret_cast<const char*>(next) + BytesAhead);
        const Wide<Real<T>> column = LoadElements(next);
        sum.Add(column, factors_[j]);
        products_.template Add<j>(column, partner);
      });
      StoreElements(y + i, LoadElements(y + i) + sum.Total());
    }
  }

  template <int... I>
  HermitianColumns(const T* x, std::integer_sequence<int, I...>) : factors_{Factor<T>(x[I])...} {}

  const Factor<T> factors_[Count];
  DotProducts<T, Count> products_;
};

}  // namespace qlapack
