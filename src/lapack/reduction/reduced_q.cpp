/*
 * Turns the reflectors that a reduction leaves in one triangle into the matrix Q, or applies Q to
 * another matrix, with LAPACK's routines for QL and QR factorizations. FormReducedQ overwrites the
 * reflectors, after MoveReflectors has shifted them by a column. MultiplyByReducedQ reads them
 * where the reduction left them, so it can't follow FormReducedQ on the same array.
 */
#include "lapack/reduction/reduced_q.h"

#include <algorithm>

#include "frame/lapack.h"
#include "lapack/reduction/entries.h"
#include "threads/threads.h"

namespace qlapack {
namespace {

/// The reflectors are one column beside the place where ?ORGQR and ?ORGQL expect them, because the
/// first or the last row and column of Q are those of the identity. Every thread moves some rows.
template <class T>
void MoveReflectors(Triangle triangle, std::int64_t n, T* a, std::int64_t lda) {
  // Each thread takes its own rows through all columns, so it can shift them in order without
  // waiting for the others.
  OnWorkers(ThreadsToMove(n, AskThreads()), [&](int member, int members) {
    const Range rows = ShareInUnits(n, 128 / sizeof(T), members, member);
    const auto copy = [&](std::int64_t begin, std::int64_t end, std::int64_t from,
                          std::int64_t to) {
      begin = std::max(begin, rows.begin);
      end = std::min(end, rows.end);
      if (begin < end)
        std::copy(a + begin + from * lda, a + end + from * lda, a + begin + to * lda);
    };
    const std::int64_t one = triangle == Triangle::Upper ? n - 1 : 0;
    if (triangle == Triangle::Upper) {
      // Ascending, as column j + 1 has to be read before the next step overwrites it. The other
      // triangle shifts the other way and so descends.
      for (std::int64_t j = 0; j < n - 1; ++j) copy(0, j, j + 1, j);
    } else {
      for (std::int64_t j = n - 1; j > 0; --j) copy(j + 1, n, j - 1, j);
    }
    // This has to wait until now, because that column was the source of the last copy.
    for (std::int64_t i = rows.begin; i < rows.end; ++i) a[i + one * lda] = i == one;
    for (std::int64_t j = 0; j < n && rows.begin <= one && one < rows.end; ++j) {
      a[one + j * lda] = j == one;
    }
  });
}

}  // namespace

template <class T>
void FormReducedQ(Triangle triangle, int n, T* a, int lda, const T* tau, T* work, int lwork) {
  if (n == 0) return;
  MoveReflectors(triangle, n, a, lda);
  const int order = n - 1;
  int info = 0;
  if (order == 0) return;
  // What is known of Q without work has room for TAU meanwhile.
  const bool isUpper = triangle == Triangle::Upper;
  T* const known = isUpper ? a + order * std::int64_t{lda} : a + 1;
  std::copy_n(tau, order, known);
  if (isUpper) {
    fortran::orgql<T>(&order, &order, &order, a, &lda, known, work, &lwork, &info);
  } else {
    fortran::orgqr<T>(&order, &order, &order, a + 1 + lda, &lda, known, work, &lwork, &info);
  }
  // For n = 3 and an upper triangle, these are rows 0 and 1 of column 2, outside the 2 by 2 block
  // that ?ORGQL fills. TAU gives way to the zeros of the identity's column.
  std::fill_n(known, order, T(0));
}

template <class T>
void MultiplyByReducedQ(Triangle triangle, int n, const T* a, int lda, const T* tau, T* c, int ldc,
                        T* work, int lwork) {
  const int order = n - 1;
  int info = 0;
  if (order <= 0) return;
  if (triangle == Triangle::Upper) {
    // Row n - 1 of C stays as it is here, and row 0 in the other case.
    fortran::ormql<T>("L", "N", &order, &n, &order, a + lda, &lda, tau, c, &ldc, work, &lwork,
                      &info, 1, 1);
  } else {
    fortran::ormqr<T>("L", "N", &order, &n, &order, a + 1, &lda, tau, c + 1, &ldc, work, &lwork,
                      &info, 1, 1);
  }
}

#define QLAPACK_DEFINE(letter, T)                                        \
  template void FormReducedQ(Triangle, int, T*, int, const T*, T*, int); \
  template void MultiplyByReducedQ(Triangle, int, const T*, int, const T*, T*, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
