#include "tiles/matrix.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <utility>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/options.h"
#include "frame/tuning.h"
#include "threads/threads.h"
#include "vectors/simd.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

enum class Part { Upper, Lower, All };

Part PartOf(const char* uplo) {
  return IsOneOf(uplo, "U") ? Part::Upper : IsOneOf(uplo, "L") ? Part::Lower : Part::All;
}

/// More threads than `mostThreads` has for the size don't pay. It counts as the tuned number, where
/// there are that many. The lists are as measured on machines with 24 to 96 AArch64 cores.
template <std::size_t kCount>
int CappedThreads(const UpTo<int> (&mostThreads)[kCount], int size, ThreadBudget budget) {
  const int most = SettingFor(mostThreads, size);
  return std::max(1, most <= budget.threads ? TunedThreadRule(budget, most) : budget.threads);
}

/// Calls work(j) on a team for every column j of an m x n matrix in which `part` holds elements.
/// The columns of a triangle grow or shrink, so each member takes one range from the front and its
/// mirror image from the back.
template <class Work>
void ForEachColumn(Part part, int m, int n, ThreadBudget budget, Work work) {
  const int count = part == Part::Lower ? std::min(m, n) : n;
  OnWorkers(ThreadsToFill(m, n, budget), [&](int member, int members) {
    const auto workOn = [&](Range columns) {
      for (std::int64_t j = columns.begin; j < columns.end; ++j) work(j);
    };
    if (part == Part::All) return workOn(Share(count, members, member));
    workOn(Share(count, 2 * members, member));
    workOn(Share(count, 2 * members, 2 * members - 1 - member));
  });
}

/// The rows that `part` holds of column j, the diagonal included.
Range RowsOf(Part part, std::int64_t m, std::int64_t j) {
  return {part == Part::Lower ? j : 0, part == Part::Upper ? std::min(j + 1, m) : m};
}

/// Neighbouring rows, each to be interchanged with a partner. Rows count from 0, partners from 1.
struct Interchanges {
  std::ptrdiff_t count;
  std::ptrdiff_t firstRow;
  std::ptrdiff_t step;  ///< from one row to the next: 1 or -1
  const int* firstPartner;
  std::ptrdiff_t incx;  ///< from one partner to the next
};

/// The list that ?LASWP describes; the last row goes first when incx is negative.
Interchanges ListInterchanges(std::ptrdiff_t k1, std::ptrdiff_t k2, const int* ipiv,
                              std::ptrdiff_t incx) {
  const int* partners = ipiv + k1 - 1;
  if (incx > 0) return {k2 - k1 + 1, k1 - 1, 1, partners, incx};
  return {k2 - k1 + 1, k2 - 1, -1, partners + (k1 - k2) * incx, incx};
}

/// Works on kColumns columns of `a`.
template <int kColumns, class T>
void Interchange(const Interchanges& list, T* a, std::ptrdiff_t lda) {
  using R = Real<T>;
  T* columns[kColumns];
  Unroll<kColumns>([&](auto j) { columns[j] = a + j * lda; });
  const auto place = [&](std::ptrdiff_t i, int j) { return reinterpret_cast<R*>(columns[j] + i); };
  // Partners lie anywhere, so no processor fetches them ahead by itself.
  constexpr std::ptrdiff_t kAhead = 8;
  std::ptrdiff_t row = list.firstRow;
  const int* partner = list.firstPartner;
  for (auto left = list.count; left > 0; --left, row += list.step, partner += list.incx) {
    const std::ptrdiff_t later = partner[std::min(kAhead, left - 1) * list.incx] - 1;
    Unroll<kColumns>([&](auto j) { __builtin_prefetch(place(later, j), 1); });
    const std::ptrdiff_t other = *partner - 1;
    if (other == row) continue;
    Vector<R, sizeof(T)> from[kColumns], to[kColumns];  // both parts of a complex number at once
    Unroll<kColumns>([&](auto j) { from[j] = Load<R, sizeof(T)>(place(row, j)); });
    Unroll<kColumns>([&](auto j) { to[j] = Load<R, sizeof(T)>(place(other, j)); });
    Unroll<kColumns>([&](auto j) { Store<R, sizeof(T)>(place(row, j), to[j]); });
    Unroll<kColumns>([&](auto j) { Store<R, sizeof(T)>(place(other, j), from[j]); });
  }
}

