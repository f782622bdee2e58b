// ?GTSV: solves a general tridiagonal system. The subdiagonal takes the second superdiagonal of U.
//
// One right-hand side is eliminated along with the matrix; several go through the recorded steps
// afterwards, side by side. Then X = U^-1 B.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "lapack/short_call.h"
#include "lapack/tridiagonal_systems/column_substitution.h"
#include "lapack/tridiagonal_systems/elimination.h"
#include "lapack/tridiagonal_systems/general_factors.h"
#include "qlapack.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

/// Eliminates in the matrix and in B together, row by row: the way for few equations, and without
/// work memory. Returns INFO.
template <class T>
int EliminateWithColumns(int n, int nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb) {
  T diagonal = d[0];  // of what is left of row i
  for (std::int64_t i = 0; i < n - 1; ++i) {
    const T below = dl[i], nextDiagonal = d[i + 1];
    if (below == T(0)) {
      if (diagonal == T(0)) return static_cast<int>(i) + 1;
      diagonal = nextDiagonal;
    } else if (Abs1(diagonal) >= Abs1(below)) {
      const T multiplier = Quotient(below, diagonal);
      diagonal = SubtractProduct(nextDiagonal, multiplier, du[i]);
      if (i < n - 2) dl[i] = 0;
      for (T* x = b + i; x < b + nrhs * ldb; x += ldb) {
        x[1] = SubtractProduct(x[1], multiplier, x[0]);
      }
    } else {
      const T multiplier = Quotient(diagonal, below);
      diagonal = SubtractProduct(du[i], multiplier, nextDiagonal);
      d[i] = below;
      du[i] = nextDiagonal;
      if (i < n - 2) {
        dl[i] = du[i + 1];
        du[i + 1] = SubtractProduct(T(0), multiplier, dl[i]);
      }
      for (T* x = b + i; x < b + nrhs * ldb; x += ldb) {
        const T first = x[1];
        x[1] = SubtractProduct(x[0], multiplier, first);
        x[0] = first;
      }
    }
    d[i + 1] = diagonal;
  }
  return diagonal == T(0) ? n : 0;
}

/// For one column of B. Returns INFO.
template <class T>
[[gnu::flatten]] int SolveOne(int n, T* dl, T* d, T* du, T* x) {
  const int info = EliminateWithColumns(n, 1, dl, d, du, x, n);
  const GeneralFactors<T> upper = {n, nullptr, d, du, dl, nullptr};
  if (info == 0) {
    Substitute<1>(UpperSweep<Op::None, T, Divisor<T>>(upper), {0, n}, Before::Zero, x, n);
  }
  return info;
}

/// For few equations: row by row in all columns.
template <class T>
[[gnu::flatten]] int SolveFew(int n, int nrhs, T* dl, T* d, T* du, T* b, std::int64_t ldb) {
  const int info = EliminateWithColumns(n, nrhs, dl, d, du, b, ldb);
  const GeneralFactors<T> upper = {n, nullptr, d, du, dl, nullptr};
  const UpperSweep<Op::None, T, Divisor<T>> sweep(upper);
  for (int k = 0; k < n && info == 0; ++k) {
    const auto step = sweep.At(k);
    for (T* x = b; x < b + nrhs * ldb; x += ldb) {
      const LastTwo<T> solved = UnknownsBefore(sweep, k, x);
      x[sweep.Row(k)] = step.Solve(x[sweep.Row(k)], solved.x1, solved.x2);
    }
  }
  return info;
}

/// The same for a long one, which threads share.
template <class T>
[[gnu::noinline]] int SolveLongOne(int n, T* dl, T* d, T* du, T* x) {
  const int info = Eliminate<T, AtZeroPivot::Stop>({n, dl, d, du, dl, nullptr, nullptr, x});
  if (info == 0) SolveUpper<T>({n, nullptr, d, du, dl, nullptr}, 1, x, n);
  return info;
}

/// For several ones, or none.
template <class T>
int SolveSeveral(int n, int nrhs, T* dl, T* d, T* du, T* b, int ldb) {
  return WithRoom<T>(n, [&](T* multipliers) {
    return WithRoom<int>(n, [&](int* pivots) {
      const GeneralFactors<T> factors = {n, multipliers, d, du, dl, pivots};
      int info;
      if (multipliers != nullptr && pivots != nullptr) {
        info = Eliminate<T, AtZeroPivot::Stop>({n, dl, d, du, dl, multipliers, pivots});
        if (info == 0 || info == n) SolveLower(factors, nrhs, b, ldb);
      } else {
        info = EliminateWithColumns(n, nrhs, dl, d, du, b, ldb);
      }
      if (info == 0) SolveUpper(factors, nrhs, b, ldb);
      return info;
    });
  });
}

template <class T>
void Gtsv(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb, int* info) {
  const bool isValid = CheckArguments<T>("GTSV", info, {n, nrhs, dl, d, du, b, ldb}, [&] {
    return *n < 0 ? 1 : *nrhs < 0 ? 2 : *ldb < std::max(1, *n) ? 7 : 0;
  });
  if (!isValid || *n == 0) return;
  constexpr int kTooFewToRecord = 8;
  if (*nrhs == 1 && *n <= kFewSteps) {
    *info = SolveOne(*n, dl, d, du, b);
  } else if (*n <= kTooFewToRecord) {
    *info = SolveFew(*n, *nrhs, dl, d, du, b, *ldb);
  } else {
    const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 2, *nrhs));
    InOneRegion(MostThreads(*n, *nrhs), [&] {
      *info =
          *nrhs == 1 ? SolveLongOne(*n, dl, d, du, b) : SolveSeveral(*n, *nrhs, dl, d, du, b, *ldb);
    });
  }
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
