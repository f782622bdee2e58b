// Scaled copy and transposition of matrices:
//
//   Omatcopy   B := alpha op(A)
//   Imatcopy  AB := alpha op(AB), read with lda and written with ldb
//
// `ordering` is "C" for matrices stored by columns or "R" by rows. `trans` chooses op: "N" for the
// matrix itself, "R" for its conjugate, "T" for its transpose, "C" for its conjugate transpose.
// rows and cols are those of A. alpha = 0 writes zeros and doesn't read A. There is no INFO: a bad
// argument is reported through xerbla_, and the call does nothing.
//
// The ...Team forms are for a team of threads that runs already. Every member makes the same call,
// with its own number `tid` out of `nteam`, and returns when its share is done: the caller has to
// synchronise its team before it uses the result.
//
// The ...ByValue forms take CBLAS codes for ordering and trans.
#pragma once

#include "frame/options.h"

namespace qlapack {

template <class T>
void Omatcopy(const char* ordering, const char* trans, const int* rows, const int* cols,
              const T* alpha, const T* a, const int* lda, T* b, const int* ldb);
template <class T>
void OmatcopyTeam(const char* ordering, const char* trans, const int* rows, const int* cols,
                  const T* alpha, const T* a, const int* lda, T* b, const int* ldb,
                  const int* nteam, const int* tid);

/// Where A isn't square, the storage that it leaves may change too. Where lda and ldb differ, the
/// call needs memory for the result; without it, it prints a message and does nothing. Teams can't
/// be served then and get a message as well.
template <class T>
void Imatcopy(const char* ordering, const char* trans, const int* rows, const int* cols,
              const T* alpha, T* ab, const int* lda, const int* ldb);
template <class T>
void ImatcopyTeam(const char* ordering, const char* trans, const int* rows, const int* cols,
                  const T* alpha, T* ab, const int* lda, const int* ldb, const int* nteam,
                  const int* tid);

template <class T>
void OmatcopyByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, const T* a,
                     int lda, T* b, int ldb);
template <class T>
void OmatcopyTeamByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha,
                         const T* a, int lda, T* b, int ldb, int nteam, int tid);
template <class T>
void ImatcopyByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, T* ab,
                     int lda, int ldb);
template <class T>
void ImatcopyTeamByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, T* ab,
                         int lda, int ldb, int nteam, int tid);

}  // namespace qlapack
