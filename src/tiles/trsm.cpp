#include "tiles/trsm.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "frame/buffer.h"
#include "frame/collisions.h"
#include "frame/units.h"
#include "gemm/gemm.h"
#include "threads/shared_steps.h"
#include "tiles/matrix.h"
#include "tiles/substitution.h"
#include "vectors/elements.h"
#include "vectors/row_group.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

// Every form of the problem is the same one for the lines x of B, its columns on the left side and
// its rows on the right:
//
//     x(j) = (x(j) - G(j,0) x(0) - ... - G(j,j-1) x(j-1)) / G(j,j)
//
// or the same from the last unknown backwards. G is A, its transpose, or the conjugate of either.

// ---- some unknowns of some lines, in registers -------------------------------------------------

/// So many lines are solved at once: whole vectors, and some on every processor.
template <class T>
constexpr int kLines = std::max(RowGroup<T, 1>::kCount, 4);
template <class T>
constexpr int kVectors = kLines<T> / RowGroup<T, 1>::kCount;

/// The unknowns of a leaf, which 16 registers hold for all these lines, and those of the leaves for
/// what is left over.
template <class T>
constexpr int kLeaf = 16 / kVectors<T>;
template <class T>
constexpr int kSmallLeaf = std::min(kLeaf<T>, 4);

/// Some neighbouring unknowns, and their rows of G: G(first + i, j) is g[i toRow + j toColumn].
template <class T>
struct Leaf {
  int first;
  int count;
  const T* g;
  std::int64_t toRow;
  std::int64_t toColumn;
};

/// Solves for a leaf of up to `Size` unknowns with those in `known`. Unknown j of all lines stands
/// at x + j kLines, and 1 / G(j,j) at inverses + j, if there are any.
template <int Size, bool IsForward, bool AreRowsAdjacent, class T>
void SolveLeaf(const Leaf<T>& leaf, Range known, const T* inverses, T* x) {
  using Unknown = RowGroup<T, kVectors<T>>;
  const auto [first, count, g, anyStep, toColumn] = leaf;
  const std::int64_t toRow = AreRowsAdjacent ? 1 : anyStep;
  Unknown unknowns[Size];
#pragma GCC unroll 16
  for (int i = 0; i < Size; ++i) unknowns[i] = Unknown(x + (first + i) * kLines<T>);

  for (std::int64_t step = 0; step < known.Count(); ++step) {  // those that are ready first
    const std::int64_t j = IsForward ? known.begin + step : known.end - 1 - step;
    const Unknown other(x + j * kLines<T>);
#pragma GCC unroll 16
    for (int i = 0; i < Size; ++i) unknowns[i].SubtractProduct(g[j * toColumn + i * toRow], other);
  }
#pragma GCC unroll 16
  for (int step = 0; step < Size; ++step) {
    const int j = IsForward ? step : Size - 1 - step;
    if (j >= count) continue;
    const T* const column = g + (first + j) * toColumn;
    if (inverses != nullptr) unknowns[j].Multiply(inverses[first + j]);
#pragma GCC unroll 16
    for (int next = 1; next < Size - step; ++next) {  // the one that is solved next comes first
      const int i = IsForward ? j + next : j - next;
      unknowns[i].SubtractProduct(column[i * toRow], unknowns[j]);
    }
  }
#pragma GCC unroll 16
  for (int i = 0; i < Size; ++i) unknowns[i].To(x + (first + i) * kLines<T>);
}

// ---- a block of unknowns: G and the lines are copied to where the leaves find them --------------

/// Up to this order that is fastest. Beyond, most of the work can be left to matrix products.
constexpr int kBlock = 64;

/// B := A, or its transpose. B is rows x columns.
template <class T>
void Copy(bool isTransposed, int rows, int columns, const T* a, std::int64_t lda, T* b,
          std::int64_t ldb) {
  if (isTransposed) return TransposeBlock<T, kVectorBytes>(columns, rows, a, lda, b, ldb);
  CopyBlock(rows, columns, a, lda, b, ldb);
}

