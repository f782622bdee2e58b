// ?STEDC: the eigenvalues and vectors of a symmetric tridiagonal matrix by divide and conquer.
//
//     1. Split the matrix where an off-diagonal entry is negligible.
//     2. Solve each block: scale it, cut it into leaves, merge them, scale back.
//     3. Sort the eigenvalues, and the vectors with them.

#include "lapack/eigen/stedc.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/lapack.h"
#include "frame/workspace.h"
#include "lapack/eigen/eigenpairs.h"
#include "lapack/eigen/stedc_tree.h"
#include "lapack/eigen/steqr.h"
#include "lapack/reduction/entries.h"
#include "tiles/matrix.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

// ---- arguments -------------------------------------------------------------------------------

/// Answers a workspace query, too. Returns whether there is something left to do.
template <class R>
bool CheckStedc(const char* compz, const int* n, const R* d, const R* e, const R* z, const int* ldz,
                R* work, const int* lwork, int* iwork, const int* liwork, int* info) {
  const bool isQuery = IsQueryLength(lwork) || IsQueryLength(liwork);
  const bool isValid = CheckWithWorkspace<R>(
      "STEDC", isQuery,
      {{10, liwork}, {9, iwork}, {8, lwork}, {7, work}, {1, compz}, {2, n}, {6, ldz}},
      {{3, d}, {4, e}, {5, z}}, info, [&](bool) {
        if (!IsOneOf(compz, "NVI")) return 1;
        if (*n < 0) return 2;
        if (*ldz < 1 || (!IsOneOf(compz, "N") && *ldz < *n)) return 6;
        const StedcSizes least = SizesForStedc(compz, *n);
        *work = WorkspaceAnswer<R>(least.work);
        *iwork = static_cast<int>(least.iwork);
        return isQuery ? 0 : *lwork < least.work ? 8 : *liwork < least.iwork ? 10 : 0;
      });
  return isValid && !isQuery;
}

// ---- the three steps -------------------------------------------------------------------------

/// The end of the block that begins with row `first`. A NaN ends a block, too.
template <class R>
int EndOfBlock(int first, int n, const R* d, const R* e) {
  constexpr R kRounding = std::numeric_limits<R>::epsilon() / 2;
  int last = first;
  while (last < n - 1 && std::abs(e[last]) > kRounding * std::sqrt(std::abs(d[last])) *
                                                 std::sqrt(std::abs(d[last + 1]))) {
    ++last;
  }
  return last + 1;
}

/// A block and the caller's workspace, as merges see them.
template <class R>
MergeArrays<R> LayOut(int n, R* d, R* e, R* z, int ldz, R* work, int* iwork) {
  R* const vectors = work + std::int64_t{n} * n;
  return {.n = n,
          .d = d,
          .e = e,
          .q = z,
          .ldq = ldz,
          .spare = work,
          .z = vectors,
          .poles = vectors + n,
          .weights = vectors + 2 * n,
          .parts = iwork,
          .sorted = iwork + n,
          .columns = iwork + 2 * n,
          .grouped = iwork + 3 * n};
}

template <class R>
void SetToIdentity(int n, R* z, int ldz, int threads) {
  LasetWithThreads("F", n, n, z, ldz, ThreadsToMove(n, threads), ThreadPolicyTuned, R(0), R(1));
}

/// Solves a block of n > 1 rows whose z is the identity. Returns whether it found all eigenvalues.
template <class R>
bool SolveBlock(int n, R* d, R* e, R* z, int ldz, R* work, int* iwork, int threads) {
  if (n <= kLargestLeaf) {
    int info = 0;
    Steqr("I", &n, d, e, z, &ldz, work, &info);
    return info == 0;
  }

  R norm = 0;
  for (int i = 0; i < n; ++i) norm = std::max(norm, std::abs(d[i]));
  for (int i = 0; i < n - 1; ++i) norm = std::max(norm, std::abs(e[i]));
  if (std::isinf(norm)) return false;

  for (int i = 0; i < n; ++i) d[i] /= norm;
  for (int i = 0; i < n - 1; ++i) e[i] /= norm;
  const auto solved = SolveByMerging(LayOut(n, d, e, z, ldz, work, iwork), threads);
  const bool hasSucceeded = solved ? *solved : lapack::Stedc(n, d, e, z, ldz, work, iwork) == 0;
  for (int i = 0; i < n; ++i) d[i] *= norm;
  return hasSucceeded;
}

