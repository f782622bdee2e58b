// ?GETRI: the inverse of a general matrix from its factors P L U. With X = U^-1 and Y L = X it is
// Y P^T, by tiles:
//
//     X(i,j) = -(X(i,i) U(i,j) + ... + X(i,j-1) U(j-1,j)) U(j,j)^-1       for j = 1, 2, ...
//     Y(i,j) = (X(i,j) - Y(i,j+1) L(j+1,j) - Y(i,j+2) L(j+2,j) - ...) L(j,j)^-1
//                                                                         for j = ..., 2, 1
//
// X takes the place of U, and Y that of X and L, so the products read copies of U and L.
// GetriTaskDag hands the steps out to threads.

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/reference.h"
#include "frame/workspace.h"
#include "gemm/traits.h"
#include "lapack/lu/getri.h"
#include "lapack/lu/getri_graph.h"
#include "lapack/lu/getri_tuning.h"
#include "lapack/lu/tiny.h"
#include "qlapack.h"
#include "tiles/matrix.h"
#include "tiles/triangular_inverse.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

/// The workspace: copies of tiles, of as many neighbouring columns at once as the window is wide,
/// and a tile for each thread.
template <class T>
class Workspace {
 public:
  static std::int64_t Size(int n, const TileTuning& plan) {
    const std::int64_t nb = plan.tileOrder;
    return plan.window * nb * (ColumnLength(n) + nb) + nb * nb * plan.threads;
  }

  Workspace(int n, const TileTuning& plan, T* room)
      : window_(plan.window),
        tile_(std::int64_t{plan.tileOrder} * plan.tileOrder),
        column_(ColumnLength(n) * plan.tileOrder),
        columns_(room),
        diagonals_(columns_ + window_ * column_),
        asides_(diagonals_ + window_ * tile_) {}

  T* ForTile(int i, int j) const { return columns_ + j % window_ * column_ + i * tile_; }
  T* ForDiagonal(int j) const { return diagonals_ + j % window_ * tile_; }
  T* ForThread(int thread) const { return asides_ + thread * tile_; }

 private:
  /// n, rounded up to whole units of 64 bytes.
  static std::int64_t ColumnLength(std::int64_t n) {
    constexpr int kUnit = 64 / sizeof(T);
    return (n + kUnit - 1) / kUnit * kUnit;
  }

  const int window_;
  const std::int64_t tile_;
  const std::int64_t column_;
  T* const columns_;
  T* const diagonals_;
  T* const asides_;
};

template <class T>
class Inversion {
 public:
  Inversion(int n, T* a, int lda, int nb, const Workspace<T>& room)
      : a_{a, n, n, lda}, nb_(nb), room_(room) {}

  /// Runs step k towards X(i,j).
  void StepToX(const TileTask& task) const {
    const auto [i, j, k] = task;
    const View<T> x = Tile(i, j);
    if (i == j) {
      KeepNegativeU(j);
    } else if (k == 0) {
      PackRightFactor(x, x, room_.ForTile(i, j));
      Solve(Triangle::Upper, Tile(i, i), x);
    } else if (k < j - i) {
      Multiply(T(1), Tile(i, i + k), CopyOf(i + k, j), T(1), x);
    } else {
      Solve(Triangle::Lower, CopyOfDiagonal(j).Adjoint(), x.Adjoint());  // X := X U(j,j)^-1
    }
  }

  /// Runs step k towards Y(i,j), which works with column c of Y and row c of L.
  void StepToY(const TileTask& task, int c) const {
    const auto [i, j, k] = task;
    const View<T> y = Tile(i, j);
    const bool holdsL = k == 0 && i > j;
    if (holdsL) PackRightFactor(y, y, room_.ForTile(i, j));
    if (k == 0 && i == j) BeginDiagonal(j);
    if (c > j) {
      Multiply(T(-1), Tile(i, c), CopyOf(c, j), T(!holdsL), y);
    } else {  // Y := Y L(j,j)^-1
      Solve(Triangle::Upper, CopyOfDiagonal(j).Adjoint(), y.Adjoint(), Diagonal::Unit);
    }
  }

  /// The same for a product while earlier steps on the tile are still running: it is computed
  /// aside, and enters the tile after them. Every bit is as if it had been subtracted there, even
  /// the sign of a zero: -0 + x is always x.
  template <class WaitForTurn>
  void StepAside(const TileTask& task, int c, T* room, WaitForTurn waitForTurn) const {
    const View<T> y = Tile(task.i, task.j);
    const View<T> product = {room, y.rows, y.columns, y.rows};
    std::fill_n(room, std::int64_t{y.rows} * y.columns, -T());
    Multiply(T(1), Tile(task.i, c), CopyOf(c, task.j), T(1), product);
    waitForTurn();
    for (std::int64_t column = 0; column < y.columns; ++column) {
      T* const to = y.data + column * y.ld;
      const T* const from = room + column * y.rows;
      std::transform(to, to + y.rows, from, to, [](T x, T p) { return x + T(-1) * p; });
    }
  }