template <class T>
void Conjugate(int count, T* x) {
  for (int i = 0; i < count; i += kElements<T>) {
    StoreElements(x + i, Conjugated<T>(LoadElements(x + i)));
  }
}

template <class T>
class Solver {
 public:
  Solver(Side side, Triangle triangle, Op op, Diagonal diagonal, int lines, const T* a, int lda,
         T* b, int ldb)
      : isLeft_(side == Side::Left),
        op_(op),
        isTurned_(isLeft_ == (op != Op::None)),
        isForward_((triangle == Triangle::Lower) != isTurned_),
        isConjugated_(kIsComplex<T> && op == Op::ConjTranspose),
        isUnit_(diagonal == Diagonal::Unit),
        isCopied_(lines > kLines<T>),
        lines_(lines),
        a_(a),
        lda_(lda),
        b_(b),
        ldb_(ldb) {}

  void Solve(Range unknowns) const {
    if (unknowns.Count() <= kBlock) return SolveBlock(unknowns);
    const std::int64_t middle =
        unknowns.begin + ShareInUnits(unknowns.Count(), kLeaf<T>, 2, 0).Count();
    Range first = {unknowns.begin, middle};
    Range second = {middle, unknowns.end};
    if (!isForward_) std::swap(first, second);
    Solve(first);
    SubtractKnown(first, second);
    Solve(second);
  }

 private:
  /// The places of G(i,j), and of unknown j in the first line.
  const T* PlaceOfG(std::int64_t i, std::int64_t j) const {
    return isTurned_ ? a_ + j + i * lda_ : a_ + i + j * lda_;
  }
  T* PlaceOf(std::int64_t j) const { return b_ + j * (isLeft_ ? 1 : ldb_); }

  T G(std::int64_t i, std::int64_t j) const {
    const T x = *PlaceOfG(i, j);
    return isConjugated_ ? Conj(x) : x;
  }

  void SubtractKnown(Range known, Range unknowns) const {
    const int k = known.Count();
    const int n = unknowns.Count();
    const T* const g = PlaceOfG(unknowns.begin, known.begin);
    const T* const from = PlaceOf(known.begin);
    T* const to = PlaceOf(unknowns.begin);
    const int op = TransCodeOf(op_);
    if (isLeft_) {
      GemmAlone(op, kNoTrans, n, lines_, k, g, lda_, from, ldb_, to, ldb_, T(-1), T(1));
    } else {
      GemmAlone(kNoTrans, op, lines_, n, k, from, ldb_, g, lda_, to, ldb_, T(-1), T(1));
    }
  }

  struct Block {
    int order;
    int leaves = 0;
    Leaf<T> leaf[kBlock / kSmallLeaf<T>];
    T* inverses;
  };

  void SolveBlock(Range unknowns) const {
    const int order = unknowns.Count();
    const T* const corner = PlaceOfG(unknowns.begin, unknowns.begin);
    if (!isUnit_ && HasTinyPivot(order, corner, lda_)) return SolveByDivision(unknowns);
    const std::int64_t sizeOfPanels = RoundUp(order, kLeaf<T>) * kBlock;
    const std::int64_t sizeOfLines = (order + kLeaf<T>)*kLines<T>;
    OnStack<T>(sizeOfPanels + sizeOfLines + order, [&](T* panels) {
      T* const lines = panels + sizeOfPanels;
      T* const inverses = lines + sizeOfLines;
      Block block;
      block.order = order;
      block.inverses = isUnit_ ? nullptr : inverses;
      const int fewest = isCopied_ ? kLeaf<T> / 2 : kLeaf<T>;
      for (int first = 0, size; first < order; first += size) {
        size = order - first >= fewest ? kLeaf<T> : kSmallLeaf<T>;
        block.leaf[block.leaves++] = LeafAt(unknowns, first, size, panels + first * kBlock);
      }
      for (int j = 0; j < order && !isUnit_; ++j) {
        const std::int64_t k = unknowns.begin + j;
        inverses[j] = Reciprocal(isCopied_ ? G(k, k) : *PlaceOfG(k, k));
      }
      SolvePieces(block, PlaceOf(unknowns.begin), lines);
    });
  }

