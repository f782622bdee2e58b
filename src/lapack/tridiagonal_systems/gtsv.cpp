// ?GTSV: solves a general tridiagonal system. The subdiagonal takes the second superdiagonal of U.
//
// One right-hand side is eliminated along with the matrix; several go through the recorded steps
// afterwards, side by side. Then X = U^-1 B.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "lapack/tridiagonal_systems/elimination.h"
#include "lapack/tridiagonal_systems/general_factors.h"
#include "lapack/tridiagonal_systems/substitution.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// Eliminates in the matrix and in B together, without work memory. Returns INFO.
template <class T>
int EliminateWithColumns(int n, int nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb) {
  const Elimination<T, AtZeroPivot::Stop> elimination = {n, dl, d, du, dl};
  auto row = elimination.Start(0);
  for (int i = 0; i < n - 1; ++i) {
    const auto step = elimination.Solve(i, elimination.Read(i), row);
    elimination.Write(i, step);
    for (int j = 0; j < nrhs; ++j) {
      T* const x = b + i + j * ldb;
      if (step.interchanged) std::swap(x[0], x[1]);
      if (step.multiplier != T(0)) x[1] = SubtractProduct(x[1], step.multiplier, x[0]);
    }
  }
  return elimination.Finish(row);
}

/// For one column of B. Returns INFO.
template <class T>
[[gnu::flatten]] int SolveOne(int n, T* dl, T* d, T* du, T* x) {
  const int info = Eliminate<T, AtZeroPivot::Stop>({n, dl, d, du, dl, nullptr, nullptr, x});
  const GeneralFactors<T> upper = {n, nullptr, d, du, dl, nullptr};
  if (info == 0) SolveColumn(UpperSweep<Op::None, T, Divisor<T>>(upper), x);
  return info;
}

/// For several ones, or none.
template <class T>
int SolveSeveral(int n, int nrhs, T* dl, T* d, T* du, T* b, int ldb) {
  constexpr int kFew = 128, kTooFewToRecord = 4;
  const ShortBuffer<T, kFew> multipliers(n);
  const ShortBuffer<int, kFew> pivots(n);
  const GeneralFactors<T> factors = {n, multipliers.get(), d, du, dl, pivots.get()};
  int info;
  if (n > kTooFewToRecord && multipliers && pivots) {
    info = Eliminate<T, AtZeroPivot::Stop>({n, dl, d, du, dl, multipliers.get(), pivots.get()});
    if (info == 0 || info == n) SolveLower(factors, nrhs, b, ldb);
  } else {
    info = EliminateWithColumns(n, nrhs, dl, d, du, b, ldb);
  }
  if (info == 0) SolveUpper(factors, nrhs, b, ldb);
  return info;
}

template <class T>
void Gtsv(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb, int* info) {
  const bool isValid = CheckArguments<T>("GTSV", info, {n, nrhs, dl, d, du, b, ldb}, [&] {
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *ldb < std::max(1, *n) ? 7 : 0;
  });
  if (!isValid || *n == 0) return;
  *info = *nrhs == 1 ? SolveOne(*n, dl, d, du, b) : SolveSeveral(*n, *nrhs, dl, d, du, b, *ldb);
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
