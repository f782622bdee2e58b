#include "householder/reflector_product.h"

#include <algorithm>
#include <span>

#include "gemm/registers.h"
#include "householder/block_reflector.h"
#include "householder/strip.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

// Each lane of a vector belongs to a line of its own, complex numbers taking two. A complex column
// of V serves as two real ones:
//
//     v^H x = (Re v)^T x - i (Im v)^T x,    x + v y = x + (Re v) y + (Im v) (i y)

constexpr int kColumns = 8;  ///< real ones, of a group

template <class T>
constexpr int kGroup = ReflectorProduct<T>::kGroup;

/// The vectors of a strip of lines. Each needs a register for every column of V.
constexpr int kVectors = kVectorBytes == 32 ? 1 : 2;
template <class T, int Vectors>
constexpr int kLines = Vectors* kElements<T>;

/// So many strips pass by a group one after the other, while it is in the cache.
constexpr int kStrips = 128 / (kVectors * kVectorBytes);

/// A number for each column of V and each line of a strip.
template <class T, int Vectors>
struct Products {
  Wide<Real<T>> of[kColumns][Vectors];
};

/// The first `Count` columns of V times some lines, from row v on forward or backward.
template <int Vectors, int Count, class T>
[[gnu::always_inline]] inline Products<T, Vectors> MultiplyRows(int rows, int direction, const T* v,
                                                                const T* x, std::int64_t step) {
  using R = Real<T>;
  // Apart from the result, which might lie where V or the lines do: so they stay in registers.
  Wide<R> sums[Count][Vectors] = {};
  const R* row = reinterpret_cast<const R*>(v);
  const R* lines = reinterpret_cast<const R*>(x);
  for (; rows > 0; --rows, row += direction * kColumns, lines += direction * step * kParts<T>) {
    const Factors<R, kColumns> factors(row);
    Wide<R> values[Vectors];
    Unroll<Vectors>([&](auto k) { values[k] = Load(lines + k * kLanes<R>); });
    Unroll<Count>([&](auto i) {
      Unroll<Vectors>(
          [&](auto k) { sums[i][k] = factors.template AddProduct<i>(sums[i][k], values[k]); });
    });
  }
  Products<T, Vectors> result;
  if constexpr (Count < kColumns) result = {};
  Unroll<Count * Vectors>(
      [&](auto n) { result.of[n / Vectors][n % Vectors] = sums[n / Vectors][n % Vectors]; });
  return result;
}

/// Long columns are multiplied piece by piece: that keeps rounding errors of sums small.
constexpr int kPiece = 64;
/// They are changed in longer ones, for what is done to be written meanwhile.
constexpr int kRowsToWrite = 256;

/// V^H x, and for complex lines i times that. Calls prepare(rows) when it needs so many of them.
/// The unit elements, in the first rows or backward in the last ones, make the largest products.
/// Each sum ends there, for all others to be added among themselves.
template <int Vectors, int Count, class T, class Prepare>
Products<T, Vectors> MultiplyWithAdjoint(int rows, bool isBackward, const T* v, const T* x,
                                         std::int64_t step, Prepare prepare) {
  Products<T, Vectors> sums;
  const int pieces = (rows + kPiece - 1) / kPiece;
  for (int i = 0; i < pieces; ++i) {
    const int begin = (isBackward ? i : (i + 1) % pieces) * kPiece;
    const int end = std::min(begin + kPiece, rows);
    prepare(end);
    const std::int64_t first = isBackward ? begin : end - 1;
    const auto others = MultiplyRows<Vectors, Count>(end - begin, isBackward ? 1 : -1,
                                                     v + first * kGroup<T>, x + first * step, step);
    Unroll<kColumns * Vectors>([&](auto n) {
      auto& sum = sums.of[n / Vectors][n % Vectors];
      const auto& other = others.of[n / Vectors][n % Vectors];
      sum = i == 0 ? other : sum + other;
    });
  }
  if constexpr (kIsComplex<T>) {
    Unroll<kGroup<T> * Vectors>([&](auto n) {
      auto& real = sums.of[n / Vectors * 2][n % Vectors];
      auto& imaginary = sums.of[n / Vectors * 2 + 1][n % Vectors];
      real -= TimesI<Real<T>>(imaginary);
      imaginary = TimesI<Real<T>>(real);
    });
  }
  return sums;
}

/// Long vectors are added by units of their own: so two sums, neither of which waits for the other,
/// take less time than one. Short ones would take more.
constexpr int kSums = kVectorBytes == 16 ? 1 : 2;