  /// Rows whose elements lie in columns that collide are solved in a copy, many of them at a time:
  /// of a few, the lines would leave the cache before the next rows are there.
  void SolvePieces(const Block& block, T* b, T* x) const {
    constexpr int kMany = 512 / sizeof(T);
    if (isLeft_ || lines_ < kMany || !DoColumnsCollide<T>(ldb_)) {
      return SolveLines(block, lines_, b, ldb_, x);
    }
    constexpr std::int64_t kLd = SpacedColumns<T>(kMany);
    OnStack<T>(kBlock * kLd, [&](T* copy) {
      for (int line = 0, count; line < lines_; line += count) {
        const int left = lines_ - line;
        count = left <= kMany ? left : std::min(kMany, (left + 1) / 2);  // none is much shorter
        CopyBlock(count, block.order, b + line, ldb_, copy, kLd);
        SolveLines(block, count, copy, kLd, x);
        CopyBlock(count, block.order, copy, kLd, b + line, ldb_);
      }
    });
  }

  /// x has room for the lines that are solved at once.
  void SolveLines(const Block& block, int lines, T* b, std::int64_t ldb, T* x) const {
    const int order = block.order;
    // Conjugate unknowns solve the system of conj(G), which is what is stored.
    const bool conjugatesLines = isConjugated_ && !isCopied_;
    // No processor fetches the next lines ahead where each of their elements is on another page.
    const bool areColumnsApart = ldb * sizeof(T) >= 4096;
    std::fill_n(x + order * kLines<T>, kLeaf<T> * kLines<T>, T());
    for (int line = 0; line < lines; line += kLines<T>) {
      const int count = std::min(kLines<T>, lines - line);
      if (count < kLines<T>) std::fill_n(x + 0, order * kLines<T>, T());
      T* const place = b + line * (isLeft_ ? ldb : 1);
      if (areColumnsApart && line + kLines<T> < lines) {
        FetchBlock(isLeft_ ? order : kLines<T>, isLeft_ ? kLines<T> : order,
                   place + kLines<T> * (isLeft_ ? ldb : 1), ldb);
      }
      Copy<T>(isLeft_, count, order, place, ldb, x, kLines<T>);
      if (conjugatesLines) Conjugate<T>(order * kLines<T>, x);
      SolveLeaves(block, x);
      if (conjugatesLines) Conjugate<T>(order * kLines<T>, x);
      Copy<T>(isLeft_, isLeft_ ? order : count, isLeft_ ? count : order, x, kLines<T>, place, ldb);
    }
  }

  void SolveLeaves(const Block& block, T* x) const {
    constexpr int kSmall = kSmallLeaf<T>;
    constexpr decltype(&SolveLeaf<kSmall, true, true, T>) kSolve[2][2][2] = {
        {{SolveLeaf<kSmall, false, false, T>, SolveLeaf<kSmall, false, true, T>},
         {SolveLeaf<kSmall, true, false, T>, SolveLeaf<kSmall, true, true, T>}},
        {{SolveLeaf<kLeaf<T>, false, false, T>, SolveLeaf<kLeaf<T>, false, true, T>},
         {SolveLeaf<kLeaf<T>, true, false, T>, SolveLeaf<kLeaf<T>, true, true, T>}}};
    for (int done = 0; done < block.leaves; ++done) {
      const Leaf<T>& leaf = block.leaf[isForward_ ? done : block.leaves - 1 - done];
      const auto solve = kSolve[leaf.count > kSmall][isForward_][leaf.toRow == 1];
      solve(leaf, KnownTo(leaf.first, leaf.count, block.order), block.inverses, x);
    }
  }

