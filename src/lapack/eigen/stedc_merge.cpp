/*
 * Joins two solved blocks in place. Deflate only records its rotations; SetAside applies them and
 * copies the columns still needed to spare_, which frees the front columns of Q first for the
 * differences D(i) - lambda(j) and then for the products. poles_ and weights_ hold the reduced
 * problem, because d_ is overwritten by the roots and z_ by the refined products. Members write
 * separate rows or columns, so within a step they need no locks.
 */
#include "lapack/eigen/stedc_merge.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "lapack/eigen/eigenpairs.h"
#include "lapack/eigen/secular_equation.h"
#include "tiles/view.h"
#include "vectors/simd.h"

namespace qlapack {
namespace {

/// What one thread should at least have of rows and of columns.
constexpr int kUnit = 16;

template <class R>
R LargestSize(const R* x, int n) {
  R largest = 0;
  for (int i = 0; i < n; ++i) largest = std::max(largest, std::abs(x[i]));
  return largest;
}

}  // namespace

// All pointers are shifted to the block, so indices in the methods count from its first row.
template <class R>
Merge<R>::Merge(const MergeArrays<R>& arrays, int first, int cut, int end)
    : n_(end - first),
      cut_(cut - first),
      d_(arrays.d + first),
      q_(arrays.q + first + first * std::int64_t{arrays.ldq}),
      ldq_(arrays.ldq),
      spare_(arrays.spare + first * std::int64_t{arrays.n}),
      endOfSpare_(arrays.spare + end * std::int64_t{arrays.n}),
      z_(arrays.z + first),
      poles_(arrays.poles + first),
      weights_(arrays.weights + first),
      rotations_(arrays.rotations + first),
      parts_(arrays.parts + first),
      sorted_(arrays.sorted + first),
      columns_(arrays.columns + first),
      grouped_(arrays.grouped + first),
      rho_(arrays.e[cut - 1]) {}

// ---- deflation -------------------------------------------------------------------------------

template <class R>
void Merge<R>::Deflate() {
  FindCoupling();
  SortByValue(n_, d_, sorted_);
  std::fill(parts_, parts_ + cut_, kTop);
  std::fill(parts_ + cut_, parts_ + n_, kBottom);

  constexpr R kRounding = std::numeric_limits<R>::epsilon() / 2;
  const R negligible = 8 * kRounding * std::max(LargestSize(d_, n_), LargestSize(z_, n_));
  int last = -1;  // the column before, if it may have to be kept
  for (int i = 0; i < n_; ++i) {
    const int column = sorted_[i];
    // last survives this, so two columns with a final one between them in sorted order are still
    // compared.
    if (rho_ * std::abs(z_[column]) <= negligible) {
      parts_[column] = kFinal;
      continue;
    }
    // A rotation leaves D(column) between the two old values, so the poles are kept in ascending
    // order, as the secular equation needs.
    if (last >= 0 && !RotateAway(last, column, negligible)) Keep(last);
    last = column;
  }
  if (last >= 0) Keep(last);
  GroupByPart();
}

/// z = Q^T v from the rows beside the cut, with length 1.
template <class R>
void Merge<R>::FindCoupling() {
  const R scale = std::sqrt(R(0.5));
  // The leaves had |e| taken off the diagonal, so the sign goes into v. For e = -3, 3 v v^T with v
  // = (1, -1) has 3 on the diagonal and -3 beside it; scaling v to length 1 makes rho 6.
  const R scaleOfBottom = rho_ < 0 ? -scale : scale;
  for (int j = 0; j < cut_; ++j) z_[j] = scale * *Q(cut_ - 1, j);
  for (int j = cut_; j < n_; ++j) z_[j] = scaleOfBottom * *Q(cut_, j);
  rho_ = 2 * std::abs(rho_);
}

/// Makes z(p) zero by a rotation, if D(p) and D(q) are so close that it leaves D diagonal.
template <class R>
bool Merge<R>::RotateAway(int p, int q, R negligible) {
  // For z = 0.3 and 0.4, length is 0.5, c = 0.8 and s = -0.6: p gets 0.8 * 0.3 - 0.6 * 0.4 = 0,
  // and q takes on the whole 0.5.
  const R length = std::hypot(z_[p], z_[q]);
  const R c = z_[q] / length;
  const R s = -z_[p] / length;
  // The negated test also refuses the rotation when a value is NaN.
  if (!(std::abs((d_[q] - d_[p]) * c * s) <= negligible)) return false;

  z_[q] = length;
  const R before = d_[p];
  d_[p] = before * (c * c) + d_[q] * (s * s);
  d_[q] = before * (s * s) + d_[q] * (c * c);
  if (parts_[p] != parts_[q]) parts_[q] = kBoth;
  parts_[p] = kFinal;
  rotations_[rotationCount_++] = {p, q, c, s};
  return true;
}

template <class R>
void Merge<R>::Keep(int column) {
  poles_[kept_] = d_[column];
  weights_[kept_] = z_[column];
  columns_[kept_] = column;
  ++kept_;
}

template <class R>
void Merge<R>::GroupByPart() {
  // Entries of grouped_ are numbers of poles, not columns of Q. Kept parts top, bottom, both, top
  // give 0, 3, 2, 1 with firstOfBoth_ = 2 and firstOfBottom_ = 3, so the top rows need the first 3
  // and the bottom rows the last 2.
  int count = 0;
  const auto append = [&](ColumnPart part) {
    for (int k = 0; k < kept_; ++k) {
      if (parts_[columns_[k]] == part) grouped_[count++] = k;
    }
    return count;
  };
  firstOfBoth_ = append(kTop);
  firstOfBottom_ = append(kBoth);
  append(kBottom);

  // The final columns move behind the others, the last one first: none is in another one's way.
  int place = n_;
  for (int column = n_; column-- > 0;) {
    if (parts_[column] != kFinal) continue;
    columns_[--place] = column;
    d_[place] = d_[column];
  }
}

/// Each member takes some rows of all columns.
template <class R>
void Merge<R>::SetAside(const Team& team) {
  const Range rows = ShareInUnits(n_, kUnit, team.members, team.rank);
  // The order matters: the q of one rotation can be the p of the next.
  for (int i = 0; i < rotationCount_; ++i) {
    const auto [p, q, c, s] = rotations_[i];
    R* const x = Q(0, p);
    R* const y = Q(0, q);
    for (std::int64_t row = rows.begin; row < rows.end; ++row) {
      const R before = x[row];
      x[row] = c * before + s * y[row];
      y[row] = c * y[row] - s * before;
    }
  }
  const auto copy = [&](Range part, int firstColumn, int columns, R* to) {
    const std::int64_t begin = std::clamp(rows.begin, part.begin, part.end);
    const std::int64_t end = std::clamp(rows.end, part.begin, part.end);
    for (int i = 0; i < columns; ++i, to += part.Count()) {
      const R* const column = Q(0, columns_[grouped_[firstColumn + i]]);
      std::copy(column + begin, column + end, to + begin - part.begin);
    }
  };
  copy({0, cut_}, 0, TopColumns(), Top());
  copy({cut_, n_}, firstOfBoth_, BottomColumns(), Bottom());

  // Only now may columns of Q be overwritten, since the kept ones are copied. Going down from the
  // last place, a final column moves only to the right, over one that has already been moved or
  // copied.
  for (int place = n_; place-- > kept_;) {
    const R* const column = Q(0, columns_[place]);
    if (columns_[place] != place) {
      std::copy(column + rows.begin, column + rows.end, Q(rows.begin, place));
    }
  }
}

// ---- the eigenvalues and vectors of D + rho z z^T ----------------------------------------------

/// Column j of Q gets all D(i) - lambda(j).
template <class R>
bool Merge<R>::FindRoots(const Team& team) {
  const Range mine = ShareInUnits(kept_, kLanes<R>, team.members, team.rank);
  const SecularEquation<R> equation = {kept_, poles_, weights_, rho_};
  return equation.FindRoots(mine, d_, q_, ldq_);
}

/// z(i)^2 = prod(j) (lambda(j) - D(i)) / prod(j != i) (D(j) - D(i)), with the sign that z(i) had.
template <class R>
void Merge<R>::RefineWeights(const Team& team) {
  const Range mine = ShareInUnits(kept_, kUnit, team.members, team.rank);
  // Root i lies above D(i), so this first factor is negative and all later ones are positive;
  // hence the minus under the square root. For D = 0, 1 and lambda = 0.4, 1.6, z(0) is -0.4 *
  // (-1.6 / -1) = -0.64, which gives 0.8. A common factor of rho doesn't matter, as
  // NormalizeVector divides it out.
  for (std::int64_t i = mine.begin; i < mine.end; ++i) z_[i] = *Q(i, i);
  for (int j = 0; j < kept_; ++j) {
    const R* const differences = Q(0, j);
    const auto multiply = [&](std::int64_t begin, std::int64_t end) {
      for (std::int64_t i = begin; i < end; ++i) z_[i] *= differences[i] / (poles_[i] - poles_[j]);
    };
    // Row j is left out, as its divisor would be zero.
    multiply(mine.begin, std::clamp<std::int64_t>(j, mine.begin, mine.end));
    multiply(std::clamp<std::int64_t>(j + 1, mine.begin, mine.end), mine.end);
  }
  for (std::int64_t i = mine.begin; i < mine.end; ++i) {
    weights_[i] = std::copysign(std::sqrt(-z_[i]), weights_[i]);
  }
}

/// Each member computes some columns of S and their products, as many at a time as it has room for.
template <class R>
void Merge<R>::MultiplyVectors(const Team& team) {
  const Range mine = ShareInUnits(kept_, kUnit, team.members, team.rank);
  // Without kept columns, this also avoids the division by kept_ below.
  if (mine.Count() == 0) return;
  const std::int64_t working = std::min((kept_ + kUnit - 1) / kUnit, team.members);
  // A top and a bottom column rotated into one count once in each copy, so the copies take at most
  // cut^2 and (n - cut)^2 entries. With n = 100 and cut = 50, at least 5000 of 10000 remain, and 7
  // members have room for 7 columns of 100 each.
  const std::int64_t room = (endOfSpare_ - Rest()) / working;
  R* const s = Rest() + team.rank * room;
  const std::int64_t most = room / kept_;
  const std::int64_t panels = (mine.Count() + most - 1) / most;
  for (std::int64_t panel = 0; panel < panels; ++panel) {
    const Range columns = Share(mine.Count(), panels, panel);
    const std::int64_t first = mine.begin + columns.begin;
    for (std::int64_t j = 0; j < columns.Count(); ++j) {
      R* const vector = Q(0, first + j);
      NormalizeVector(vector);
      // The rows of S take the order of grouped_ to match the copied columns. Having them in s
      // also lets the product overwrite the same columns of Q.
      for (int i = 0; i < kept_; ++i) s[i + j * kept_] = vector[grouped_[i]];
    }
    const int count = columns.Count(), ld = ldq_;
    const auto multiply = [&](int rows, int inner, const R* left, const R* right, R* product) {
      Multiply<R>(1, {left, rows, inner, rows}, {right, inner, count, kept_}, 0,
                  {product, rows, count, ld});
    };
    multiply(cut_, TopColumns(), Top(), s, Q(0, first));
    multiply(n_ - cut_, BottomColumns(), Bottom(), s + firstOfBoth_, Q(cut_, first));
  }
}

/// Makes z(i) / (D(i) - lambda) of the differences, with length 1.
template <class R>
void Merge<R>::NormalizeVector(R* vector) const {
  constexpr int kStep = kLanes<R>;
  const int whole = kept_ / kStep * kStep;
  Wide<R> squares = {};
  for (int i = 0; i < whole; i += kStep) {
    const Wide<R> x = Load(weights_ + i) / Load(vector + i);
    squares += x * x;
    Store(vector + i, x);
  }
  R sum = 0;
  for (int i = whole; i < kept_; ++i) {
    vector[i] = weights_[i] / vector[i];
    sum += vector[i] * vector[i];
  }
  for (int lane = 0; lane < kStep; ++lane) sum += squares[lane];
  const R factor = 1 / std::sqrt(sum);
  for (int i = 0; i < kept_; ++i) vector[i] *= factor;
}

template class Merge<float>;
template class Merge<double>;

}  // namespace qlapack