/// Goes through the list for a few columns at a time: their lines stay in the cache from one row to
/// the next.
template <class T>
void Interchange(const Interchanges& list, std::int64_t n, T* a, std::ptrdiff_t lda) {
  constexpr int kColumns = 4;
  for (; n >= kColumns; n -= kColumns, a += kColumns * lda) {
    Interchange<kColumns>(list, a, lda);
  }
  for (; n > 0; --n, a += lda) Interchange<1>(list, a, lda);
}

/// Many interchanges are faster as one permutation: it reads some columns as rows, each of them a
/// vector, and writes those in their new order.
template <class T>
class Permutation {
  using Tile = VectorTile<T, kVectorBytes>;
  static constexpr int kMostRows = 4096;

 public:
  static constexpr int kColumns = Tile::kSize;

  /// Whether that pays for so many interchanges in so many rows. How many rows are moved in the
  /// time of an interchange was measured; it grows as the vectors do.
  static bool IsFaster(std::int64_t interchanges, std::int64_t rows) {
    constexpr int kRowsInTime = std::bit_width(unsigned{kColumns}) - 1;
    return kColumns <= rows && rows <= kRowsInTime * interchanges && rows <= kMostRows;
  }

  /// `all` are the rows that have a part in it. The room takes kColumns columns of them.
  Permutation(Range rows, const int* partners, Range all, T* room)
      : count_(all.Count()), rows_(room) {
    std::iota(from_, from_ + count_, 0);
    for (std::int64_t i = rows.begin; i < rows.end; ++i) {
      std::swap(from_[i - all.begin], from_[partners[i - rows.begin] - 1 - all.begin]);
    }
  }

  /// Moves the rows in kColumns columns.
  void Apply(T* a, std::int64_t lda) {
    TransposeBlock<T, kVectorBytes>(count_, kColumns, a, lda, rows_, kColumns);
    for (int next = 0; next < count_; next += kColumns) {
      const int i = std::min(next, count_ - kColumns);
      Tile::TransposeLines([&](int j) { return rows_ + from_[i + j] * kColumns; },
                           [=](int j) { return a + i + j * lda; });
    }
  }

 private:
  const int count_;
  T* const rows_;
  int from_[kMostRows];
};

/// Moves rows in as many columns as are moved together, and returns their number.
template <class T>
std::int64_t Permute(Range rows, const int* partners, Range all, std::int64_t columns, T* a,
                     std::int64_t lda) {
  constexpr int kColumns = Permutation<T>::kColumns;
  return OnStack<T>(all.Count() * kColumns, [&](T* room) {
    Permutation<T> permutation(rows, partners, all, room);
    std::int64_t done = 0;
    for (; done + kColumns <= columns; done += kColumns) {
      permutation.Apply(a + all.begin + done * lda, lda);
    }
    return done;
  });
}

}  // namespace

template <class T>
void InterchangeRows(Range rows, const int* partners, std::int64_t columns, T* a,
                     std::int64_t lda) {
  if (columns >= Permutation<T>::kColumns && rows.Count() > 0) {
    const auto [least, most] = std::minmax_element(partners, partners + rows.Count());
    const Range all = {std::min<std::int64_t>(rows.begin, *least - 1),
                       std::max<std::int64_t>(rows.end, *most)};
    if (Permutation<T>::IsFaster(rows.Count(), all.Count())) {
      const std::int64_t done = Permute(rows, partners, all, columns, a, lda);
      columns -= done;
      a += done * lda;
    }
  }
  Interchange({rows.Count(), rows.begin, 1, partners, 1}, columns, a, lda);
}