  /// The unknowns of a block that are solved when the turn of a leaf comes.
  Range KnownTo(int first, int count, int order) const {
    return isForward_ ? Range{0, first} : Range{first + count, order};
  }

  /// A leaf of a block, with its rows of G copied to `panel` if they are read often, or fewer than
  /// `size`. Reads the triangle only: other threads may be writing what is beside it.
  Leaf<T> LeafAt(Range unknowns, int first, int size, T* panel) const {
    const int order = unknowns.Count();
    const int count = std::min(size, order - first);
    const std::int64_t row = unknowns.begin + first;
    if (count == size && !isCopied_) {
      return {first, count, PlaceOfG(row, unknowns.begin), isTurned_ ? lda_ : 1,
              isTurned_ ? 1 : lda_};
    }
    const Range known = KnownTo(first, count, order);
    const Range needed = isForward_ ? Range{0, first + count} : Range{first, order};
    if (count < size) std::fill(panel + needed.begin * size, panel + needed.end * size, T());
    T* const to = panel + known.begin * size;
    const T* const from = PlaceOfG(row, unknowns.begin + known.begin);
    Copy(isTurned_, count, known.Count(), from, lda_, to, size);
    for (int j = 0; j < count; ++j) {
      const T* const column = PlaceOfG(row, row + j);
      const std::int64_t step = isTurned_ ? lda_ : 1;
      const int end = isForward_ ? count : j;
      for (int i = isForward_ ? j + 1 : 0; i < end; ++i) {
        panel[(first + j) * size + i] = column[i * step];
      }
    }
    if (isConjugated_ && isCopied_) {
      Conjugate<T>(needed.Count() * size, panel + needed.begin * size);
    }
    return {first, count, panel, 1, size};
  }

  void SolveByDivision(Range unknowns) const {
    const int step = isForward_ ? 1 : -1;
    const std::int64_t first = isForward_ ? unknowns.begin : unknowns.end - 1;
    const std::int64_t end = isForward_ ? unknowns.end : unknowns.begin - 1;
    for (int line = 0; line < lines_; ++line) {
      const auto x = [&](std::int64_t j) -> T& { return PlaceOf(j)[line * (isLeft_ ? ldb_ : 1)]; };
      for (std::int64_t j = first; j != end; j += step) {
        for (std::int64_t i = first; i != j; i += step) x(j) -= G(j, i) * x(i);
        x(j) /= G(j, j);
      }
    }
  }

  const bool isLeft_;
  const Op op_;
  const bool isTurned_;   ///< whether G is the transpose of A
  const bool isForward_;  ///< whether the first unknown comes first
  const bool isConjugated_;
  const bool isUnit_;
  const bool isCopied_;  ///< whether G is read often enough to be copied
  const int lines_;
  const T* const a_;
  const std::int64_t lda_;
  T* const b_;
  const std::int64_t ldb_;
};

/// So many right-hand sides are few: solving takes as long as reading A.
constexpr int kFewColumns = 8;
template <class T>
bool IsNarrow(Op op, int nrhs) {
  return nrhs <= kFewColumns && (!kIsComplex<T> || op != Op::Transpose);
}

