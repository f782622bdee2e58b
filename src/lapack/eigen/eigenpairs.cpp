/*
 * Sorts eigenvalues and moves their vectors along. The order is found first as a list of numbers,
 * then turned into interchanges, so that columns move in place without a second matrix. The
 * interchanges are applied to the values on the calling thread and to the columns by workers.
 */
#include "lapack/eigen/eigenpairs.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "lapack/reduction/entries.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

template <class R>
bool IsBefore(R x, R y) {
  // Two NaN are equivalent, and a NaN follows any number: std::sort needs such a consistent order,
  // which x < y alone doesn't give.
  return x < y || (std::isnan(y) && !std::isnan(x));
}

struct Swap {
  int i;
  int j;
};

/// The interchanges that bring column from[j] to place j, for all j. They follow the cycles, so one
/// of two columns has just been touched. Returns how many there are, fewer than n.
int FindSwaps(int n, int* from, Swap* swaps) {
  int count = 0;
  // from = {2, 0, 1} gives the swaps (0, 2) and (2, 1): values 20, 30, 10 become 10, 30, 20, then
  // 10, 20, 30. Finished places get from[j] = j, so later rounds pass over them.
  for (int first = 0; first < n; ++first) {
    int j = first;
    while (from[j] != first) {
      const int next = from[j];
      swaps[count++] = {j, next};
      from[j] = j;
      j = next;
    }
    from[j] = j;
  }
  return count;
}

}  // namespace

template <class R>
void SortValues(int n, R* values) {
  std::sort(values, values + n, IsBefore<R>);
}

template <class R>
void SortByValue(int n, const R* values, int* numbers) {
  std::iota(numbers, numbers + n, 0);
  std::sort(numbers, numbers + n,
            [values](int i, int j) { return IsBefore(values[i], values[j]); });
}

template <class R>
void SortEigenpairs(int n, R* values, const RealColumns<R>& z, int* room, int threads) {
  // The order takes n integers, and at most n - 1 swaps of two integers fit in the 2 n behind it.
  Swap* const swaps = reinterpret_cast<Swap*>(room + n);
  SortByValue(n, values, room);
  const int count = FindSwaps(n, room, swaps);
  if (count == 0) return;
  for (int k = 0; k < count; ++k) std::swap(values[swaps[k].i], values[swaps[k].j]);
  OnWorkers(ThreadsToMove(n, threads), [&](int member, int members) {
    const Range rows = ShareInUnits(z.rows, 128 / sizeof(R), members, member);
    // Swaps must keep their order, but rows are independent, so workers needn't wait for each
    // other.
    for (int k = 0; k < count; ++k) {
      const auto [i, j] = swaps[k];
      std::swap_ranges(z(rows.begin, i), z(rows.end, i), z(rows.begin, j));
    }
  });
}

#define QLAPACK_DEFINE(R)                         \
  template void SortValues(int, R*);              \
  template void SortByValue(int, const R*, int*); \
  template void SortEigenpairs(int, R*, const RealColumns<R>&, int*, int);
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
#undef QLAPACK_DEFINE

}  // namespace qlapack
