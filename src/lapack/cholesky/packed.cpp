#include "lapack/cholesky/packed.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/options.h"
#include "threads/threads.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// The part of a column that belongs to a triangle.
struct Column {
  std::int64_t inPacked;  ///< offset of its first element in packed storage
  std::int64_t inFull;
  int length;
};

Column ColumnOf(Triangle triangle, std::int64_t n, std::int64_t lda, std::int64_t j) {
  if (triangle == Triangle::Upper) return {j * (j + 1) / 2, j * lda, static_cast<int>(j + 1)};
  return {j * (2 * n - j + 1) / 2, j * lda + j, static_cast<int>(n - j)};
}

int ThreadsToCopy(int n) {
  constexpr int kTooSmallToShare = 384;
  if (n <= kTooSmallToShare && OrvGetThreadUsingPolicy() != ThreadPolicyAll) return 1;
  const int threads = OrvGetMaxThreads();
  return n > kTooSmallToShare || n >= threads ? threads : 1;
}

/// Calls copy(column) for every column, on several threads. A thread takes columns in pairs, one
/// from each end: together they are as long as any other pair.
template <class Copy>
void ForEachColumn(Triangle triangle, int n, int lda, Copy copy) {
  OnWorkers(ThreadsToCopy(n), [&](int member, int members) {
    const Range pairs = Share((n + 1) / 2, members, member);
    for (std::int64_t j = pairs.begin; j < pairs.end; ++j) {
      const std::int64_t partner = n - 1 - j;
      copy(ColumnOf(triangle, n, lda, j));
      if (partner != j) copy(ColumnOf(triangle, n, lda, partner));
    }
  });
}

}  // namespace

template <class T>
void Unpack(Triangle triangle, int n, const T* ap, T* a, int lda) {
  ForEachColumn(triangle, n, lda, [&](const Column& column) {
    CopyElements(column.length, ap + column.inPacked, a + column.inFull);
  });
}

template <class T>
void Pack(Triangle triangle, int n, const T* a, int lda, T* ap) {
  ForEachColumn(triangle, n, lda, [&](const Column& column) {
    CopyElements(column.length, a + column.inFull, ap + column.inPacked);
  });
}

template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("TPTTR", info, {uplo, n, ap, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 5 : 0;
  });
  if (!isValid) return;
  Unpack(TriangleOf(uplo), *n, ap, a, *lda);
}

template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info) {
  const bool isValid = CheckArguments<T>("TRTTP", info, {uplo, n, a, lda, ap}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (!isValid) return;
  Pack(TriangleOf(uplo), *n, a, *lda, ap);
}

#define QLAPACK_DEFINE(letter, T)                                               \
  template void Unpack(Triangle, int, const T*, T*, int);                       \
  template void Pack(Triangle, int, const T*, int, T*);                         \
  template void Tpttr(const char*, const int*, const T*, T*, const int*, int*); \
  template void Trttp(const char*, const int*, const T*, const int*, T*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