 private:
  int Order(int i) const { return std::min(nb_, a_.rows - i * nb_); }
  View<T> Tile(std::int64_t i, std::int64_t j) const {
    return a_.Block(i * nb_, j * nb_, Order(i), Order(j));
  }

  /// The tile of U or L that was packed.
  View<const T> CopyOf(int i, int j) const {
    View<T> tile = Tile(i, j);
    tile.data = room_.ForTile(i, j);
    tile.packed = kPackedB;
    return tile;
  }
  /// -U(j,j) on and above the diagonal, L(j,j) below.
  View<T> CopyOfDiagonal(int j) const { return {room_.ForDiagonal(j), Order(j), Order(j), nb_}; }

  void KeepNegativeU(int j) const {
    const View<T> u = Tile(j, j);
    T* to = room_.ForDiagonal(j);
    for (int column = 0; column < u.columns; ++column, to += nb_) {
      const T* const from = u.data + column * std::int64_t{u.ld};
      std::transform(from, from + column + 1, to, std::negate<>());
    }
  }

  /// Keeps L(j,j), and puts X(j,j) in the place of both factors. Others may still read U(j,j) from
  /// the same copy.
  void BeginDiagonal(int j) const {
    const View<T> tile = Tile(j, j);
    T* const below = tile.data + 1;
    const int order = tile.rows - 1;
    CopyTile("L", order, order, below, tile.ld, room_.ForDiagonal(j) + 1, nb_);
    LasetWithThreads("L", order, order, below, tile.ld, 1, ThreadPolicyAll, T(0), T(0));
    InvertTile(Triangle::Upper, tile.rows, tile.data, tile.ld);
  }

  const View<T> a_;
  const int nb_;
  const Workspace<T>& room_;
};

/// Puts Y in the place of the factors. Returns false, with nothing done, when memory is short.
template <class T>
bool InvertFactors(int n, T* a, int lda, const Workspace<T>& room, const TileTuning& plan) {
  GetriTaskDag graph((n + plan.tileOrder - 1) / plan.tileOrder, plan.window);
  if (!graph.IsAllocated()) return false;
  const Inversion<T> inversion(n, a, lda, plan.tileOrder, room);
  OnWorkers(plan.threads, [&](int thread, int) {
    WorkOn(graph, [&](const GetriTask& task) {
      const int column = graph.Column(task.tile.k);
      if (task.phase == GetriPhase::Inverse) {
        inversion.StepToX(task.tile);
      } else if (task.isAside) {
        inversion.StepAside(task.tile, column, room.ForThread(thread),
                            [&] { graph.WaitForTurn(task.tile); });
      } else {
        inversion.StepToY(task.tile, column);
      }
    });
  });
  return true;
}

/// A := A P^T for the row interchanges P of the factorization: the same ones of columns, in the
/// opposite order. Every thread takes rows, so few at a time that they stay in its cache.
template <class T>
void InterchangeColumns(int n, T* a, std::int64_t lda, const int* ipiv, int threads) {
  constexpr int kRows = 128 / sizeof(T);
  OnWorkers(threads, [&](int member, int members) {
    const Range mine = ShareInUnits(n, kRows, members, member);
    for (std::int64_t row = mine.begin; row < mine.end; row += kRows) {
      T* const rows = a + row;
      const std::int64_t count = std::min<std::int64_t>(kRows, mine.end - row);
      for (std::int64_t j = n - 1; j-- > 0;) {
        const std::int64_t partner = ipiv[j] - 1;
        if (partner == j) continue;
        std::swap_ranges(rows + j * lda, rows + j * lda + count, rows + partner * lda);
      }
    }
  });
}

/// The same on the calling thread, by block columns: X as a whole, then Y from the right.
template <class T>
class InversionAlone {
 public:
  static constexpr int kWidth = 64;
  static std::int64_t Size(std::int64_t n) { return n * std::min<std::int64_t>(n, kWidth); }

  /// `room` is for Size(n) elements.
  InversionAlone(int n, T* a, int lda, T* room) : a_{a, n, n, lda}, room_(room) {}

  void Run() const {
    const int n = a_.rows;
    InvertTile(Triangle::Upper, n, a_.data, a_.ld);
    for (int j = (n - 1) / kWidth * kWidth; j >= 0; j -= kWidth) {
      const int width = std::min(kWidth, n - j);
      const int next = j + width;
      const View<T> l = TakeL(j, width);
      const View<T> y = a_.Block(0, j, n, width);
      if (next < n) {
        SubtractProduct(a_.Block(0, next, n, n - next), l.Block(width, 0, n - next, width), y);
      }
      Solve(Triangle::Upper, l.Block(0, 0, width, width).Adjoint(), y.Adjoint(), Diagonal::Unit);
    }
  }

