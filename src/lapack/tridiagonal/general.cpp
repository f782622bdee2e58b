#include "lapack/tridiagonal/general.h"

#include <algorithm>

#include "frame/arguments.h"
#include "lapack/tridiagonal/substitution.h"

namespace qlapack {
namespace {

/// Repeats the steps of the elimination on neighbouring columns of B. Whether rows were
/// interchanged is as good as random in some matrices, so it selects values, not a branch.
template <int width, class T>
void ApplyElimination(const GeneralFactors<T>& f, T* b, std::int64_t ldb) {
  T x[width];  // what is left of row i
  for (int j = 0; j < width; ++j) x[j] = b[j * ldb];
  for (int i = 0; i < f.n - 1; ++i) {
    const T multiplier = f.dl[i];
    const bool interchanged = f.ipiv[i] != i + 1;
    for (int j = 0; j < width; ++j) {
      T* const row = b + i + j * ldb;
      const T first = interchanged ? row[1] : x[j];
      const T second = interchanged ? x[j] : row[1];
      row[0] = first;
      // A row that takes no part must not catch an infinity from the one above.
      x[j] = multiplier == T(0) ? second : SubtractProduct(second, multiplier, first);
    }
  }
  for (int j = 0; j < width; ++j) b[f.n - 1 + j * ldb] = x[j];
}

/// The same backwards, with the transpose of each step.
template <int width, Op op, class T>
void ApplyTransposedElimination(const GeneralFactors<T>& f, T* b, std::int64_t ldb) {
  T x[width];  // row i + 1 so far
  for (int j = 0; j < width; ++j) x[j] = b[f.n - 1 + j * ldb];
  for (int i = f.n - 2; i >= 0; --i) {
    const T multiplier = op == Op::ConjTranspose ? Conj(f.dl[i]) : f.dl[i];
    const bool interchanged = f.ipiv[i] != i + 1;
    for (int j = 0; j < width; ++j) {
      T* const row = b + i + j * ldb;
      const T reduced = SubtractProduct(row[0], multiplier, x[j]);
      row[1] = interchanged ? reduced : x[j];
      x[j] = interchanged ? x[j] : reduced;
    }
  }
  for (int j = 0; j < width; ++j) b[j * ldb] = x[j];
}

/// Calls solve(op) with the operation as a type; for real numbers both transposes are one.
template <class T, class Solve>
void WithOperation(Op op, Solve solve) {
  if (op == Op::None) return solve(std::integral_constant<Op, Op::None>());
  if (kIsComplex<T> && op == Op::ConjTranspose) {
    return solve(std::integral_constant<Op, kAdjoint<T>>());
  }
  solve(std::integral_constant<Op, Op::Transpose>());
}

}  // namespace

template <class T>
void SolveLower(Op op, const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  WithOperation<T>(op, [&](auto op) {
    OnTeam(ThreadsForColumns(factors.n, nrhs), [&](int member, int members) {
      InBlocks(Share(nrhs, members, member), [&](auto width, std::int64_t j) {
        T* const columns = b + j * ldb;
        if constexpr (op == Op::None) {
          ApplyElimination<width>(factors, columns, ldb);
        } else {
          ApplyTransposedElimination<width, op>(factors, columns, ldb);
        }
      });
    });
  });
}

template <class T>
void SolveUpper(Op op, const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  WithOperation<T>(op, [&](auto op) { SolveSweep(UpperSweep<op, T>(factors), nrhs, b, ldb); });
}

template <class T>
void Gtts2(const int* itrans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du,
           const T* du2, const int* ipiv, T* b, const int* ldb) {
  const std::string name = RoutineName<T>("GTTS2");
  if (CheckPointers(name, {itrans, n, nrhs, dl, d, du, du2, ipiv, b, ldb}) != 0) return;
  const int badValue = *itrans < 0 || *itrans > 2 ? 1
                       : *n < 0                   ? 2
                       : *nrhs < 0                ? 3
                       : *ldb < std::max(1, *n)   ? 10
                                                  : 0;
  if (badValue != 0) return ReportValue(name, badValue);
  if (*n == 0 || *nrhs == 0) return;

  const GeneralFactors<T> factors = {*n, dl, d, du, du2, ipiv};
  constexpr Op kOps[] = {Op::None, Op::Transpose, Op::ConjTranspose};
  const Op op = kOps[*itrans];
  if (op == Op::None) SolveLower(op, factors, *nrhs, b, *ldb);
  SolveUpper(op, factors, *nrhs, b, *ldb);
  if (op != Op::None) SolveLower(op, factors, *nrhs, b, *ldb);
}

#define QLAPACK_DEFINE(letter, T)                                                                 \
  template void SolveLower(Op, const GeneralFactors<T>&, int, T*, int);                           \
  template void SolveUpper(Op, const GeneralFactors<T>&, int, T*, int);                           \
  template void Gtts2(const int*, const int*, const int*, const T*, const T*, const T*, const T*, \
                      const int*, T*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