/// x := x + V y for the same. The products are added among themselves first: so x is rounded once.
template <int Vectors, int Count, class T, class Step>
void AddProduct(std::int64_t rows, const T* v, const Products<T, Vectors>& products, T* x,
                Step step) {
  using R = Real<T>;
  const Products<T, Vectors> y = products;  // which stays in registers, whatever is written to x
  const R* row = reinterpret_cast<const R*>(v);
  R* lines = reinterpret_cast<R*>(x);
  for (; rows > 0; --rows, row += kColumns, lines += step * kParts<T>) {
    const Factors<R, kColumns> factors(row);
    Wide<R> sums[kSums][Vectors];
    Unroll<Count>([&](auto i) {
      Unroll<Vectors>([&](auto k) {
        auto& sum = sums[i % kSums][k];
        if constexpr (i < kSums) {
          sum = factors.template Get<i>() * y.of[i][k];
        } else {
          sum = factors.template AddProduct<i>(sum, y.of[i][k]);
        }
      });
    });
    Unroll<Vectors>([&](auto k) {
      if constexpr (kSums == 2) sums[0][k] += sums[1][k];
      Store(lines + k * kLanes<R>, Load(lines + k * kLanes<R>) + sums[0][k]);
    });
  }
}

/// Turns V^H x into -y, where x - V y is what the reflectors one after the other make of x:
///
///     y(i) = tau(i) (v(i)^H x - sum of v(i)^H v(l) y(l) over the reflectors l before)
template <bool IsAscending, int Vectors, class T>
[[gnu::always_inline]] inline void Substitute(int count, const T* couplings, const T* factors,
                                              Products<T, Vectors>& y) {
  using R = Real<T>;
  Unroll<kGroup<T>>([&](auto turn) __attribute__((always_inline)) {
    constexpr int i = IsAscending ? int(turn) : kGroup<T> - 1 - turn;
    if (i >= count) return;
    const R* const row = reinterpret_cast<const R*>(couplings + i * kGroup<T>);
    const R* const factor = reinterpret_cast<const R*>(factors + i);
    Unroll<Vectors>([&](auto k) {
      Wide<R> sum = y.of[i * kParts<T>][k];
      Unroll<turn * kParts<T>>([&](auto before) {
        constexpr int l = IsAscending ? int(before) : kColumns - 1 - before;
        sum = Fma(Broadcast(row[l]), y.of[l][k], sum);
      });
      Wide<R> product = sum * Broadcast(factor[0]);
      if constexpr (kIsComplex<T>) {
        product = Fma(TimesI<R>(sum), Broadcast(factor[1]), product);
        y.of[i * kParts<T> + 1][k] = TimesI<R>(product);
      }
      y.of[i * kParts<T>][k] = product;
    });
  });
}

}  // namespace

template <class T>
std::int64_t ReflectorProduct<T>::Room(int rows, int groups) {
  return (groups * (std::int64_t{rows} + kGroup + 2) + 2) * kGroup;
}

template <class T>
std::int64_t ReflectorProduct<T>::WorkSize(int rows) {
  return std::int64_t{rows} * kStrips * kLines<T, kVectors>;
}

template <class T>
typename ReflectorProduct<T>::Group ReflectorProduct<T>::GroupAt(int p) const {
  const int before = p * kGroup;
  T* const couplings = room_ + p % ready_ * (std::int64_t{stored_.rows} + kGroup + 2) * kGroup;
  T* const factors = couplings + kGroup * kGroup;
  return {std::min(kGroup, stored_.columns - before),
          isBackward_ ? 0 : before,
          stored_.rows - before,
          couplings,
          factors,
          factors + kGroup};
}

template <class T>
void ReflectorProduct<T>::MakeReady(Range groups) const {
  for (int p = groups.begin; p < groups.end; ++p) MakeReady(p);
}

template <class T>
void ReflectorProduct<T>::MakeReady(int p) const {
  const auto& [count, firstRow, rows, couplings, factors, v] = GroupAt(p);
  const int first = isBackward_ ? stored_.columns - p * kGroup - count : p * kGroup;

  // What isn't stored is written out: the unit elements and the zeros beside them. So is a row at
  // the end, as long vectors read more than one.
  const std::int64_t size = std::int64_t{rows} * kGroup;
  ReadRows<kGroup, T>(stored_.Block(firstRow, first, rows, count), v);
  std::fill_n(v + size, kGroup, T(0));
  if (kIsComplex<T> && stored_.isAdjoint != isForAdjoints_) std::transform(v, v + size, v, Conj<T>);
  T* const units = v + (isBackward_ ? std::int64_t{rows - count} * kGroup : 0);
  for (int i = 0; i < count; ++i) {
    for (int j = 0; j < i; ++j) units[isBackward_ ? i * kGroup + j : j * kGroup + i] = 0;
    units[i * (kGroup + 1)] = 1;
  }

  // The couplings are products with lines, too: the rows of V.
  constexpr int kEach = std::min(kGroup, kLines<T, 1>);
  for (int l = 0; l < kGroup; l += kEach) {
    const auto products =
        MultiplyWithAdjoint<1, kColumns>(rows, isBackward_, v, v + l, kGroup, [](int) {});
    for (int i = 0; i < kGroup; ++i) {
      StoreElements(couplings + i * kGroup + l, kEach, products.of[i * kParts<T>][0]);
    }
  }
  const bool isConjugated = (op_ != Op::None) != isForAdjoints_;
  for (int i = 0; i < kGroup; ++i) {
    factors[i] = i >= count ? T(0) : isConjugated ? -Conj(tau_[first + i]) : -tau_[first + i];
  }
}

