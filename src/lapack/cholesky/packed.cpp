#include "lapack/cholesky/packed.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/options.h"
#include "threads/threads.h"
#include "vectors/elements.h"

namespace qlapack {
namespace {

/// Calls copy(count, inPacked, inFull) for each column of the block: these elements lie one after
/// the other, from these offsets on.
template <class Copy>
void ForEachPiece(Triangle triangle, std::int64_t n, std::int64_t lda, const Rectangle& block,
                  Copy copy) {
  const bool isUpper = triangle == Triangle::Upper;
  const auto& [rows, columns] = block;
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    const std::int64_t begin = isUpper ? rows.begin : std::max(rows.begin, j);
    const std::int64_t end = isUpper ? std::min(rows.end, j + 1) : rows.end;
    const std::int64_t rowZero = (isUpper ? j * (j + 1) : j * (2 * n - j - 1)) / 2;
    copy(end - begin, rowZero + begin, begin + j * lda);
  }
}

int ThreadsToCopy(int n) {
  constexpr int kTooSmallToShare = 384;
  if (n <= kTooSmallToShare && OrvGetThreadUsingPolicy() != ThreadPolicyAll) return 1;
  const int threads = OrvGetMaxThreads();
  return n > kTooSmallToShare || n >= threads ? threads : 1;
}

/// Calls copy(block) for every column, on several threads. A thread takes columns in pairs, one
/// from each end: together they are as long as any other pair.
template <class Copy>
void ForEachColumn(int n, Copy copy) {
  OnWorkers(ThreadsToCopy(n), [&](int member, int members) {
    const Range pairs = Share((n + 1) / 2, members, member);
    for (std::int64_t j = pairs.begin; j < pairs.end; ++j) {
      const std::int64_t partner = n - 1 - j;
      copy({{0, n}, {j, j + 1}});
      if (partner != j) copy({{0, n}, {partner, partner + 1}});
    }
  });
}

}  // namespace

template <class T>
void UnpackBlock(Triangle triangle, int n, const T* ap, T* a, int lda, const Rectangle& block) {
  ForEachPiece(triangle, n, lda, block, [=](auto count, auto inPacked, auto inFull) {
    CopyElements(count, ap + inPacked, a + inFull);
  });
}

template <class T>
void PackBlock(Triangle triangle, int n, const T* a, int lda, T* ap, const Rectangle& block) {
  ForEachPiece(triangle, n, lda, block, [=](auto count, auto inPacked, auto inFull) {
    CopyElements(count, a + inFull, ap + inPacked);
  });
}

template <class T>
void Tpttr(const char* uplo, const int* n, const T* ap, T* a, const int* lda, int* info) {
  const bool isValid = CheckArguments<T>("TPTTR", info, {uplo, n, ap, a, lda}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 5 : 0;
  });
  if (!isValid) return;
  ForEachColumn(
      *n, [&](const Rectangle& column) { UnpackBlock(TriangleOf(uplo), *n, ap, a, *lda, column); });
}

template <class T>
void Trttp(const char* uplo, const int* n, const T* a, const int* lda, T* ap, int* info) {
  const bool isValid = CheckArguments<T>("TRTTP", info, {uplo, n, a, lda, ap}, [&] {
    return !IsOneOf(uplo, "UL") ? 1 : *n < 0 ? 2 : *lda < std::max(1, *n) ? 4 : 0;
  });
  if (!isValid) return;
  ForEachColumn(
      *n, [&](const Rectangle& column) { PackBlock(TriangleOf(uplo), *n, a, *lda, ap, column); });
}

#define QLAPACK_DEFINE(letter, T)                                                \
  template void UnpackBlock(Triangle, int, const T*, T*, int, const Rectangle&); \
  template void PackBlock(Triangle, int, const T*, int, T*, const Rectangle&);   \
  template void Tpttr(const char*, const int*, const T*, T*, const int*, int*);  \
  template void Trttp(const char*, const int*, const T*, const int*, T*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
