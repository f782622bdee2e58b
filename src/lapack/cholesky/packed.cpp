/*
 * Copies a triangle between packed storage, where columns follow each other without gaps, and full
 * storage, where they begin lda elements apart. Both directions share one walk over the columns,
 * which works out the offsets and leaves the direction to its caller. No two columns share
 * elements, so threads can copy them in any order. The entry points with LAPACK's arguments start
 * a copy only once these are found valid.
 */
#include "lapack/cholesky/packed.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/options.h"
#include "threads/threads.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// Calls copy(count, inPacked, inFull) for every column of a triangle: so many elements lie one
/// after the other, from these offsets on. A thread takes columns in pairs, one from each end:
/// together they are as long as any other pair.
template <class Copy>
void ForEachColumn(Triangle triangle, std::int64_t n, std::int64_t lda, Copy copy) {
  const auto copyColumn = [&, isUpper = triangle == Triangle::Upper](std::int64_t j) {
    // In 64 bits, as j * lda can outgrow an int. For n = 4, lower column 2 begins at 2 * 7 / 2 = 7
    // in AP, after columns of 4 and 3 elements.
    isUpper ? copy(j + 1, j * (j + 1) / 2, j * lda)
            : copy(n - j, j * (2 * n - j + 1) / 2, j * lda + j);
  };
  OnWorkers(ThreadsToCopy(n), [&](int member, int members) {
    const Range pairs = Share((n + 1) / 2, members, member);
    for (std::int64_t j = pairs.begin; j < pairs.end; ++j) {
      copyColumn(j);
      // For odd n the middle column is its own partner: with n = 5 the pairs are 0 and 4, 1 and 3,
      // then 2 alone.
      if (n - 1 - j != j) copyColumn(n - 1 - j);
    }
  });
}

}  // namespace

int ThreadsToCopy(int n) {
  constexpr int kTooSmallToShare = 384;
  if (n <= kTooSmallToShare && OrvGetThreadUsingPolicy() != ThreadPolicyAll) return 1;
  const int threads = AskThreads();
  // A small triangle gets here only under ThreadPolicyAll, and is shared only if it has at least
  // as many columns as there are threads.
  return n > kTooSmallToShare || n >= threads ? threads : 1;
}

template <class T>
void Unpack(Triangle triangle, int n, const T* ap, T* a, int lda) {
  ForEachColumn(triangle, n, lda, [=](auto count, auto inPacked, auto inFull) {
    CopyElements(count, ap + inPacked, a + inFull);
  });
}

template <class T>
void Pack(Triangle triangle, int n, const T* a, int lda, T* ap) {
  ForEachColumn(triangle, n, lda, [=](auto count, auto inPacked, auto inFull) {
    CopyElements(count, a + inFull, ap + inPacked);
  });
}

template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("TPTTR", info, {uplo, n, ap, a, lda}, [&] {
    // The first bad argument counts, by its position; lda must be at least 1 even for n = 0.
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 5 : 0;
  });
  if (isValid) Unpack(TriangleOf(uplo), *n, ap, a, *lda);
}

template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info) {
  const bool isValid = CheckArguments<T>("TRTTP", info, {uplo, n, a, lda, ap}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (isValid) Pack(TriangleOf(uplo), *n, a, *lda, ap);
}

#define QLAPACK_DEFINE(letter, T)                                               \
  template void Unpack(Triangle, int, const T*, T*, int);                       \
  template void Pack(Triangle, int, const T*, int, T*);                         \
  template void Tpttr(const char*, const int*, const T*, T*, const int*, int*); \
  template void Trttp(const char*, const int*, const T*, const int*, T*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