template <class T>
bool ReflectorProduct<T>::AreFinite(Range groups) const {
  for (int p = groups.begin; p < groups.end; ++p) {
    const Group group = GroupAt(p);
    const T* const longest = group.couplings + (isBackward_ ? group.count - 1 : 0) * kGroup;
    if (!qlapack::AreFinite(group.count, group.factors, longest, 1)) return false;
  }
  return true;
}

/// A group of few reflectors takes less than all columns of V.
template <class T>
template <class Strip>
void ReflectorProduct<T>::ApplyGroup(const Group& group, int top, bool isLast, Strip& strip) const {
  const int columns = group.count * kParts<T>;
  columns <= 2   ? ApplyColumns<2>(group, top, isLast, strip)
  : columns <= 4 ? ApplyColumns<4>(group, top, isLast, strip)
                 : ApplyColumns<kColumns>(group, top, isLast, strip);
}

template <class T>
template <int Count, class Strip>
void ReflectorProduct<T>::ApplyColumns(const Group& group, int top, bool isLast,
                                       Strip& strip) const {
  constexpr int kVectors = Strip::kWidth / kElements<T>;
  constexpr std::integral_constant<int, Strip::kWidth> kOwnStep;
  const int first = group.firstRow - top;
  auto products = MultiplyWithAdjoint<kVectors, Count>(
      group.rows, isBackward_, group.v, strip.Row(first), strip.Step(),
      [&](int rows) { strip.ReadTo(first + rows); });
  const bool isAscending = (op_ != Op::None) != isBackward_;
  isAscending ? Substitute<true>(group.count, group.couplings, group.factors, products)
              : Substitute<false>(group.count, group.couplings, group.factors, products);
  for (std::int64_t i = 0; i < group.rows; i += kRowsToWrite) {
    const int count = std::min<std::int64_t>(group.rows - i, kRowsToWrite);
    const T* const v = group.v + i * kGroup;
    T* const lines = strip.Row(first + i);
    strip.IsInPlace() ? AddProduct<kVectors, Count>(count, v, products, lines, strip.Step())
                      : AddProduct<kVectors, Count>(count, v, products, lines, kOwnStep);
    if (isLast) strip.WriteTo(first + i + count);
  }
}

template <class T>
template <int Vectors>
void ReflectorProduct<T>::PassStrips(Range groups, std::optional<int> unit, const View<T>& c,
                                     T* work) const {
  const Group longest = GroupAt(groups.begin);
  const int top = unit ? 0 : longest.firstRow, rows = unit ? c.rows : longest.rows;
  Strip<T, Vectors> strips[kStrips];
  constexpr int kWidth = Strip<T, Vectors>::kWidth;
  for (std::int64_t first = 0; first < c.columns; first += kStrips * kWidth) {
    const int columns = std::min<std::int64_t>(kStrips * kWidth, c.columns - first);
    const std::span used(strips, (columns + kWidth - 1) / kWidth);
    for (int i = 0; auto& strip : used) {
      const View<T> lines = c.Block(top, first + i, rows, std::min(kWidth, columns - i));
      strip = {lines, work + std::int64_t{i} * rows, !unit && groups.Count() == 1};
      if (unit) strip.BecomeIdentity(*unit + first + i);
      i += kWidth;
    }
    for (int i = groups.Count() - 1; i >= 0; --i) {
      const Group group = GroupAt(op_ == Op::None ? groups.begin + i : groups.end - 1 - i);
      if (unit && !group.Changes(*unit + first, columns)) continue;
      for (auto& strip : used) ApplyGroup(group, top, i == 0, strip);
    }
    for (auto& strip : used) strip.WriteTo(rows);
  }
}

/// A few lines need only one vector.
template <class T>
void ReflectorProduct<T>::PassLines(Range groups, std::optional<int> unit, const View<T>& c,
                                    T* work) const {
  if (c.columns <= kLines<T, 1>) return PassStrips<1>(groups, unit, c, work);
  const int rest = c.columns % kLines<T, kVectors>;
  const int narrow = rest <= kLines<T, 1> ? rest : 0;
  const int wide = c.columns - narrow;
  PassStrips<kVectors>(groups, unit, c.Block(0, 0, c.rows, wide), work);
  PassStrips<1>(groups, unit ? *unit + wide : unit, c.Block(0, wide, c.rows, narrow), work);
}

template <class T>
void ReflectorProduct<T>::Apply(Range groups, const View<T>& c, T* work) const {
  PassLines(groups, {}, c, work);
}

template <class T>
void ReflectorProduct<T>::Form(Range groups, int unit, const View<T>& q, T* work) const {
  PassLines(groups, unit, q, work);
}

#define QLAPACK_DEFINE(letter, T) template class ReflectorProduct<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
