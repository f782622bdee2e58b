/*
 * Copies, reverses, scales and measures the entries of matrices column by column, with the columns
 * dealt out to the threads that OnWorkers runs. Whole matrices are cut into one range of columns
 * per thread, while the columns of a triangle go round in turns, singly or in stripes, because
 * their lengths differ. LargestEntry and ScaleTriangle share ForTriangle, which hands them runs of
 * real numbers. The threads of LargestEntry combine their results in a single integer, raised
 * atomically.
 */
#include "lapack/reduction/entries.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <type_traits>
#include <utility>

#include "threads/threads.h"

namespace qlapack {
namespace {

/// The sizes of non-negative numbers are in the order of their bits, and NaN comes last.
template <class R>
using Bits = std::conditional_t<sizeof(R) == 4, std::int32_t, std::int64_t>;

// Compares bit patterns as integers, so that NaN wins over infinity; a comparison of
// floating-point numbers with NaN is false and could drop it. std::abs clears the sign bit first.
// With count 0 the result is 0, the bits of +0.
template <class R>
Bits<R> LargestSize(const R* x, std::int64_t count) {
  Bits<R> largest = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    largest = std::max(largest, std::bit_cast<Bits<R>>(std::abs(x[i])));
  }
  return largest;
}

/// Calls work(numbers, count) for the columns of a triangle without the diagonal, with the parts of
/// complex numbers side by side, and for each diagonal entry, which counts as real.
template <class T, class Work>
void ForTriangle(Triangle triangle, int n, T* a, std::int64_t lda, int member, int members,
                 Work work) {
  constexpr int kParts = kIsComplex<T> ? 2 : 1;
  const bool isUpper = triangle == Triangle::Upper;
  auto* const parts = reinterpret_cast<Real<T>*>(a);
  for (std::int64_t j = member; j < n; j += members) {
    Real<T>* const diagonal = parts + (j + j * lda) * kParts;
    // Only one real number is passed, so the imaginary part of a complex diagonal entry is neither
    // measured nor scaled.
    work(diagonal, 1);
    if (isUpper) {
      // For j = 3 and complex numbers, these are the 6 reals right before the diagonal entry.
      // Column 0 gives an empty run.
      work(diagonal - j * kParts, j * kParts);
    } else {
      work(diagonal + kParts, (n - 1 - j) * kParts);
    }
  }
}

int ThreadsToScale(int n) {
  constexpr int kSmallestScaled = 1000;
  return n < kSmallestScaled ? 1 : AskThreads();
}

}  // namespace

template <class T>
void CopyMatrix(const Operand<T>& a, const View<T>& c) {
  OnWorkers(ThreadsToMove(a.rows, AskThreads()), [&](int member, int members) {
    const Range mine = Share(a.columns, members, member);
    for (std::int64_t j = mine.begin; j < mine.end; ++j) {
      std::copy_n(a.data + j * a.ld, a.rows, c.data + j * c.ld);
    }
  });
}

template <class T>
void ReverseRows(const View<T>& a) {
  OnWorkers(ThreadsToMove(a.rows, AskThreads()), [&](int member, int members) {
    const Range mine = Share(a.columns, members, member);
    for (std::int64_t j = mine.begin; j < mine.end; ++j) {
      std::reverse(a.data + j * a.ld, a.data + j * a.ld + a.rows);
    }
  });
}

template <class T>
Real<T> LargestEntry(Triangle triangle, int n, T* a, int lda) {
  using R = Real<T>;
  std::int64_t largest = 0;
  OnWorkers(ThreadsToScale(n), [&](int member, int members) {
    std::int64_t mine = 0;
    ForTriangle(triangle, n, a, lda, member, members, [&](const R* x, std::int64_t count) {
      mine = std::max<std::int64_t>(mine, LargestSize(x, count));
    });
    std::int64_t found = AtomicLoadInt64(&largest);
    // The exchange fails if another thread has changed the value since it was read. The loop ends
    // once the common value is no smaller than mine.
    while (found < mine && !AtomicCmpxchgInt64(&largest, &found, mine)) {
    }
  });
  return std::bit_cast<R>(static_cast<Bits<R>>(largest));
}

template <class T>
void ScaleTriangle(Triangle triangle, int n, T* a, int lda, Real<T> factor) {
  OnWorkers(ThreadsToScale(n), [&](int member, int members) {
    ForTriangle(triangle, n, a, lda, member, members, [&](Real<T>* x, std::int64_t count) {
      for (std::int64_t i = 0; i < count; ++i) x[i] *= factor;
    });
  });
}

/// Each entry changes places with its mirror image in the other diagonal.
template <class T>
void ReverseUpperTriangle(int n, T* a, int lda) {
  constexpr int kStripe = 32;  // the images of its columns share cache lines
  OnWorkers(ThreadsToMove(n, AskThreads()), [&](int member, int members) {
    for (std::int64_t j = 0; j < n; ++j) {
      if (j / kStripe % members != member) continue;
      // The bound i + j <= n - 1 picks one entry of each pair, else a second visit would undo the
      // exchange. For n = 4, entry (0, 1) trades with (2, 3), and (0, 3) is its own image and ends
      // up conjugated.
      for (std::int64_t i = 0; i <= std::min(j, n - 1 - j); ++i) {
        T& image = a[n - 1 - j + (n - 1 - i) * lda];
        const T entry = std::exchange(a[i + j * lda], Conj(image));
        image = Conj(entry);
      }
    }
  });
}

#define QLAPACK_DEFINE(letter, T)                                 \
  template void ReverseRows(const View<T>&);                      \
  template void ReverseUpperTriangle(int, T*, int);               \
  template void CopyMatrix(const View<const T>&, const View<T>&); \
  template Real<T> LargestEntry(Triangle, int, T*, int);          \
  template void ScaleTriangle(Triangle, int, T*, int, Real<T>);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
