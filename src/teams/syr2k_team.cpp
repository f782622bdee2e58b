/*
 * Updates the triangle of C in tiles that a team takes from a shared queue. Each member first
 * packs its share of the block rows of A and B and marks them ready, then works on tiles until
 * none are left. A tile off the diagonal multiplies packed block rows of A and B by the adjoints
 * of unpacked ones; a tile on the diagonal goes to the BLAS. Once a block row is marked ready, its
 * packed form is only read, so the members share it without locks.
 */
#include "teams/syr2k_team.h"

#include "teams/blas.h"
#include "teams/team_kernel.h"
#include "teams/tile_task_queue.h"
#include "tiles/view.h"

namespace qlapack {
namespace {

int TileOrder(int n, int threads) {
  if (n > 4000) return threads <= 24 ? 96 : 128;
  return threads <= 48 ? 96 : 64;
}

template <class T>
void Syr2kByBlas(const char* uplo, const char* trans, int n, int k, T alpha, const T* a, int lda,
                 const T* b, int ldb, T beta, T* c, int ldc) {
  const Real<T> realBeta = std::real(beta);
  fortran::syr2k<T>(uplo, trans, &n, &k, &alpha, a, &lda, b, &ldb, &realBeta, c, &ldc, 1, 1);
}

/// A or B in block rows, of which each is packed once for all tiles that it is the left factor of.
template <class T>
struct BlockRows {
  View<const T> whole;
  int order;  ///< of the tiles
  T* room;

  View<const T> operator[](int i) const {
    return whole.Block(i * order, 0, std::min(order, whole.rows - i * order), whole.columns);
  }
  void Pack(int i) const {
    const View<const T> block = (*this)[i];
    GemmPackWrapper(kPackedA, kNoTrans, block.rows, block.columns, block.data, block.ld, RoomOf(i));
  }
  View<const T> Packed(int i) const {
    return {RoomOf(i), (*this)[i].rows, whole.columns, whole.ld, false, kPackedA};
  }
  // Only the last block row can be short, so the ones before it take order * columns elements
  // each: with order 96 and 10 columns, block row 2 starts at 1920. The 64-bit index keeps the
  // product from overflowing.
  T* RoomOf(std::int64_t i) const { return room + i * order * whole.columns; }
};

/// C(i,j) := alpha A(i) B(j)^H + conj(alpha) B(i) A(j)^H + beta C(i,j)
template <class T>
void Syr2kTile(const char* uplo, const TilePair& pair, T alpha, const BlockRows<T>& a,
               const BlockRows<T>& b, T beta, const View<T>& c) {
  // The queue counts as in the upper triangle, so {column 3, level 1} means tile (1, 3) there and
  // (3, 1) in the lower one. Either way i is the block row that the queue has found ready. Block
  // row j may not be packed yet, so its factors are read from A and B themselves.
  const bool isLower = TriangleOf(uplo) == Triangle::Lower;
  const int i = isLower ? pair.column : pair.level;
  const int j = isLower ? pair.level : pair.column;
  const View<T> tile = c.Block(i * a.order, j * a.order, a[i].rows, a[j].rows);
  // General products would also write to the other triangle of this tile.
  if (i == j) {
    return Syr2kByBlas(uplo, "N", tile.rows, a[i].columns, alpha, a[i].data, a[i].ld, b[i].data,
                       b[i].ld, beta, tile.data, tile.ld);
  }
  // Only the first product applies beta. The second adds to its result, or C would be scaled
  // twice.
  Multiply(alpha, a.Packed(i), b[j].Adjoint(), std::real(beta), tile);
  Multiply(Conj(alpha), b.Packed(i), a[j].Adjoint(), 1, tile);
}

}  // namespace

template <class T>
void Syr2kTeam(int threads, const char* uplo, const char* trans, int n, int k, T alpha, const T* a,
               int lda, const T* b, int ldb, T beta, T* c, int ldc, T* roomForA, T* roomForB) {
  const auto byBlas = [&] { Syr2kByBlas(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
  const int order = TileOrder(n, threads);
  if (n <= 2 * threads || n <= order || !IsOneOf(trans, "N")) return byBlas();
  const int tiles = (n - 1) / order + 1;
  TileTaskQueue queue(tiles, TriangleOf(uplo));
  if (!queue.IsAllocated()) return byBlas();

  const BlockRows<T> rowsOfA = {{a, n, k, lda}, order, roomForA};
  const BlockRows<T> rowsOfB = {{b, n, k, ldb}, order, roomForB};
  // Members wait for block rows that others pack, so they have to run at the same time. The shares
  // follow the members that really came, or some block rows would never become ready.
  OnWorkersAtOnce(threads, [&](int member, int members) {
    const Range mine = Share(tiles, members, member);
    for (int i = mine.begin; i < mine.end; ++i) {
      rowsOfA.Pack(i);
      rowsOfB.Pack(i);
      // This has to follow both packings, since a tile of block row i reads both.
      queue.SetReady(i);
    }
    WorkOn(queue, [&](const TilePair& pair) {
      Syr2kTile(uplo, pair, alpha, rowsOfA, rowsOfB, beta, {c, n, n, ldc});
    });
  });
}

template <class T>
void Syr2kThreaded(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha,
                   const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c,
                   const int* ldc) {
  const Buffer<T> roomForA = AllocateBuffer<T>(std::int64_t{*n} * *k);
  const Buffer<T> roomForB = AllocateBuffer<T>(std::int64_t{*n} * *k);
  if (!roomForA || !roomForB) {
    return Syr2kByBlas(uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);
  }
  Syr2kTeam(AskThreads(), uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc,
            roomForA.get(), roomForB.get());
}

#define QLAPACK_DEFINE(letter, T)               \
  template decltype(Syr2kTeam<T>) Syr2kTeam<T>; \
  template decltype(Syr2kThreaded<T>) Syr2kThreaded<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