/// A large system with few right-hand sides: it takes as long as reading A, in which a team is
/// faster. In a step, every share solves for the next unknowns, and subtracts them from rows of its
/// own. The first one keeps them until nobody reads what stands in their place.
template <class T>
void SolveTogether(SharedSteps& steps, int shares, const Substitution<T>& g, int n, int columns,
                   T* b, std::int64_t ldb) {
  constexpr int kStep = 128;
  const auto copy = [=](Range rows, const T* from, std::int64_t ldFrom, T* to, std::int64_t ldTo) {
    for (int j = 0; j < columns; ++j) std::copy_n(from + j * ldFrom, rows.Count(), to + j * ldTo);
  };
  const auto solve = [=](int share, Range known, T* found) {
    if (known.Count() == 0) return;
    copy(known, b + g.FirstRow(known), ldb, found, kStep);
    T* const x = found - g.FirstRow(known);
    g.Solve(known, columns, x, kStep);
    const Range mine = ShareInUnits(n - known.end, Substitution<T>::kBlock, shares, share);
    for (int j = 0; j < columns; ++j) {
      g.Subtract({known.end + mine.begin, known.end + mine.end}, known, x + j * kStep, b + j * ldb);
    }
  };
  const auto work = [&](SharedSteps::Member next, T* kept, T* own) {
    Range known = {0, 0};
    do {
      const Range last = known;
      known = {last.end, std::min<std::int64_t>(last.end + kStep, n)};
      next([&](int share) {
        if (share == 0) copy(last, kept, kStep, b + g.FirstRow(last), ldb);
        solve(share, known, share == 0 ? kept : own);
      });
    } while (known.Count() > 0);
  };
  OnStack<T>(kStep * columns, [&](T* kept) {
    OnWorkers(shares, [&](int member, int members) {
      OnStack<T>(kStep * columns, [&](T* own) { work(steps.For(member, members), kept, own); });
    });
  });
}

}  // namespace

template <class T>
void TileTrsm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, const T* a,
              int lda, T* b, int ldb) {
  constexpr int kFewRows = 3, kFewColumns = kIsComplex<T> ? 1 : 2;
  const bool isLeft = side == Side::Left;
  if (isLeft && (m <= kFewRows || n <= kFewColumns) && (!kIsComplex<T> || op != Op::Transpose)) {
    return Substitution<T>(triangle, op != Op::None, diagonal, m, a, lda).Solve({0, m}, n, b, ldb);
  }
  const Solver<T> solver(side, triangle, op, diagonal, isLeft ? n : m, a, lda, b, ldb);
  solver.Solve({0, isLeft ? m : n});
}

template <class T>
int ThreadsToSolve(Op op, int n, int nrhs) {
  constexpr double kWorthThreads = PerPrecision<T>(1.2e6, 7e5, 5e5, 5e5);
  constexpr double kBytesWorthThreads = 1e7;
  const double size = 1.0 * n * n * nrhs;
  const bool isNarrow = IsNarrow<T>(op, nrhs);
  if (isNarrow ? size * sizeof(T) <= kBytesWorthThreads : size <= kWorthThreads) return 1;
  const int threads = AskThreads();
  // Few columns take steps in which all threads meet: more would make them longer.
  return isNarrow ? std::min(threads, std::max(kMeasuredThreads, n / 100)) : threads;
}

int MostThreadsToFactorAndSolve(int n, int nrhs) {
  const int most = std::max({kMeasuredThreads, n / 30, nrhs / 16});
  return TunedThreadRule(AskThreadBudget(), most);
}

template <class T>
void SolveTriangular(Triangle triangle, Op op, Diagonal diagonal, int n, int nrhs, const T* a,
                     int lda, T* b, int ldb) {
  const int threads = ThreadsToSolve<T>(op, n, nrhs);
  if (threads > 1 && IsNarrow<T>(op, nrhs)) {
    const Substitution<T> g(triangle, op != Op::None, diagonal, n, a, lda);
    SharedSteps steps(threads);
    if (steps.IsAllocated()) return SolveTogether(steps, threads, g, n, nrhs, b, ldb);
  }
  OnWorkers(std::min(threads, nrhs), [&](int member, int members) {
    const Range mine = Share(nrhs, members, member);
    TileTrsm(Side::Left, triangle, op, diagonal, n, mine.Count(), a, lda,
             b + mine.begin * std::int64_t{ldb}, ldb);
  });
}

#define QLAPACK_DEFINE(letter, T)                                                         \
  template void TileTrsm(Side, Triangle, Op, Diagonal, int, int, const T*, int, T*, int); \
  template int ThreadsToSolve<T>(Op, int, int);                                           \
  template void SolveTriangular(Triangle, Op, Diagonal, int, int, const T*, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