int ThreadsToFill(int m, int n, ThreadBudget budget) {
  static constexpr UpTo<int> kMostThreads[] = {
      {50, 1}, {512, 4}, {1024, 12}, {4096, 48}, {kAnySize, kEveryThread}};
  return CappedThreads(kMostThreads, std::min(m, n), budget);
}

int ThreadsToInterchange(int n, ThreadBudget budget) {
  static constexpr UpTo<int> kMostThreads[] = {
      {50, 1}, {512, 24}, {1024, 48}, {kAnySize, kEveryThread}};
  return CappedThreads(kMostThreads, n, budget);
}

template <class T>
void LacpyWithThreads(const char* uplo, int m, int n, const T* a, int lda, T* b, int ldb,
                      int maxThreads, int policy) {
  if (m <= 0 || n <= 0) return;
  const Part part = PartOf(uplo);
  ForEachColumn(part, m, n, {maxThreads, policy}, [=](std::ptrdiff_t j) {
    const Range rows = RowsOf(part, m, j);
    std::copy(a + j * lda + rows.begin, a + j * lda + rows.end, b + j * ldb + rows.begin);
  });
}

template <class T>
void Lacpy(const char* uplo, const int* m, const int* n, const T* a, const int* lda, T* b,
           const int* ldb) {
  if (CheckPointers<T>("LACPY", {uplo, m, n, a, lda, b, ldb}) != 0) return;
  const ThreadBudget budget = AskThreadBudget();
  LacpyWithThreads(uplo, *m, *n, a, *lda, b, *ldb, budget.threads, budget.policy);
}

template <class T>
void LasetWithThreads(const char* uplo, int m, int n, T* a, int lda, int maxThreads, int policy,
                      T alpha, T beta) {
  if (m <= 0 || n <= 0) return;
  const Part part = PartOf(uplo);
  ForEachColumn(part, m, n, {maxThreads, policy}, [=](std::ptrdiff_t j) {
    const Range rows = RowsOf(part, m, j);
    T* column = a + j * lda;
    std::fill(column + rows.begin, column + rows.end, alpha);
    if (j < m) column[j] = beta;
  });
}

template <class T>
void Laset(const char* uplo, const int* m, const int* n, const T* alpha, const T* beta, T* a,
           const int* lda) {
  if (CheckPointers<T>("LASET", {uplo, m, n, alpha, beta, a, lda}) != 0) return;
  const ThreadBudget budget = AskThreadBudget();
  if (*m <= 0 || *n <= 0) return;
  LasetWithThreads(uplo, *m, *n, a, *lda, budget.threads, budget.policy, *alpha, *beta);
}

template <class T>
void Laswp(const int* n, T* a, const int* lda, const int* k1, const int* k2, const int* ipiv,
           const int* incx) {
  if (CheckPointers<T>("LASWP", {n, a, lda, k1, k2, ipiv, incx}) != 0) return;
  const int threads = ThreadsToInterchange(*n, AskThreadBudget());
  if (*n <= 0 || *incx == 0) return;
  const Interchanges list = ListInterchanges(*k1, *k2, ipiv, *incx);
  const std::ptrdiff_t ld = *lda;
  OnWorkers(threads, [&](int member, int members) {
    const Range columns = Share(*n, members, member);
    Interchange(list, columns.Count(), a + columns.begin * ld, ld);
  });
}

#define QLAPACK_DEFINE(letter, T)                                                                 \
  template void Lacpy(const char*, const int*, const int*, const T*, const int*, T*, const int*); \
  template void LacpyWithThreads(const char*, int, int, const T*, int, T*, int, int, int);        \
  template void Laset(const char*, const int*, const int*, const T*, const T*, T*, const int*);   \
  template void LasetWithThreads(const char*, int, int, T*, int, int, int, T, T);                 \
  template void InterchangeRows(Range, const int*, std::int64_t, T*, std::int64_t);               \
  template void Laswp(const int*, T*, const int*, const int*, const int*, const int*, const int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
