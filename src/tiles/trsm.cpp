#include "tiles/trsm.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "gemm/gemm.h"
#include "threads/waiting_team.h"
#include "tiles/substitution.h"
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

/// The unknowns of a leaf, which 16 registers hold for all these lines.
template <class T>
constexpr int kLeaf = 16 / kVectors<T>;

/// Solves for `count` unknowns from `first` on, with those in `known`. Unknown j of all lines
/// stands at x + j kLines, and G in panels: -G(first + i, j) at g + j kLeaf + i, but 1 / G(j,j).
template <bool IsForward, bool IsUnit, class T>
void SolveLeaf(int first, int count, Range known, const T* g, T* x) {
  using Unknown = RowGroup<T, kVectors<T>>;
  Unknown leaf[kLeaf<T>];
#pragma GCC unroll 16
  for (int i = 0; i < kLeaf<T>; ++i) leaf[i] = Unknown(x + (first + i) * kLines<T>);

  for (std::int64_t j = known.begin; j < known.end; ++j) {
    const Unknown other(x + j * kLines<T>);
#pragma GCC unroll 16
    for (int i = 0; i < kLeaf<T>; ++i) leaf[i].AddProduct(g[j * kLeaf<T> + i], other);
  }
#pragma GCC unroll 16
  for (int step = 0; step < kLeaf<T>; ++step) {
    const int j = IsForward ? step : kLeaf<T> - 1 - step;
    if (j >= count) continue;
    const T* const column = g + (first + j) * kLeaf<T>;
    if (!IsUnit) leaf[j].Multiply(column[j]);
#pragma GCC unroll 16
    for (int i = IsForward ? j + 1 : 0; i < (IsForward ? kLeaf<T> : j); ++i) {
      leaf[i].AddProduct(column[i], leaf[j]);
    }
  }
#pragma GCC unroll 16
  for (int i = 0; i < kLeaf<T>; ++i) leaf[i].To(x + (first + i) * kLines<T>);
}

// ---- a block of unknowns: G and the lines are copied to where the leaves find them --------------

/// Up to this order that is fastest. Beyond, most of the work can be left to matrix products.
constexpr int kBlock = 64;

/// Room on the stack, left as it is: an array of complex numbers would be cleared.
template <class T, int Count>
class Room {
 public:
  operator T*() { return reinterpret_cast<T*>(bytes_); }

 private:
  alignas(64) unsigned char bytes_[Count * sizeof(T)];
};

