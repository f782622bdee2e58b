#include "teams/symv_team.h"

#include "frame/buffer.h"
#include "frame/units.h"
#include "teams/member_vectors.h"

namespace qlapack {
namespace {

/// In such units no two members write to the same cache line.
template <class T>
constexpr int kRowUnit = 128 / sizeof(T);

/// A reduction multiplies with ever smaller parts of one matrix. If every second order goes
/// backwards, each product begins with the columns that the last one has left in the cache.
bool GoesBackwards(int n) { return n % 2 == 1; }

/// sums := sums + alpha A x, as far as it comes from these columns of the triangle and from their
/// mirror images.
template <class T>
void SymvBlockKernel(Triangle triangle, int n, Range columns, T alpha, const T* a, int lda,
                     const T* x, int incx, T* sums) {
  constexpr int kLong = 64 * 1024 / sizeof(T);  // the next such column wouldn't stay in the cache
  const auto besideDiagonal = [&](std::int64_t j) {
    return triangle == Triangle::Upper ? Range{0, j} : Range{j + 1, n};
  };
  const auto startOf = [&](std::int64_t j) { return a + besideDiagonal(j).begin + j * lda; };
  const int step = GoesBackwards(n) ? -1 : 1;
  std::int64_t j = GoesBackwards(n) ? columns.end - 1 : columns.begin;
  for (std::int64_t left = columns.Count(); left > 0; --left, j += step) {
    const Range rows = besideDiagonal(j);
    const T* const next = left > 1 && rows.Count() < kLong ? startOf(j + step) : nullptr;
    const T dot = AxpyDotFused(rows.Count(), alpha * x[j * incx], startOf(j), 1,
                               x + rows.begin * incx, incx, sums + rows.begin, 1, next);
    const T diagonal = std::real(a[j + j * lda]);
    sums[j] = Fma(alpha, Fma(diagonal, x[j * incx], dot), sums[j]);
  }
}

}  // namespace

template <class T>
void SymvTeam(TeamBarrierArea* barrier, const Team& team, Triangle triangle, int n, T alpha,
              const T* a, int lda, const T* x, int incx, T beta, T* y, int incy, T* room,
              int ldRoom) {
  const auto sumsOf = [&](std::int64_t rank) { return room + rank * ldRoom; };
  std::fill_n(sumsOf(team.rank), n, T(0));
  // A block of short columns and one of long ones: that is as much for each member.
  const int blocks = 2 * team.members;
  const int first = GoesBackwards(n) ? blocks - 1 - team.rank : team.rank;
  for (const int block : {first, blocks - 1 - first}) {
    SymvBlockKernel(triangle, n, Share(n, blocks, block), alpha, a, lda, x, incx,
                    sumsOf(team.rank));
  }
  BarrierWait(barrier, team.rank);

  const Range rows = TeamSliceRule(n, kRowUnit<T>, team);
  for (int rank = 1; rank < team.members; ++rank) {
    for (std::int64_t i = rows.begin; i < rows.end; ++i) room[i] += sumsOf(rank)[i];
  }
  const int count = rows.Count(), neighbours = 1;
  const T one = 1;
  Axpby(&count, &one, room + rows.begin, &neighbours, &beta, y + rows.begin * incy, &incy);
}

template <class T>
void SymvThreaded(const char* uplo, const int* n, const T* alpha, const T* a, const int* lda,
                  const T* x, const int* incx, const T* beta, T* y, const int* incy) {
  const auto byBlas = [&] { fortran::symv<T>(uplo, n, alpha, a, lda, x, incx, beta, y, incy, 1); };
  const int threads = AskThreads();
  if (*n <= 4 * threads) return byBlas();
  const std::int64_t ldRoom = RoundUp(*n, kRowUnit<T>);
  const Buffer<T> room = AllocateBuffer<T>(threads * ldRoom);
  if (!room) return byBlas();
  const auto together = [&](TeamBarrierArea* barrier, const Team& team) {
    SymvTeam(barrier, team, TriangleOf(uplo), *n, *alpha, a, *lda, x, *incx, *beta, y, *incy,
             room.get(), ldRoom);
  };
  OnFullTeam(threads, together, byBlas);
}

#define QLAPACK_DEFINE(letter, T)             \
  template decltype(SymvTeam<T>) SymvTeam<T>; \
  template decltype(SymvThreaded<T>) SymvThreaded<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
