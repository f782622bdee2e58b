// ?GTSV: solves a general tridiagonal system.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "lapack/tridiagonal/elimination.h"
#include "lapack/tridiagonal/general.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// Eliminates in the matrix and in B together. Returns INFO.
template <class T>
int EliminateWithColumns(int n, int nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb) {
  // Passing dl as du2 as well is possible because each step reads dl[i] before it stores the
  // second superdiagonal there.
  return Eliminate(n, dl, d, du, dl, AtZeroPivot::Stop,
                   [=](int i, T multiplier, bool interchanged) {
                     for (int j = 0; j < nrhs; ++j) {
                       T* const row = b + i + j * ldb;
                       // With d = (2, 3), dl = (4), du = (1) and b = (5, 6), the rows swap to (6,
                       // 5), the multiplier is 0.5, and row 2 becomes 5 - 0.5 * 6 = 2.
                       if (interchanged) std::swap(row[0], row[1]);
                       // Zero times an infinity in the row above would put a NaN into a row that
                       // needs no elimination.
                       if (multiplier != T(0)) row[1] = SubtractProduct(row[1], multiplier, row[0]);
                     }
                   });
}

/// Solves A X = B; dl takes the second superdiagonal of U. Returns INFO.
template <class T>
int Gtsv(int n, int nrhs, T* dl, T* d, T* du, T* b, int ldb) {
  const bool isRecorded = nrhs > 1;  // one column is as soon eliminated along with the matrix
  const Buffer<T> multipliers = isRecorded ? AllocateBuffer<T>(n) : nullptr;
  const Buffer<int> pivots = isRecorded ? AllocateBuffer<int>(n) : nullptr;
  const GeneralFactors<T> factors = {n, multipliers.get(), d, du, dl, pivots.get()};

  int info;
  // If either buffer could not be allocated, many columns also take the path without a record.
  if (multipliers && pivots) {
    info =
        Eliminate(n, dl, d, du, dl, AtZeroPivot::Stop, [&](int i, T multiplier, bool interchanged) {
          multipliers[i] = multiplier;
          // 1-based: i + 1 if the row stayed, i + 2 if it changed places with the next.
          pivots[i] = i + 1 + interchanged;
        });
    // A zero in the last pivot alone still leaves a complete record; an earlier one stops the
    // elimination before all multipliers are written, and B stays as it was.
    if (info == 0 || info == n) SolveLower(Op::None, factors, nrhs, b, ldb);
  } else {
    info = EliminateWithColumns(n, nrhs, dl, d, du, b, ldb);
  }
  // Back substitution divides by the pivots, so none may be zero.
  if (info == 0) SolveUpper(Op::None, factors, nrhs, b, ldb);
  return info;
}

template <class T>
void Gtsv(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb, int* info) {
  const bool isValid = CheckArguments<T>("GTSV", info, {n, nrhs, dl, d, du, b, ldb}, [&] {
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *ldb < std::max(1, *n) ? 7 : 0;
  });
  // Without right-hand sides the matrix is still factored, and INFO still tells of a zero pivot.
  if (isValid && *n > 0) *info = Gtsv(*n, *nrhs, dl, d, du, b, *ldb);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                             \
  void letter##gtsv_(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb, \
                     int* info) {                                                             \
    qlapack::Gtsv(n, nrhs, dl, d, du, b, ldb, info);                                          \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
