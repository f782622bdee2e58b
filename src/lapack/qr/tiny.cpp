/*
 * Factors matrices of very few rows, or of one column, with plain loops on the stored elements.
 * FactorTiny sends a long single column to FactorColumn; otherwise it makes one reflector after
 * another and applies each to the columns behind it at once. For an adjoint view, the columns past
 * the square part wait until all reflectors are known, and ReflectNeighbours then applies these in
 * the same order.
 */
#include "lapack/qr/tiny.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "householder/plain_elements.h"
#include "householder/reflector.h"
#include "lapack/qr/qrf_tuning.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

/// The columns behind the square part, where neighbours lie side by side: some at a time get all
/// reflectors.
template <class T>
void ReflectNeighbours(const PlainElements<T>& at, int order, const T* factors, int columns,
                       T* first, std::int64_t ld) {
  constexpr int kStep = kElements<T>;
  Wide<Real<T>> x[kTinyRows];
  for (int j = 0; j < columns; j += kStep) {
    const int count = std::min(kStep, columns - j);
    T* const column = first + j;
    for (int i = 0; i < order; ++i) {
      T* const row = column + i * ld;
      x[i] = count == kStep ? LoadElements(row) : LoadElements(row, count);
    }
    // The unit element of reflector i isn't stored, since at(i, i) holds R. So the product starts
    // from x[i] itself, and x[i] gets the change unscaled.
    for (int i = 0; i < order; ++i) {
      Wide<Real<T>> product = x[i];
      for (int l = i + 1; l < order; ++l) {
        product = Addend<T>(x[l]).AddTo(product, Factor<T>(Conj(at(l, i))));
      }
      const Addend<T> change(Addend<T>(product).Times(Factor<T>(factors[i])));
      x[i] += change.Elements();
      for (int l = i + 1; l < order; ++l) x[l] = change.AddTo(x[l], Factor<T>(at(l, i)));
    }
    for (int i = 0; i < order; ++i) {
      T* const row = column + i * ld;
      count == kStep ? StoreElements(row, x[i]) : StoreElements(row, count, x[i]);
    }
  }
}

/// A single reflector needs no loops over columns.
template <class T>
void FactorColumn(const View<T>& a, bool isBackward, T* tau) {
  const int step = a.isAdjoint ? a.ld : 1;
  T* const last = a.data + (a.rows - 1) * std::int64_t{step};
  const T own =
      Larfg(a.rows, isBackward ? *last : *a.data, isBackward ? a.data : a.data + step, step);
  *tau = a.isAdjoint ? Conj(own) : own;
}

}  // namespace

// The smaller dimension must not exceed kTinyRows, the length of factors.
template <class T>
bool FactorTiny(const View<T>& a, bool isBackward, T* tau) {
  using R = Real<T>;
  if (a.columns == 1 && a.rows > kTinyRows) return FactorColumn(a, isBackward, tau), true;
  const PlainElements<T> at(a, isBackward);
  const int order = std::min(a.rows, a.columns);
  R largest = 0;
  for (int j = 0; j < order; ++j) {
    for (int i = 0; i < a.rows; ++i) largest = std::max(largest, Abs1(at(i, j)));
  }
  constexpr R kLargest = std::is_same_v<R, float> ? 0x1p48 : 0x1p496;
  // Below this bound sums of squares can't overflow: in float, 2^48 squared is 2^96. Returning
  // here leaves the matrix and tau untouched.
  if (!(largest <= kLargest)) return false;

  const int columns = a.isAdjoint ? order : a.columns;
  T factors[kTinyRows];
  for (int i = 0; i < order; ++i) {
    T& alpha = at(i, i);
    R squareOfX = 0;
    for (int l = i + 1; l < a.rows; ++l) squareOfX += std::norm(at(l, i));
    const R square = std::norm(alpha) + squareOfX;
    T own = 0;
    const bool hasX = i + 1 < a.rows;
    if (square < 1 / kLargest || (hasX && squareOfX < 1 / kLargest)) {  // terms may be lost
      const int last = a.rows - 1, step = a.isAdjoint ? a.ld : 1;
      // Larfg steps upward through memory, but backward indices run downward, so x begins at its
      // last index.
      own = Larfg(a.rows - i, alpha, &at(isBackward ? last : i + 1, i), step);
    } else if (hasX || std::imag(alpha) != 0) {
      const ReflectorScalars<T> scalars = ReflectorFromSquares(alpha, squareOfX);
      for (int l = i + 1; l < a.rows; ++l) at(l, i) = Fma(scalars.scale, at(l, i), T(0));
      own = scalars.tau;
      alpha = scalars.beta;
    }
    const auto v = [&](int l) { return at(l, i); };
    factors[i] = -Conj(own);
    for (int j = i + 1; j < columns && own != T(0); ++j) {
      AddReflection(factors[i], i, a.rows, v, at, j);
    }
    // Backward, the first reflector made belongs to the last column: with order 3, i = 0 fills
    // tau[2].
    tau[isBackward ? order - 1 - i : i] = a.isAdjoint ? Conj(own) : own;
  }
  const bool isReflected = std::any_of(factors, factors + order, [](T x) { return x != T(0); });
  if (columns < a.columns && isReflected) {
    // Backward, the highest index has the lowest address. Starting there keeps neighbours
    // ascending for the vector loads, while -ld turns the order of the rows.
    T* const first = &at(0, isBackward ? a.columns - 1 : order);
    ReflectNeighbours(at, order, factors, a.columns - order, first, isBackward ? -a.ld : a.ld);
  }
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool FactorTiny(const View<T>&, bool, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