/// The same for a block of m rows whose vectors S are wanted as Z S, with m columns of Z. S and a
/// copy of these columns take less than half of the workspace for "V".
template <class R>
bool SolveBlockInto(int m, R* d, R* e, R* z, int rows, int ldz, R* work, int* iwork, int threads) {
  R* const rest = work + std::int64_t{m} * m;
  SetToIdentity(m, work, m, threads);
  if (!SolveBlock(m, d, e, work, m, rest, iwork, threads)) return false;
  CopyMatrix<R>({z, rows, m, ldz}, {rest, rows, m, rows});
  MultiplyOnAllThreads<R>(1, {rest, rows, m, rows}, {work, m, m, m}, 0, {z, rows, m, ldz});
  return true;
}

/// For COMPZ "V" and "I". Returns INFO: 0, or which rows the block has whose eigenvalues weren't
/// found.
template <class R>
int SolveInBlocks(const char* compz, int n, R* d, R* e, R* z, int ldz, R* work, int* iwork,
                  int threads) {
  const bool isGiven = IsOneOf(compz, "V");
  if (!isGiven) SetToIdentity(n, z, ldz, threads);
  for (int first = 0, end; first < n; first = end) {
    end = EndOfBlock(first, n, d, e);
    const int m = end - first;
    if (m == 1) continue;
    R* const columns = z + std::int64_t{first} * ldz;
    const bool isSolved =
        isGiven ? SolveBlockInto(m, d + first, e + first, columns, n, ldz, work, iwork, threads)
                : SolveBlock(m, d + first, e + first, columns + first, ldz, work, iwork, threads);
    if (!isSolved) return (first + 1) * (n + 1) + end;
  }
  SortEigenpairs(n, d, {z, n, ldz}, iwork, threads);
  return 0;
}

}  // namespace

StedcSizes SizesForStedc(const char* compz, std::int64_t n) {
  if (n <= 1 || IsOneOf(compz, "N")) return {};
  if (n <= kLargestLeaf) return {2 * (n - 1), 1};
  if (IsOneOf(compz, "I")) return {1 + 4 * n + n * n, 3 + 5 * n};
  const std::int64_t levels = std::bit_width(static_cast<std::uint64_t>(n - 1));
  return {1 + 3 * n + 2 * n * levels + 4 * n * n, 6 + 6 * n + 5 * n * levels};
}

template <class R>
void Stedc(const char* compz, const int* n, R* d, R* e, R* z, const int* ldz, R* work,
           const int* lwork, int* iwork, const int* liwork, int* info) {
  if (!CheckStedc(compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info)) return;
  if (IsOneOf(compz, "N")) {
    if (*n > 1) *info = Sterf(*n, d, e);
  } else if (*n <= kLargestLeaf) {
    Steqr(compz, n, d, e, z, ldz, work, info);
    if (*n == 1) *z = 1;  // for "V", too
  } else {
    constexpr int kSmallestDivided = 200;
    const int threads = *n < kSmallestDivided ? 1 : AskThreads();
    *info = SolveInBlocks(compz, *n, d, e, z, *ldz, work, iwork, threads);
  }
  const StedcSizes least = SizesForStedc(compz, *n);
  *work = WorkspaceAnswer<R>(least.work);
  *iwork = static_cast<int>(least.iwork);
}

#define QLAPACK_DEFINE(R)                                                                    \
  template void Stedc(const char*, const int*, R*, R*, R*, const int*, R*, const int*, int*, \
                      const int*, int*);
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
#undef QLAPACK_DEFINE

}  // namespace qlapack
