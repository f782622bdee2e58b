#include "lapack/eigen/syev_steps.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>

#include "threads/threads.h"

namespace qlapack {
namespace {

/// The sizes of non-negative numbers are in the order of their bits, and NaN comes last.
template <class R>
using Bits = std::conditional_t<sizeof(R) == 4, std::int32_t, std::int64_t>;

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
    work(diagonal, 1);
    if (isUpper) {
      work(diagonal - j * kParts, j * kParts);
    } else {
      work(diagonal + kParts, (n - 1 - j) * kParts);
    }
  }
}

int ThreadsToScale(int n) {
  constexpr int kSmallestShared = 1000;
  return n < kSmallestShared ? 1 : OrvGetMaxThreads();
}

/// The largest part of an entry; NaN if there is one.
template <class T>
Real<T> LargestEntry(Triangle triangle, int n, T* a, int lda) {
  using R = Real<T>;
  const auto largestOf = [&](int member, int members) {
    std::int64_t mine = 0;
    ForTriangle(triangle, n, a, lda, member, members, [&](const R* x, std::int64_t count) {
      mine = std::max<std::int64_t>(mine, LargestSize(x, count));
    });
    return mine;
  };
  std::int64_t largest = 0;
  const int threads = ThreadsToScale(n);
  if (threads == 1) {
    largest = largestOf(0, 1);
  } else {
    OnWorkers(threads, [&](int member, int members) {
      const std::int64_t mine = largestOf(member, members);
      std::int64_t found = AtomicLoadInt64(&largest);
      while (found < mine && !AtomicCmpxchgInt64(&largest, &found, mine)) {
      }
    });
  }
  return std::bit_cast<R>(static_cast<Bits<R>>(largest));
}

}  // namespace

template <class T>
int SyevPathSelect(bool wantsVectors, int n, int threads) {
  constexpr int kWithVectors = PerPrecision<T>(8000, 7000, 7000, 8000);
  constexpr int kValuesOnly = PerPrecision<T>(8000, 6000, 6000, 4000);
  constexpr int kThreadsForVectors = 49;
  if (wantsVectors) return n >= kWithVectors && threads >= kThreadsForVectors ? 2 : 1;
  return n >= kValuesOnly ? 2 : 1;
}

template <class T>
Reduction PlanReduction(const char* jobz, const char* uplo, int n) {
  T unused = 0, reflectors = 0, work = 0;
  Real<T> unusedReal = 0;
  const int lda = std::max(1, n);
  const int query = -1;
  int info = 0;
  const auto isInt = [](T size) { return std::real(size) < 0x1p31; };

  constexpr int kSmallestForTwoStages = 4000;  // below, a call needn't ask for the threads
  if (n >= kSmallestForTwoStages &&
      SyevPathSelect<T>(IsOneOf(jobz, "V"), n, OrvGetMaxThreads()) == 2) {
    fortran::sytrd_2stage<T>(jobz, uplo, &n, &unused, &lda, &unusedReal, &unusedReal, &unused,
                             &reflectors, &query, &work, &query, &info, 1, 1);
    if (info == 0 && isInt(reflectors) && isInt(work)) {
      return {2, static_cast<std::int64_t>(std::real(reflectors)),
              static_cast<std::int64_t>(std::real(work))};
    }
  }
  fortran::sytrd<T>(uplo, &n, &unused, &lda, &unusedReal, &unusedReal, &unused, &work, &query,
                    &info, 1);
  return {1, 0, static_cast<std::int64_t>(std::real(work))};
}

template <class T>
Real<T> ScaleIntoRange(Triangle triangle, int n, T* a, int lda) {
  using R = Real<T>;
  using Limits = std::numeric_limits<R>;
  const R smallest = std::sqrt(Limits::min() / Limits::epsilon());
  const R largest = 1 / smallest;
  const R norm = LargestEntry(triangle, n, a, lda);
  if (norm == 0 || !std::isfinite(norm) || (norm >= smallest && norm <= largest)) return 1;

  const R factor = (norm < smallest ? smallest : largest) / norm;
  OnWorkers(ThreadsToScale(n), [&](int member, int members) {
    ForTriangle(triangle, n, a, lda, member, members, [&](R* x, std::int64_t count) {
      for (std::int64_t i = 0; i < count; ++i) x[i] *= factor;
    });
  });
  return factor;
}

template <class R>
void ScaleBack(R factor, int n, int info, R* w) {
  if (factor == 1) return;
  const int found = info == 0 ? n : std::min(info - 1, n);
  for (int i = 0; i < found; ++i) w[i] *= 1 / factor;
}

#define QLAPACK_DEFINE(letter, T)                                     \
  template int SyevPathSelect<T>(bool, int, int);                     \
  template Reduction PlanReduction<T>(const char*, const char*, int); \
  template Real<T> ScaleIntoRange(Triangle, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
template void ScaleBack(float, int, int, float*);
template void ScaleBack(double, int, int, double*);

}  // namespace qlapack
