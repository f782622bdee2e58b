// ?GTSV: solves a general tridiagonal system.
//
// One right-hand side is eliminated along with the matrix; several go through the recorded steps
// afterwards, side by side. Then X = U^-1 B.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "lapack/tridiagonal_systems/elimination.h"
#include "lapack/tridiagonal_systems/general_factors.h"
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

/// Solves A X = B; dl takes the second superdiagonal of U. Returns INFO.
template <class T>
int Gtsv(int n, int nrhs, T* dl, T* d, T* du, T* b, int ldb) {
  using Steps = Elimination<T, AtZeroPivot::Stop>;
  int info;
  if (nrhs == 1) {
    info = Eliminate(Steps{n, dl, d, du, dl, nullptr, nullptr, b});
  } else {
    const Buffer<T> multipliers = AllocateBuffer<T>(n);
    const Buffer<int> pivots = AllocateBuffer<int>(n);
    if (multipliers && pivots) {
      info = Eliminate(Steps{n, dl, d, du, dl, multipliers.get(), pivots.get()});
      const GeneralFactors<T> factors = {n, multipliers.get(), d, du, dl, pivots.get()};
      if (info == 0 || info == n) SolveLower(Op::None, factors, nrhs, b, ldb);
    } else {
      info = EliminateWithColumns(n, nrhs, dl, d, du, b, ldb);
    }
  }
  const GeneralFactors<T> upper = {n, nullptr, d, du, dl, nullptr};
  if (info == 0) SolveUpper(Op::None, upper, nrhs, b, ldb);
  return info;
}

template <class T>
void Gtsv(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb, int* info) {
  const bool isValid = CheckArguments<T>("GTSV", info, {n, nrhs, dl, d, du, b, ldb}, [&] {
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *ldb < std::max(1, *n) ? 7 : 0;
  });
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
