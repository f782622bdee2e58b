/*
 * Solves with the factors P L U in the place of B: one row interchange and two triangular solves,
 * whose order depends on whether A is transposed. Getrs checks the arguments as LAPACK does and
 * passes them on to SolveWithLu, which checks nothing but for an empty B.
 */
#include "lapack/lu/getrs.h"

#include <algorithm>

#include "frame/arguments.h"
#include "tiles/matrix.h"
#include "tiles/trsm.h"

namespace qlapack {

template <class T>
void SolveWithLu(Op op, const Operand<T>& factors, const int* ipiv, const View<T>& b) {
  const auto& [x, n, nrhs, ldb, isAdjoint, packed] = b;
  if (n == 0 || nrhs == 0) return;
  const auto solve = [&](Triangle triangle, Diagonal diagonal) {
    SolveTriangular(triangle, op, diagonal, n, nrhs, factors.data, factors.ld, x, ldb);
  };
  // Direction 1 applies the interchanges from first to last, -1 from last to first. With ipiv =
  // {3, 3, 3}, rows a, b, c become c, a, b; only the opposite order brings back a, b, c.
  const auto interchange = [&](int direction) {
    const bool isForOne = ThreadsToSolve<T>(op, n, nrhs) == 1;
    if (direction > 0 && isForOne) return InterchangeRows({0, n}, ipiv, nrhs, x, ldb);
    const int first = 1;
    Laswp(&nrhs, x, &ldb, &first, &n, ipiv, &direction);
  };
  if (op == Op::None) {  // A = P L U
    interchange(1);
    solve(Triangle::Lower, Diagonal::Unit);
    solve(Triangle::Upper, Diagonal::NonUnit);
  } else {  // op(A) = op(U) op(L) P^T
    solve(Triangle::Upper, Diagonal::NonUnit);
    solve(Triangle::Lower, Diagonal::Unit);
    interchange(-1);
  }
}

template <class T>
void Getrs(const char* trans, const int* n, const int* nrhs, const T* a, const int* lda,
           const int* ipiv, T* b, const int* ldb, int* info) {
  const bool isValid =
      CheckArguments<T>("GETRS", info, {trans, n, nrhs, a, lda, ipiv, b, ldb}, [&] {
        // The value is the position of the first bad argument, so the order of tests matters: n =
        // 5 with lda = ldb = 4 gives 5, not 8. Even for n = 0 both leading dimensions must be at
        // least 1.
        return !IsOneOf(trans, "NTC")   ? 1
               : *n < 0                 ? 2
               : *nrhs < 0              ? 3
               : *lda < std::max(1, *n) ? 5
               : *ldb < std::max(1, *n) ? 8
                                        : 0;
      });
  if (isValid) SolveWithLu(OpOf(trans), {a, *n, *n, *lda}, ipiv, View<T>{b, *n, *nrhs, *ldb});
}

#define QLAPACK_DEFINE(letter, T)                                                                \
  template void SolveWithLu(Op, const View<const T>&, const int*, const View<T>&);               \
  template void Getrs(const char*, const int*, const int*, const T*, const int*, const int*, T*, \
                      const int*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