/// B := A, or its transpose. B is rows x columns.
template <bool IsTransposed, class T>
void Copy(int rows, int columns, const T* a, std::int64_t lda, T* b, std::int64_t ldb) {
  using Tile = VectorTile<T, kVectorBytes>;
  constexpr int kWidth = IsTransposed ? Tile::kSize : 1;
  const int tiledRows = rows - rows % Tile::kSize;
  const int tiledColumns = columns - columns % kWidth;
  for (std::int64_t i = 0; i < tiledRows; i += Tile::kSize) {
    for (std::int64_t j = 0; j < tiledColumns; j += kWidth) {
      if constexpr (IsTransposed) {
        Tile::Transpose(a + j + i * lda, lda, b + i + j * ldb, ldb);
      } else {
        std::copy_n(a + i + j * lda, Tile::kSize, b + i + j * ldb);
      }
    }
  }
  for (std::int64_t j = 0; j < columns; ++j) {
    for (std::int64_t i = j < tiledColumns ? tiledRows : 0; i < rows; ++i) {
      b[i + j * ldb] = IsTransposed ? a[j + i * lda] : a[i + j * lda];
    }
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
        isUnit_(diagonal == Diagonal::Unit),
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
    return op_ == Op::ConjTranspose ? Conj(x) : x;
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

  void SolveBlock(Range unknowns) const {
    if (!isUnit_ && HasTinyPivot(unknowns)) return SolveByDivision(unknowns);
    Room<T, kBlock * kBlock> g;
    ReadPanels(unknowns, g);
    const int order = unknowns.Count();
    isLeft_ ? SolveLines<true>(order, g, PlaceOf(unknowns.begin))
            : SolveLines<false>(order, g, PlaceOf(unknowns.begin));
  }

  template <bool AreColumns>
  void SolveLines(int order, const T* g, T* b) const {
    Room<T, (kBlock + kLeaf<T>)*kLines<T>> x;
    std::fill_n(x + order * kLines<T>, kLeaf<T> * kLines<T>, T());
    for (int line = 0; line < lines_; line += kLines<T>) {
      const int count = std::min(kLines<T>, lines_ - line);
      if (count < kLines<T>) std::fill_n(x + 0, order * kLines<T>, T());
      T* const place = b + line * (AreColumns ? ldb_ : 1);
      Copy<AreColumns, T>(count, order, place, ldb_, x, kLines<T>);
      SolveLeaves(order, g, x);
      Copy<AreColumns, T>(AreColumns ? order : count, AreColumns ? count : order, x, kLines<T>,
                          place, ldb_);
    }
  }

  void SolveLeaves(int order, const T* g, T* x) const {
    constexpr decltype(&SolveLeaf<true, true, T>) kSolve[2][2] = {
        {SolveLeaf<false, false, T>, SolveLeaf<false, true, T>},
        {SolveLeaf<true, false, T>, SolveLeaf<true, true, T>}};
    const auto solve = kSolve[isForward_][isUnit_];
    const int last = (order - 1) / kLeaf<T> * kLeaf<T>;
    for (int done = 0; done <= last; done += kLeaf<T>) {
      const int first = isForward_ ? done : last - done;
      solve(first, std::min(kLeaf<T>, order - first), KnownTo(first, order), g + first * kBlock, x);
    }
  }

  /// The unknowns of a block that are solved when the turn of a leaf comes.
  Range KnownTo(int first, int order) const {
    return isForward_ ? Range{0, first} : Range{std::min(first + kLeaf<T>, order), order};
  }

  /// Reads the triangle only: other threads may be writing what is beside it.
  void ReadPanels(Range unknowns, T* g) const {
    const int order = unknowns.Count();
    const bool isConjugated = op_ == Op::ConjTranspose;
    for (int first = 0; first < order; first += kLeaf<T>, g += kLeaf<T> * kBlock) {
      const int rows = std::min(kLeaf<T>, order - first);
      if (rows < kLeaf<T>) std::fill_n(g, (first + kLeaf<T>)*kLeaf<T>, T());

      const Range known = KnownTo(first, order);
      const std::int64_t row = unknowns.begin + first;
      T* const panel = g + known.begin * kLeaf<T>;
      const T* const from = PlaceOfG(row, unknowns.begin + known.begin);
      isTurned_ ? Copy<true>(rows, known.Count(), from, lda_, panel, kLeaf<T>)
                : Copy<false>(rows, known.Count(), from, lda_, panel, kLeaf<T>);
      std::transform(panel, panel + known.Count() * kLeaf<T>, panel,
                     [=](T x) { return isConjugated ? -Conj(x) : -x; });

      for (int j = 0; j < rows; ++j) {
        T* const column = g + (first + j) * kLeaf<T>;
        const int end = isForward_ ? rows : j;
        for (int i = isForward_ ? j + 1 : 0; i < end; ++i) column[i] = -G(row + i, row + j);
        if (!isUnit_) column[j] = Reciprocal(G(row + j, row + j));
      }
    }
  }

  /// Whether the reciprocal of a pivot may overflow.
  bool HasTinyPivot(Range unknowns) const {
    for (std::int64_t j = unknowns.begin; j < unknowns.end; ++j) {
      if (Abs1(G(j, j)) < std::numeric_limits<Real<T>>::min()) return true;
    }
    return false;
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
  const bool isUnit_;
  const int lines_;
  const T* const a_;
  const std::int64_t lda_;
  T* const b_;
  const std::int64_t ldb_;
};

/// So many right-hand sides are few: solving takes as long as reading A.
constexpr int kFewColumns = 8;

/// A large system with few right-hand sides: it takes as long as reading A, in which a team is
/// faster. Everyone solves for the next unknowns, and subtracts them from rows of its own.
template <class T>
void SolveTogether(int threads, const Substitution<T>& g, int n, int columns, T* b,
                   std::int64_t ldb) {
  constexpr int kStep = 128;
  using Unknowns = Room<T, kStep * kFewColumns>;
  OnWaitingTeam(threads, [&](const Team& team) {
    Unknowns found;
    Range known = {0, 0};
    const auto copy = [&](const T* from, std::int64_t ldFrom, T* to, std::int64_t ldTo) {
      for (int j = 0; j < columns; ++j)
        std::copy_n(from + j * ldFrom, known.Count(), to + j * ldTo);
    };
    while (true) {
      team.Wait();  // the next rows are up to date, and nobody reads those before
      if (team.IsLeader()) copy(found, kStep, b + g.FirstRow(known), ldb);
      if (known.end == n) return;
      known = {known.end, std::min<std::int64_t>(known.end + kStep, n)};
      copy(b + g.FirstRow(known), ldb, found, kStep);
      T* const x = found - g.FirstRow(known);
      g.Solve(known, columns, x, kStep);
      const Range mine =
          ShareInUnits(n - known.end, Substitution<T>::kBlock, team.members, team.rank);
      for (int j = 0; j < columns; ++j) {
        g.Subtract({known.end + mine.begin, known.end + mine.end}, known, x + j * kStep,
                   b + j * ldb);
      }
    }
  });
}

}  // namespace

template <class T>
void TileTrsm(Side side, Triangle triangle, Op op, Diagonal diagonal, int m, int n, const T* a,
              int lda, T* b, int ldb) {
  constexpr int kFew = kIsComplex<T> ? 2 : 3;
  const bool isLeft = side == Side::Left;
  if (isLeft && std::min(m, n) <= kFew && (!kIsComplex<T> || op != Op::Transpose)) {
    return Substitution<T>(triangle, op != Op::None, diagonal, m, a, lda).Solve({0, m}, n, b, ldb);
  }
  const Solver<T> solver(side, triangle, op, diagonal, isLeft ? n : m, a, lda, b, ldb);
  solver.Solve({0, isLeft ? m : n});
}

template <class T>
void SolveTriangular(Triangle triangle, Op op, Diagonal diagonal, int n, int nrhs, const T* a,
                     int lda, T* b, int ldb) {
  constexpr double kWorthThreads = 5e5;
  constexpr double kBytesWorthThreads = 1e7;
  const double size = 1.0 * n * n * nrhs;
  const bool isNarrow = nrhs <= kFewColumns && (!kIsComplex<T> || op != Op::Transpose);
  const bool isShared = isNarrow ? size * sizeof(T) > kBytesWorthThreads : size > kWorthThreads;
  const int threads = isShared ? AskThreadBudget().threads : 1;
  if (isNarrow && threads > 1) {
    const Substitution<T> g(triangle, op != Op::None, diagonal, n, a, lda);
    return SolveTogether(threads, g, n, nrhs, b, ldb);
  }
  OnWorkers(std::min(threads, nrhs), [&](int member, int members) {
    const Range mine = Share(nrhs, members, member);
    TileTrsm(Side::Left, triangle, op, diagonal, n, mine.Count(), a, lda,
             b + mine.begin * std::int64_t{ldb}, ldb);
  });
}

#define QLAPACK_DEFINE(letter, T)                                                         \
  template void TileTrsm(Side, Triangle, Op, Diagonal, int, int, const T*, int, T*, int); \
  template void SolveTriangular(Triangle, Op, Diagonal, int, int, const T*, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
