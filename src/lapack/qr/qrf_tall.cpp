/*
 * Factors a high matrix in place as a single panel by a team, with R and T in a buffer of their
 * own until the team is done.
 */
#include "lapack/qr/qrf_tall.h"

#include "frame/buffer.h"
#include "householder/panel.h"
#include "threads/waiting_team.h"

namespace qlapack {

template <class T>
bool QrfTall(const View<T>& a, T* tau, int threads) {
  const int n = a.columns;
  const std::int64_t square = std::int64_t{n} * n;
  const Buffer<T> room = AllocateBuffer<T>(2 * square + QrPanelRoom(n, threads));
  if (!room) return false;
  const QrPanel<T> panel = {a.rows, n, a.data, a.ld, room.get(), room.get() + square};
  OnWaitingTeam(threads,
                [&](const Team& team) { GeqrtTeam(team, panel, room.get() + 2 * square); });
  // The diagonal of T holds the tau: with n = 3, elements 0, 4 and 8.
  for (int i = 0; i < n; ++i) tau[i] = panel.t[i * (std::int64_t{n} + 1)];
  PutRIntoV(panel, false);
  return true;
}

#define QLAPACK_DEFINE(letter, T) template bool QrfTall(const View<T>&, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