 private:
  /// Some columns of L from the diagonal down, moved to where they are only read.
  View<T> TakeL(int j, int width) const {
    const View<T> l = {room_, a_.rows - j, width, a_.rows - j};
    for (std::int64_t i = 0; i < width; ++i) {
      T* const below = a_.Block(j + i + 1, j + i, 0, 0).data;
      std::copy_n(below, l.rows - i - 1, room_ + i * l.ld + i + 1);
      std::fill_n(below, l.rows - i - 1, T());
    }
    return l;
  }

  const View<T> a_;
  T* const room_;
};

/// Works in the caller's workspace if that is large enough, on the stack, or in room of its own.
/// Returns false, with nothing done, when memory is short.
template <class T>
bool GetriAlone(int n, T* a, int lda, const int* ipiv, T* work, int lwork) {
  if (n <= kTinyOrder) {
    InvertTiny(n, a, lda, ipiv);
    return true;
  }
  constexpr std::int64_t kOnStack = 4096;
  const std::int64_t needed = InversionAlone<T>::Size(n);
  const auto invert = [&](T* room) {
    InversionAlone<T>(n, a, lda, room).Run();
    InterchangeColumns(n, a, lda, ipiv, 1);
    return true;
  };
  if (needed <= lwork) return invert(work);
  if (needed <= kOnStack) {
    alignas(64) unsigned char room[kOnStack * sizeof(T)];
    return invert(reinterpret_cast<T*>(room));
  }
  const auto own = AllocateBuffer<T>(needed);
  return own != nullptr && invert(own.get());
}

/// Checks in an order of its own: LWORK comes first, since a query leaves A, LDA and IPIV alone;
/// and a negative N is found last, behind the sizes that it makes too small.
template <class T>
bool CheckGetri(const int* n, const T* a, const int* lda, const int* ipiv, const T* work,
                const int* lwork, int* info) {
  return CheckWithWorkspace<T>("GETRI", lwork, {{6, lwork}, {5, work}, {3, lda}, {1, n}},
                               {{2, a}, {4, ipiv}}, info, [&](bool isQuery) {
                                 const int least = std::max(1, *n);
                                 const bool isShort = !isQuery && *lwork < least;
                                 return !isQuery && *lda < least ? 3 : isShort ? 6 : *n < 0 ? 1 : 0;
                               });
}

/// The plan itself tells the workspace that a query gives.
template <class T>
TileTuning GetriTiles(int n, const TileTuning& plan) {
  TileTuning tiles = TilesToUse(n, plan, {.threads = 8, .tileOrder = 208, .window = 6});
  // Within this depth a product is one sum: a step aside rounds as the others do.
  tiles.tileOrder = std::min<int>(tiles.tileOrder, GemmTraits<T>::kKc);
  return tiles;
}

template <class T>
void Getri(const int* n, T* a, const int* lda, const int* ipiv, T* work, const int* lwork,
           int* info) {
  if (!CheckGetri(n, a, lda, ipiv, work, lwork, info)) return;
  constexpr int kOrderOfOne = 50;    // threads pay for matrices above it
  constexpr int kWidthOfQuery = 64;  // by which the reference routine counts
  const auto plan = PlanTiles(*n, kOrderOfOne, GetriTune<T>);
  const std::int64_t answer = plan ? Workspace<T>::Size(*n, *plan)
                                   : std::max<std::int64_t>(1, kWidthOfQuery * std::int64_t{*n});
  if (*lwork != -1 && *n > 0) {
    *info = FirstZeroOnDiagonal(*n, a, *lda);
    if (*info != 0) return;
    const bool isDone =
        plan ? GetriThreaded(*n, a, *lda, ipiv, work, *lwork, GetriTiles<T>(*n, *plan))
             : GetriAlone(*n, a, *lda, ipiv, work, *lwork);
    if (!isDone) fortran::getri_netlib<T>(n, a, lda, ipiv, work, lwork, info);
  }
  *work = WorkspaceAnswer<T>(answer);
}

}  // namespace

template <class T>
bool GetriThreaded(int n, T* a, int lda, const int* ipiv, T* work, int lwork,
                   const TileTuning& plan) {
  const std::int64_t needed = Workspace<T>::Size(n, plan);
  const Buffer<T> own = needed > lwork ? AllocateBuffer<T>(needed) : nullptr;
  if (needed > lwork && own == nullptr) return false;
  const Workspace<T> room(n, plan, own ? own.get() : work);
  if (!InvertFactors(n, a, lda, room, plan)) return false;
  InterchangeColumns(n, a, lda, ipiv, plan.threads);
  return true;
}

}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                                             \
  template bool qlapack::GetriThreaded(int, T*, int, const int*, T*, int, const TileTuning&); \
  void letter##getri_(const int* n, T* a, const int* lda, const int* ipiv, T* work,           \
                      const int* lwork, int* info) {                                          \
    qlapack::Getri(n, a, lda, ipiv, work, lwork, info);                                       \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
